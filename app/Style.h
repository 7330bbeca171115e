#pragma once
#include <QProxyStyle>

class QColor;

// The look of bars and buttons, on top of the desktop's own style: flat, with few lines. What is on has
// the highlight colour, what the mouse is over a little of the text's.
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

    static constexpr double DisabledOpacity = 0.38;
    static QColor Mixed(const QColor& colour, double strength);
    // The colour of lines that only separate.
    static QColor LineColour(const QPalette& palette);
};

// At the start, and when the desktop turns light or dark: icons and quiet texts follow it.
void FollowDesktopColours();
