#include "engine/engrave/marks/EngraveNote.h"

#include "engine/model/values/Error.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

TEST(EngraveNote, GoesOnInTiedPieces)
{
    struct
    {
        const char* notes;
        const char* pieces;
    } cases[] = {
        { "60@0+960 64@480+480", "60@0 64@480 60@480~" },
        // A note that ends with its measure is one value, whatever else begins meanwhile.
        { "64@480+480 60@0+1920", "60@0 64@480" },
        { "64@480+480 64@2:480+480 60@0+4800",
          "60@0 64@480 60@480~ 60@1:0~ 60@2:0~ 64@2:480 60@2:480~" },
    };
    for (auto& c : cases)
        EXPECT_EQ(MusicText(c.notes).Pieces(), c.pieces) << c.notes;
}

TEST(EngraveNote, PiecesShareEventAndEnd)
{
    MusicText music("60@960+2880");
    CEngraveNote* first = music.Find(60, 0, 960);
    CEngraveNote* second = music.Find(60, 1, 0);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(first->GetNextPiece(), second);
    EXPECT_EQ(second->GetEventNoteOn(), first->GetEventNoteOn());
    EXPECT_EQ(second->GetNotatedEnd(), CLocation(2));
    EXPECT_EQ(second->GetFirstPieceOfEvent(), first);
    EXPECT_EQ(first->FindPieceAt(CLocation(1)), second);
    EXPECT_EQ(second->FindPieceAt(CLocation(0, 960)), first);
    EXPECT_EQ(first->FindPieceAt(CLocation(1, 480)), nullptr);
    EXPECT_EQ(first->GetPieceLength(), 960);
    EXPECT_EQ(second->GetPieceLength(), 1920);
}

TEST(EngraveNote, EndCanBeSetAnywhere)
{
    struct
    {
        const char* note;
        CLocation end;
        bool create;
        const char* notes;
        const char* pieces;
    } cases[] = {
        { "60@0+3840", CLocation(0, 480), false, "60@0+480", "60@0" },
        { "60@480+480", CLocation(0, 240), false, "60@480+15", "60@480" },
        { "60@960+480", CLocation(2, 480), true, "60@960+3360", "60@960 60@1:0~ 60@2:0~" },
        { "60@960+480", CLocation(2), true, "60@960+2880", "60@960 60@1:0~" },
    };
    for (auto& c : cases) {
        MusicText music(c.note);
        CEngraveNote* note = music.track->GetFirstSlice()->GetFirstNote();
        if (!note)
            note = music.track->GetNextSlice(music.track->GetFirstSlice())->GetFirstNote();
        note->SetNotatedEnd(nullptr, c.end, c.create);
        EXPECT_EQ(music.Notes(), c.notes);
        EXPECT_EQ(music.Pieces(), c.pieces);
    }
}

TEST(EngraveNote, IsCutIntoTwo)
{
    // At a piece, inside one, and where there is nothing to cut.
    struct
    {
        CLocation at;
        const char* notes;
    } cases[] = {
        { CLocation(1), "60@960+960 60@1:0+1920" },
        { CLocation(1, 480), "60@960+1440 60@1:480+1440" },
        { CLocation(2), "60@960+2880" },
        { CLocation(0, 480), "60@960+2880" },
    };
    for (auto& c : cases) {
        MusicText music("60@960+2880");
        CEngraveNote* note = music.Find(60, 0, 960);
        if (c.at > CLocation(1))
            note = note->GetNextPiece();
        const int tick = music.song.GetConductor()->LocationToTicks(c.at);
        note->SplitAtLocation(nullptr, c.at, tick, tick - 10);
        EXPECT_EQ(music.Notes(), c.notes);
        if (CEngraveNote* later = music.Find(60, c.at.measure, c.at.slice.ToUnits());
            later && c.at < CLocation(2)) {
            EXPECT_EQ(later->GetVelocity(), 80);
            EXPECT_EQ(later->GetReleaseTick(), 3840);
            EXPECT_FALSE(later->GetTieFlag());
            EXPECT_EQ(music.Find(60, 0, 960)->GetReleaseTick(), tick - 10);
        }
    }
}

TEST(EngraveNote, IsTiedOnlyToWhatEndsThereOnItsPitch)
{
    struct
    {
        const char* notes;
        const char* tied;
    } cases[] = {
        { "60@0+480 60@480+960", "60@0+1440" },
        { "60@0+450 60@480+960", "60@0+450 60@480+960" },
        { "61@0+480 60@480+960", "61@0+480 60@480+960" },
    };
    for (auto& c : cases) {
        MusicText music(c.notes);
        CEngraveNote* later = music.Find(60, 0, 480);
        later->TieToPreviousNote(nullptr, music.track->GetFirstSlice()->GetFirstNote(), true);
        EXPECT_EQ(music.Notes(), c.tied);
    }
}

TEST(EngraveNote, ChangesOfPitchKeepTheSliceInOrder)
{
    MusicText music("60@0+480 64@0+480 67@0+480");
    music.Find(67, 0, 0)->SetPitch(nullptr, 62);
    EXPECT_EQ(music.Notes(), "64@0+480 62@0+480 60@0+480");
}

TEST(EngraveNote, EverythingComesBackWithUndo)
{
    MusicText music("60@960+2880 64@1:480+480");
    const std::string before = music.Notes() + music.Pieces();
    music.undo.BeginTransaction("Edit");
    music.Find(60, 1, 0)->SplitAtLocation(&music.undo, CLocation(1, 240), 2160, 2150);
    music.Find(64, 1, 480)->SetNotatedEnd(&music.undo, CLocation(4, 480), true);
    music.Find(60, 0, 960)->SetSpellingChoice(&music.undo, 3, true);
    music.Find(60, 0, 960)->DeleteNote(&music.undo);
    music.undo.EndTransaction();
    const std::string after = music.Notes() + music.Pieces();
    ASSERT_NE(before, after);
    ASSERT_TRUE(music.undo.Undo());
    EXPECT_EQ(music.Notes() + music.Pieces(), before);
    EXPECT_FALSE(music.Find(60, 1, 0)->GetSpellingChoice());
    ASSERT_TRUE(music.undo.Redo());
    EXPECT_EQ(music.Notes() + music.Pieces(), after);
}

TEST(EngraveNote, SecondNoteOfAPitchAndVoiceIsRefusedWithoutTraces)
{
    MusicText music("60@0+480");
    EXPECT_THROW(music.Add("60@0+240"), CNotationException);
    EXPECT_EQ(GetLastWarning().number, 10700);
    EXPECT_EQ(music.Notes(), "60@0+480");
}

TEST(EngraveNote, HeadGoesWithItsLastSetting)
{
    MusicText music("60@960+1920");
    CEngraveNote* note = music.Find(60, 0, 960);
    note->SetSpellingChoice(nullptr, 2, true);
    EXPECT_EQ(note->GetNextPiece()->GetSpellingChoice()->choice, 2);
    note->SetFingerPosition(nullptr, { 3, 0 });
    note->ClearSpellingChoice(nullptr, true);
    EXPECT_TRUE(note->GetNoteHead());
    EXPECT_FALSE(note->GetNextPiece()->GetNoteHead());
    EXPECT_EQ(note->GetFingerPosition()->first, 3);
    EXPECT_EQ(note->GetNoteHeadShape(), CEngraveNoteHead::NoShape);
}
}
