/*
 * The look of a program is a Qt style wrapped in HouseStyle plus a palette for the chosen theme.
 * The theme's number and the system's palette are kept as properties of qApp, so the static
 * functions share them without needing a KXApplication. Changing the style from the menu sets the
 * current theme again, and changing the theme leaves the style alone. File-open events become a
 * signal.
 */
#include "kxwidgets/widgets.h"

#include <QActionGroup>
#include <QDialog>
#include <QFileOpenEvent>
#include <QGridLayout>
#include <QProxyStyle>
#include <QStyleFactory>

namespace {

// The values are the positions in availableThemes(), and DARK must stay the last one because
// setTheme takes larger numbers as unknown.
enum THEME : unsigned { SYSTEM, LIGHT, DARK };
constexpr const char* theme_property = "kx_theme";
constexpr const char* system_palette_property = "kx_system_palette";

struct COLOURS {
    QRgb window, base, alternate_base, button, text, dimmed_text, accent, link;
};
constexpr COLOURS light{0xf4f5f7, 0xffffff, 0xf0f2f5, 0xf4f5f7, 0x1d2329, 0x9098a1, 0x0f7fa8, 0x0b6a8f};
constexpr COLOURS dark{0x2a2e34, 0x1d2025, 0x262a30, 0x31363d, 0xe6e9ed, 0x7d858f, 0x1a8fb8, 0x62c4e8};

// A dialog is as wide as its content, and the desktop cuts off a title that is wider.
void makeRoomForTitle(QDialog& dialog)
{
    constexpr int window_buttons = 120;  // pixels, with the window's icon
    QFont font = dialog.font();
    font.setBold(true);
    const QString title =
        dialog.windowTitle() + " \u2014 " + QApplication::applicationDisplayName();  // as Qt joins them
    const int width = QFontMetrics(font).horizontalAdvance(title) + window_buttons;
    // A dialog that is polished again, after a change of style, normally stops here, since its
    // size hint already includes the first spacer.
    if (!dialog.layout() || dialog.sizeHint().width() >= width) return;
    // The spacer has a width but no height. In a grid it gets a new row across all columns, so
    // that it doesn't stretch a single column. The layout owns it.
    auto* const room = new QSpacerItem(width, 0);
    if (auto* const grid = qobject_cast<QGridLayout*>(dialog.layout()))
        grid->addItem(room, grid->rowCount(), 0, 1, grid->columnCount());
    else dialog.layout()->addItem(room);
}

// One of Qt's styles, with our drawings in message boxes and no pictures on their buttons.
class HouseStyle : public QProxyStyle {
public:
    // The object name is what setupKelvaroDefaults and addStyleMenu read back to learn which Qt
    // style is inside the wrapper.
    explicit HouseStyle(const QString& name) : QProxyStyle(name) { setObjectName(name); }

    using QProxyStyle::polish;
    void polish(QWidget* widget) override
    {
        QProxyStyle::polish(widget);
        if (auto* const dialog = qobject_cast<QDialog*>(widget)) makeRoomForTitle(*dialog);
    }

    QIcon standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const override
    {
        switch (icon) {
        case SP_MessageBoxInformation: return QIcon(":/kxwidgets/information.svg");
        case SP_MessageBoxQuestion: return QIcon(":/kxwidgets/whats_this.svg");
        case SP_MessageBoxWarning: return QIcon(":/kxwidgets/warning.svg");
        case SP_MessageBoxCritical: return QIcon(":/kxwidgets/error.svg");
        default: return QProxyStyle::standardIcon(icon, option, widget);
        }
    }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* data) const override
    {
        return hint == SH_DialogButtonBox_ButtonsHaveIcons ? 0 : QProxyStyle::styleHint(hint, option, widget, data);
    }
};

// The constructor derives the shades for bevels from the button and window colours; the calls
// after it replace single roles.
QPalette paletteOf(const COLOURS& colours)
{
    QPalette palette{QColor(colours.button), QColor(colours.window)};
    palette.setColor(QPalette::Base, colours.base);
    palette.setColor(QPalette::AlternateBase, colours.alternate_base);
    palette.setColor(QPalette::ToolTipBase, colours.base);
    palette.setColor(QPalette::Highlight, colours.accent);
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, colours.link);
    palette.setColor(QPalette::Disabled, QPalette::Light, colours.window);  // else disabled texts are embossed
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        // Without a group, setColor writes to the disabled group too, so the dimmed colour has to
        // come second.
        palette.setColor(role, colours.text);
        palette.setColor(QPalette::Disabled, role, colours.dimmed_text);
    }
    return palette;
}

}  // namespace

void KXApplication::setupHighDPIMode()
{
    setAttribute(Qt::AA_EnableHighDpiScaling);
    setAttribute(Qt::AA_UseHighDpiPixmaps);
}

void KXApplication::setupKelvaroDefaults(KXApplication* application, const QString& font)
{
    application->setOrganizationName("Kelvaro");
    application->setAttribute(Qt::AA_DisableWindowContextHelpButton);
    // The name of the running style is read first, then a new style of that name is made inside
    // the wrapper. The application owns the wrapper and deletes the style that it replaces.
    setStyle(new HouseStyle(style()->objectName()));
    if (!font.isEmpty()) application->setFont(QFont(font));
}

QStringList KXApplication::availableThemes() { return {"System", "Light", "Dark"}; }

unsigned KXApplication::theme(const QString& name)
{
    const int index = availableThemes().indexOf(name);
    // The comparison is case-sensitive: "Dark" gives 2, but "dark" isn't found and gives the
    // default.
    return index < 0 ? defaultTheme() : static_cast<unsigned>(index);
}

// Before the first setTheme the property doesn't exist and reads as 0, which is SYSTEM.
unsigned KXApplication::theme() { return qApp->property(theme_property).toUInt(); }

unsigned KXApplication::defaultTheme() { return SYSTEM; }

void KXApplication::setTheme(unsigned theme)
{
    if (theme > DARK) theme = defaultTheme();
    // Only the first call stores the palette, before a theme has replaced it. Storing it on each
    // call would make SYSTEM bring back the dark palette after DARK.
    if (!qApp->property(system_palette_property).isValid()) qApp->setProperty(system_palette_property, palette());
    qApp->setProperty(theme_property, theme);
    if (theme == SYSTEM) setPalette(qApp->property(system_palette_property).value<QPalette>());
    else setPalette(paletteOf(theme == DARK ? dark : light));
}

void KXApplication::addStyleMenu(QMenuBar* bar)
{
    QMenu* menu = bar->addMenu(tr("Style"));
    auto* group = new QActionGroup(menu);
    for (const QString& name : QStyleFactory::keys()) {
        QAction* action = menu->addAction(name, [name] {
            setStyle(new HouseStyle(name));
            // The palette of the current theme is put on again, so that it holds with the new
            // style as well.
            setTheme(theme());
        });
        action->setCheckable(true);
        // Case is ignored because a style's object name can be spelled differently from its key,
        // such as "fusion" and "Fusion". The group is exclusive, so at most one entry stays
        // checked.
        action->setChecked(name.compare(style()->objectName(), Qt::CaseInsensitive) == 0);
        group->addAction(action);
    }
}

bool KXApplication::event(QEvent* event)
{
    // macOS sends this event when a document is opened with the program. Returning true marks it
    // as handled.
    if (event->type() != QEvent::FileOpen) return QApplication::event(event);
    Q_EMIT fileOpen(static_cast<QFileOpenEvent*>(event)->file());
    return true;
}
