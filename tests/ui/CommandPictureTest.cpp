#include "view/CommandPicture.h"
#include "platform/ui/Command.h"

#include <gtest/gtest.h>

#include <QImage>
#include <QPainter>

// Below it stand the letters to type, and what is drawn into them cannot be read.
TEST(CommandPicture, StaysInItsPlace)
{
    const QRect place(40, 40, 68, 58);
    for (const CCommandRow* row : GetCommandRows()) {
        if (!*row->picture || *row->picture == '@')
            continue;
        QImage image(148, 138, QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        QPainter painter(&image);
        MakeCommandPicture(row->picture).paint(&painter, place);
        painter.setCompositionMode(QPainter::CompositionMode_Clear);
        painter.fillRect(place.adjusted(-1, -1, 1, 1), Qt::transparent);
        painter.end();
        QImage blank(image.size(), image.format());
        blank.fill(Qt::transparent);
        EXPECT_EQ(image, blank) << row->name;
    }
}

TEST(CommandPicture, IsFoundInTheThemeOfIcons)
{
    const QString theme = QIcon::themeName();
    const QStringList folders = QIcon::themeSearchPaths();
    QIcon::setThemeSearchPaths({ "/usr/share/icons" }); // known only where windows are shown
    QIcon::setThemeName("breeze");
    for (const CCommandRow* row : GetCommandRows()) {
        if (*row->picture == '@') {
            EXPECT_FALSE(MakeCommandPicture(row->picture).pixmap(22).isNull()) << row->name;
        }
    }
    QIcon::setThemeSearchPaths(folders);
    QIcon::setThemeName(theme);
}
