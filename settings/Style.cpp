#include "settings/Style.h"

#include "settings/PictureColours.h"

#include <QApplication>
#include <QComboBox>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QIcon>
#include <QListView>
#include <QPainter>
#include <QStyleOption>

QColor CStyle::Mixed(const QColor& colour, double strength)
{
    QColor mixed = colour;
    mixed.setAlphaF(colour.alphaF() * strength);
    return mixed;
}

QColor CStyle::LineColour(const QPalette& palette)
{
    return Mixed(palette.color(QPalette::WindowText), 0.18);
}

int CStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const
{
    switch (metric) {
    case PM_ToolBarIconSize: return 22;
    case PM_ToolBarItemSpacing: return 2;
    case PM_ToolBarItemMargin: return 4;
    case PM_ToolBarFrameWidth: return 0;
    case PM_HeaderMargin: return 8;
    default: return QProxyStyle::pixelMetric(metric, option, widget);
    }
}

void CStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                           const QWidget* widget) const
{
    if (element != PE_PanelButtonTool) {
        QProxyStyle::drawPrimitive(element, option, painter, widget);
        if (element == PE_IndicatorCheckBox &&
            IsDark(option->palette)) { // an empty one has no edge
            painter->setPen(Mixed(option->palette.color(QPalette::WindowText), 0.4));
            painter->setBrush(Qt::NoBrush);
            painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
        }
        return;
    }
    constexpr int Radius = 5;
    const QColor on = option->palette.color(QPalette::Highlight);
    const bool isOn = option->state & (State_On | State_Sunken);
    const bool undecided = option->state & State_NoChange;
    if (!isOn && !(option->state & State_MouseOver && option->state & State_Enabled))
        return;
    painter->save();
    painter->setRenderHint(QPainter::Antialiasing);
    painter->setPen(isOn ? QPen(Mixed(on, 0.75), 1, undecided ? Qt::DashLine : Qt::SolidLine)
                         : Qt::NoPen);
    if (!undecided)
        painter->setBrush(isOn ? Mixed(on, 0.22)
                               : Mixed(option->palette.color(QPalette::WindowText), 0.08));
    painter->drawRoundedRect(QRectF(option->rect).adjusted(0.5, 0.5, -0.5, -0.5), Radius, Radius);
    painter->restore();
}

void CStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                         const QWidget* widget) const
{
    if (element != CE_ToolBar)
        return QProxyStyle::drawControl(element, option, painter, widget);
    const QRect all = option->rect;
    const QRect edge = option->state & State_Horizontal
                           ? QRect(all.left(), all.bottom(), all.width(), 1)
                           : QRect(all.left(), all.top(), 1, all.height());
    painter->fillRect(all, option->palette.color(QPalette::Window));
    painter->fillRect(edge, LineColour(option->palette));
}

// Under the mouse a picture stands out a little more; one that cannot be used is grey and pale, as texts are.
QPixmap CStyle::generatedIconPixmap(QIcon::Mode mode, const QPixmap& picture,
                                    const QStyleOption* option) const
{
    constexpr float Step = 0.08F;
    if (mode == QIcon::Active)
        return QPixmap::fromImage(
            MakeLighter(picture.toImage(), IsDark(option->palette) ? Step : -Step));
    if (mode != QIcon::Disabled)
        return QProxyStyle::generatedIconPixmap(mode, picture, option);
    QPixmap pale(picture.size());
    pale.setDevicePixelRatio(picture.devicePixelRatio());
    pale.fill(Qt::transparent);
    QPainter painter(&pale);
    painter.setOpacity(DisabledOpacity);
    painter.drawImage(0, 0, MakeGrey(picture.toImage()));
    return pale;
}

int CStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                      QStyleHintReturn* result) const
{
    switch (hint) {
    case SH_DialogButtonBox_ButtonsHaveIcons:
    case SH_ComboBox_Popup: return 0; // else long lists fill the screen
    default: return QProxyStyle::styleHint(hint, option, widget, result);
    }
}

// -- Light and dark ---------------------------------------------------------------------------

bool IsDark(const QPalette& palette) { return palette.color(QPalette::Window).lightness() < 128; }

