#pragma once
#include <QDBusVariant>
#include <QProxyStyle>

class QColor;

// The look of bars and buttons, on top of the desktop's own style: flat, with few lines. A checked
// button has the highlight colour; a button under the mouse is tinted with the text colour.
class CStyle : public QProxyStyle
{
public:
    int pixelMetric(PixelMetric metric, const QStyleOption* option,
                    const QWidget* widget) const override;
    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override;
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
    QPixmap generatedIconPixmap(QIcon::Mode mode, const QPixmap& picture,
                                const QStyleOption* option) const override;

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* result) const override;
    using QProxyStyle::polish;
    void polish(QPalette& palette) override; // quiet and disabled texts
    void polish(QWidget* widget) override;   // lists that drop down

    static constexpr double DisabledOpacity = 0.38;
    static QColor Mixed(const QColor& colour, double strength);
    // The colour of lines that only separate.
    static QColor LineColour(const QPalette& palette);
    // Of letters, folders and hints.
    static QColor QuietColour(const QPalette& palette);
};

bool IsDark(const QPalette& palette);

// Turns the program and its icons light or dark with the desktop, from the start on and for as long as this lives.
class CDesktopColours : public QObject
{
    Q_OBJECT
public:
    CDesktopColours();

private:
    bool eventFilter(QObject* object, QEvent* event) override;

private slots:
    void OnChange(const QString& group, const QString& key, const QDBusVariant& value);
};
