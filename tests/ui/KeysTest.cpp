#include "platform/ui/Keys.h"

#include <gtest/gtest.h>

#include <QLineEdit>
#include <QTest>

namespace {

// The events are those of X11 and Wayland, by the place of the key.
TEST(Keys, CommandsAreTypedOnKeyboardsOfAllCountries)
{
    constexpr int Q = 24, W = 25, A = 38, Z = 52, Comma = 59, Bracket = 34, Four = 13;
    static const struct
    {
        const char* keyboard;
        int place, key;
        const char* text;
        Qt::KeyboardModifiers with;
        int command;
        char32_t letter;
    } cases[] = {
        { "Russian", Q, 0x419, "й", {}, 'Q', 'q' },
        { "Russian", Z, 0x42F, "я", Qt::ControlModifier, 'Z', 'z' },
        { "Russian", Comma, 0x411, "Б", Qt::ShiftModifier, VK_OEM_COMMA, '<' },
        { "Arabic", Bracket, 0x62C, "ج", {}, VK_OEM_4, '[' },
        { "Arabic", A, 0x650, "\u0650", Qt::ShiftModifier, 'A', 'A' },
        { "Greek", Q, ';', ";", {}, 'Q', 'q' },
        { "Bulgarian", Q, ',', ",", {}, 'Q', 'q' },
        { "Hebrew", W, '\'', "'", {}, 'W', 'w' },
        { "Persian", Four, '4', "۴", {}, '4', '4' },
        { "French", Q, 'A', "a", {}, 'A', 'a' },
        { "German", Z, 'Y', "y", {}, 'Y', 'y' },
        { "German", Bracket, 0xDC, "ü", {}, 0, U'ü' },
        { "German", 49, Qt::Key_Dead_Circumflex, "", {}, 0, '^' },
        { "Dvorak", W, ',', ",", {}, VK_OEM_COMMA, ',' },
    };
    for (const auto& press : cases) {
        const QKeyEvent event(QEvent::KeyPress, press.key, press.with, quint32(press.place), 0, 0,
                              press.text);
        EXPECT_EQ(KeyDownOf(event).key, press.command) << press.keyboard << ' ' << press.text;
        const auto typed = CharOf(event);
        ASSERT_TRUE(typed) << press.keyboard << ' ' << press.text;
        EXPECT_EQ(typed->character, press.letter) << press.keyboard << ' ' << press.text;
    }

    QLineEdit words;
    words.show();
    words.activateWindow();
    words.setFocus();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&words));
    const QKeyEvent letter(QEvent::KeyPress, 0x419, {}, Q, 0, 0, "й");
    EXPECT_EQ(CharOf(letter)->character, U'й') << "in a text it is itself";
}

}
