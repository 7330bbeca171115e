#include "setup/BankForm.h"
#include "engine/playback/devices/MidiDevice.h"
#include "grid/GridWnd.h"
#include "tests/ui/Answers.h"
#include "tests/ui/Shell.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

namespace {

// Keys go to the open cell, else to the table; "\t" and "\n" are Tab and Enter.
void TypeInto(CGridWnd& grid, const char* keys)
{
    for (const char* key = keys; *key; ++key) {
        QWidget* editor = grid.viewport()->findChild<QLineEdit*>();
        QWidget* target = editor ? editor : &grid;
        if (*key == '\t' || *key == '\n')
            QTest::keyClick(target, *key == '\t' ? Qt::Key_Tab : Qt::Key_Return);
        else
            QTest::keyClick(target, *key);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    HandleAllEvents();
}

std::string ListSounds(NE::CMidiBank& bank)
{
    std::string text;
    for (const NE::CMidiProgram* program : bank.GetPrograms()) {
        text += std::to_string(program->GetNumber()) + program->GetName() + ' ';
        for (const NE::CDrumNote* drum : program->GetDrumNotes())
            text += drum->name + '/' + NE::GetNoteheadName(drum->notehead) + '/' +
                    std::to_string(drum->playbackPitch) + '/' +
                    std::to_string(drum->recordingPitch) + ' ';
    }
    return text;
}

using BankForm = Shell;

TEST_F(BankForm, SoundsAndDrumsAreTyped)
{
    NE::CMidiDevice device(nullptr, "Piano", {});
    WhenAsked([](QDialog& dialog) {
        auto& sounds = Field<CGridWnd>(dialog, "Sounds");
        auto& drums = Field<CGridWnd>(dialog, "Drums");
        TypeInto(sounds, "1\tGrand Piano\n");
        sounds.MoveCurrentCell(2, 2);
        TypeInto(sounds, "Organ\n");
        sounds.MoveCurrentCell(3, 2);
        TypeInto(sounds, "Harp\n");
        EXPECT_EQ(sounds.GetCellValue(3, 1), "3") << "the next number";
        drums.MoveCurrentCell(1, 1);
        TypeInto(drums, "Snare\t\t38\t40\n");
        dialog.accept();
    });
    ASSERT_TRUE(AskForBanks(device));
    NE::CMidiBank& bank = *device.GetBanks().First();
    EXPECT_EQ(ListSounds(bank), "0Grand Piano 1Organ 2Harp 128Default Patch Snare/X/38/40 ");

    // A sound keeps its own drums when others change.
    bank.FindProgram(1)->GetDrumNotes().InsertDrumNote()->name = "Click";
    WhenAsked([](QDialog& dialog) {
        auto& sounds = Field<CGridWnd>(dialog, "Sounds");
        sounds.MoveCurrentCell(1, 1);
        Field<QPushButton>(dialog, "Remove sounds").click();
        Field<QPushButton>(dialog, "Remove sounds").click(); // nothing is selected any more
        sounds.MoveCurrentCell(1, 1);
        for (const char* number : { "200\t", "$7\t", "0,005\t", "1e2\t", ".5\t", "3\t" }) {
            TypeInto(sounds, number);
            EXPECT_FALSE(sounds.TransferCurrentCell()) << number << " is refused";
            sounds.TransferCurrentCell(false);
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
        dialog.accept();
    });
    ASSERT_TRUE(AskForBanks(device));
    EXPECT_EQ(ListSounds(bank), "128Default Patch Snare/X/38/40 1Organ Click/X/60/60 2Harp ");
}

TEST_F(BankForm, ABankBecomesTheDefaultAndAKitHasItsOwnDrums)
{
    NE::CMidiDevice device(nullptr, "Piano", {});
    device.AddBank(0, "First");
    device.AddBank(128, "Second");
    WhenAsked([](QDialog& dialog) {
        Field<QComboBox>(dialog, "Bank").setCurrentIndex(1);
        Field<QPushButton>(dialog, "Make default").click();
        Field<QPushButton>(dialog, "General MIDI").click();
        Field<QComboBox>(dialog, "Drums of").setCurrentIndex(9);
        HandleAllEvents();
        auto& drums = Field<CGridWnd>(dialog, "Drums");
        for (const auto& [row, keys] : { std::pair(1, "Kick\n"), { 2, "Rim\n" } }) {
            drums.MoveCurrentCell(row, 1);
            TypeInto(drums, keys);
        }
        drums.MoveCurrentCell(2, 1);
        Field<QPushButton>(dialog, "Move drum up").click();
        dialog.accept();
    });
    ASSERT_TRUE(AskForBanks(device));
    NE::CMidiBank& bank = *device.GetDefaultBank();
    EXPECT_EQ(bank.GetName(), "Second");
    EXPECT_EQ(device.FormatDrumChannels(), "10");
    ASSERT_EQ(bank.FindProgram(8)->GetDrumNotes().Size(), 2u);
    EXPECT_EQ(bank.FindProgram(8)->GetDrumNotes().First()->name, "Rim");
    EXPECT_GT(bank.GetDefaultPatch(false)->GetDrumNotes().Size(), 40u);
}

TEST_F(BankForm, EachBankHasItsOwnNumber)
{
    NE::CMidiDevice device(nullptr, "Piano", {});
    device.AddBank(0, "First");
    device.AddBank(2 * 128, "Second");
    WhenAsked([&](QDialog& dialog) {
        Field<QPushButton>(dialog, "New").click();
        HandleAllEvents();
        auto& number = Field<QLineEdit>(dialog, "Number");
        EXPECT_EQ(number.text(), "3") << "2 is taken";
        number.setText("2");
        dialog.accept();
        EXPECT_EQ(messages, "Two banks have the same number.\n");
        number.setText("1");
        dialog.accept();
    });
    EXPECT_TRUE(AskForBanks(device));
    EXPECT_TRUE(device.FindBank(128));
}

TEST_F(BankForm, AClickOnAHeadingIsNoWayToRemoveAllDrums)
{
    NE::CMidiDevice device(nullptr, "Piano", {});
    device.EnsureGeneralMidiBank();
    WhenAsked([&](QDialog& dialog) {
        auto& drums = Field<CGridWnd>(dialog, "Drums");
        const int before = drums.GetRowCount();
        const QRect heading = drums.CalcRangeRect(CGridCellRange::Cell(0, 1));
        QTest::mouseClick(drums.viewport(), Qt::LeftButton, {}, heading.center());
        Field<QPushButton>(dialog, "Remove drums").click();
        EXPECT_GE(drums.GetRowCount(), before - 1);
        dialog.reject();
    });
    EXPECT_FALSE(AskForBanks(device));
}

TEST_F(BankForm, ADrumOutOfSightIsShownBeforeItIsRemoved)
{
    NE::CMidiDevice device(nullptr, "Piano", {});
    device.EnsureGeneralMidiBank();
    WhenAsked([&](QDialog& dialog) {
        auto& drums = Field<CGridWnd>(dialog, "Drums");
        const int before = drums.GetRowCount();
        drums.MoveCurrentCell(2, 1);
        drums.SetTopRow(20);
        for (const int left : { before, before - 1 }) {
            Field<QPushButton>(dialog, "Remove drums").click();
            EXPECT_EQ(drums.GetRowCount(), left);
            EXPECT_EQ(drums.GetTopRow(), 2);
        }
        dialog.reject();
    });
    EXPECT_FALSE(AskForBanks(device));
}

}