QColor CStyle::QuietColour(const QPalette& palette)
{
    const QColor text = palette.color(QPalette::Active, QPalette::WindowText);
    const QColor window = palette.color(QPalette::Window);
    const auto mix = [](int a, int b) { return (a * 65 + b * 35) / 100; };
    return QColor(mix(text.red(), window.red()), mix(text.green(), window.green()),
                  mix(text.blue(), window.blue()));
}

void CStyle::polish(QPalette& palette)
{
    QProxyStyle::polish(palette);
    const QColor text = palette.color(QPalette::Active, QPalette::WindowText);
    // The toolkit keeps quiet texts black in the dark.
    palette.setColor(QPalette::PlaceholderText, QuietColour(palette));
    for (const auto role : { QPalette::WindowText, QPalette::Text, QPalette::ButtonText })
        palette.setColor(QPalette::Disabled, role, Mixed(text, DisabledOpacity));
}

void CStyle::polish(QWidget* widget)
{
    constexpr int MostItems = 16, Spacing = 2;
    QProxyStyle::polish(widget);
    auto* choices = qobject_cast<QComboBox*>(widget);
    if (!choices)
        return;
    choices->setMaxVisibleItems(MostItems);
    if (auto* list = qobject_cast<QListView*>(choices->view()))
        list->setSpacing(Spacing);
}

static QPalette DarkPalette()
{
    const QColor window(0x2a, 0x2c, 0x30), field(0x1e, 0x20, 0x23), text(0xe8, 0xe8, 0xe6);
    QPalette palette(text, QColor(0x36, 0x39, 0x3e), window.lighter(160), field, window, text,
                     Qt::white, field, window);
    palette.setColor(QPalette::AlternateBase, window);
    palette.setColor(QPalette::ToolTipBase, window);
    palette.setColor(QPalette::ToolTipText, text);
    palette.setColor(QPalette::Highlight, QColor(0x4a, 0x90, 0xd9));
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, QColor(0x7f, 0xb4, 0xf0));
    return palette;
}

// Desktops without colours of their own for the toolkit only say whether they are dark.
static constexpr char Portal[] = "org.freedesktop.portal.Desktop";
static constexpr char PortalPath[] = "/org/freedesktop/portal/desktop";
static constexpr char PortalSettings[] = "org.freedesktop.portal.Settings";
static constexpr char Appearance[] = "org.freedesktop.appearance";
static constexpr char ColourScheme[] = "color-scheme";

static void ChooseIcons(const QPalette& palette)
{
    QIcon::setThemeName(IsDark(palette) ? "breeze-dark" : "breeze");
}

bool CDesktopColours::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::ApplicationPaletteChange)
        ChooseIcons(QApplication::palette());
    return false;
}

void CDesktopColours::OnChange(const QString& group, const QString& key, const QDBusVariant& value)
{
    if (group != Appearance || key != ColourScheme)
        return;
    constexpr unsigned PrefersDark = 1;
    // The answer to a question comes wrapped once more than the news of a change.
    QVariant scheme = value.variant();
    if (scheme.canConvert<QDBusVariant>())
        scheme = scheme.value<QDBusVariant>().variant();
    const bool dark = scheme.toUInt() == PrefersDark;
    if (dark == IsDark(QApplication::palette()))
        return;
    QPalette palette = dark ? DarkPalette() : QPalette();
    if (dark)
        QApplication::style()->polish(palette);
    ChooseIcons(palette);
    QApplication::setPalette(palette);
}

CDesktopColours::CDesktopColours()
{
    ChooseIcons(QApplication::palette());
    qApp->installEventFilter(this);
    QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.isConnected())
        return;
    bus.connect(Portal, PortalPath, PortalSettings, "SettingChanged", this,
                SLOT(OnChange(QString, QString, QDBusVariant)));
    auto question = QDBusMessage::createMethodCall(Portal, PortalPath, PortalSettings, "Read");
    question << Appearance << ColourScheme;
    auto* answer = new QDBusPendingCallWatcher(bus.asyncCall(question), this);
    connect(answer, &QDBusPendingCallWatcher::finished, this, [this, answer] {
        const QDBusPendingReply<QDBusVariant> reply = *answer;
        if (reply.isValid())
            OnChange(Appearance, ColourScheme, reply.value());
        answer->deleteLater();
    });
}
