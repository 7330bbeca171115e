#include "engine/model/EditSong.h"
#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/Clipboard.h"
#include "engine/model/SongFile.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

CEngraveNote* NoteAt(const Music& music, int beat)
{
    return music.track->GetSliceAtLocation(CLocation(0, CSlice(480 * beat)))->GetFirstNote();
}

void Lengthen(CUndoManager* undo, CEngraveNote* note, int ticks)
{
    note->SetNotatedDuration(undo, ticks, CEngraveNote::Release::Follow);
}

TEST(EditSong, TakesBackWhatTheSongRefusesAndSaysWhy)
{
    const struct
    {
        const char* edit;
        std::function<void(Music&, CUndoManager*)> work;
        const char* refusal; // its beginning; null: done
    } cases[] = {
        { "done", [](Music& m, CUndoManager* undo) { Lengthen(undo, NoteAt(m, 2), 960); },
          nullptr },
        { "a refusal with its own words",
          [](Music& m, CUndoManager* undo) {
              Lengthen(undo, NoteAt(m, 2), 960);
              Refuse("Not today.");
          },
          "Not today." },
        { "notes that overlap, seen at the end",
          [](Music& m, CUndoManager* undo) { Lengthen(undo, NoteAt(m, 0), 960); },
          "Cannot add note overlapping" },
        { "an internal error",
          [](Music& m, CUndoManager* undo) {
              Lengthen(undo, NoteAt(m, 2), 960);
              ENGINE_FAIL("Source");
          },
          "Command is unexpectedly complex (Source:" },
        { "a step that failed without a word",
          [](Music& m, CUndoManager* undo) {
              m.song.SetTitle(undo, "New");
              ThrowNotationException();
          },
          "This cannot be done here." },
        { "an inner edit that is refused alone",
          [](Music& m, CUndoManager* undo) {
              Lengthen(undo, NoteAt(m, 2), 960);
              const auto refusal = EditSong(m.song, "Inner", [&](CUndoManager* inner) {
                  Lengthen(inner, NoteAt(m, 0), 960);
              });
              EXPECT_TRUE(refusal);
          },
          nullptr },
        { "an inner edit inside a refused one",
          [](Music& m, CUndoManager* undo) {
              EXPECT_FALSE(EditSong(m.song, "Inner", [&](CUndoManager* inner) {
                  Lengthen(inner, NoteAt(m, 2), 960);
              }));
              Lengthen(undo, NoteAt(m, 0), 960);
          },
          "Cannot add note overlapping" },
    };
    for (const bool undoable : { true, false })
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.edit) + (undoable ? "" : ", in a song without undo"));
            Music music("4c 4c 4e 4r");
            music.song.SetUndoEnabled(undoable);
            ASSERT_FALSE(EditSong(music.song, "Before",
                                  [&](CUndoManager* undo) { music.song.SetTitle(undo, "A"); }));
            const auto titled = SongToBytes(music.song);
            music.undo.Undo(); // a refused edit keeps what can be redone
            music.song.SetModified(false);
            const auto before = SongToBytes(music.song);

            const auto refusal =
                EditSong(music.song, "Edit", [&](CUndoManager* undo) { c.work(music, undo); });
            EXPECT_EQ(refusal.has_value(), c.refusal != nullptr);
            EXPECT_EQ(music.song.IsModified(), !refusal);
            EXPECT_FALSE(music.undo.IsOpen());
            if (refusal) {
                EXPECT_TRUE(refusal->starts_with(c.refusal)) << *refusal;
                EXPECT_EQ(SongToBytes(music.song), before);
                EXPECT_EQ(music.undo.Redo(), undoable);
                EXPECT_EQ(SongToBytes(music.song), titled);
            } else {
                EXPECT_NE(SongToBytes(music.song), before);
                EXPECT_EQ(music.undo.GetCount(), undoable ? 1u : 0u);
                music.undo.Undo();
                EXPECT_EQ(SongToBytes(music.song) == before, undoable);
            }
        }
}

// The place where it stood last was made and deleted in the same edit.
TEST(EditSong, DeletedNotesComeBackFromBriefPlaces)
{
    Music music("4c 4d 4e 4f");
    music.Engrave();
    const std::string before = music.Text();
    (void)EditSong(music.song, "Move and delete", [&](CUndoManager* undo) {
        CTrackMeasureSlice* brief = music.track->MakeSlice(undo, CLocation(1, 480));
        CEngraveNote* note = NoteAt(music, 0);
        note->MoveToSlice(undo, brief, false);
        note->DeleteNote(undo);
        brief->DeletePosition(undo);
    });
    for (int i = 0; i < 2; ++i) {
        music.undo.Undo();
        music.Engrave();
        EXPECT_EQ(music.Text(), before);
        music.undo.Redo();
    }
}

// Ties and rests that only an edit on its way needed are gone, as in the saved song.
TEST(EditSong, ShowsWhatTheSavedSongWill)
{
    const struct
    {
        const char *what, *notes;
        std::function<void(Music&, CUndoManager*)> work;
        const char* text;
    } cases[] = {
        { "a triplet loses its notes", "4c 3(8d 8e 8f) 2g",
          [](Music& m, CUndoManager* undo) {
              for (const int place : { 480, 640, 800 })
                  m.track->GetSliceAtLocation(CLocation(0, place))
                      ->GetFirstNote()
                      ->DeleteNote(undo);
          },
          "4 C4 ^, 4 r, 2 G4 ^" },
        { "another edit inside", "1c",
          [](Music& m, CUndoManager* undo) {
              m.track->MakeSlice(undo, CLocation(0, CSlice(480)));
              EXPECT_FALSE(EditSong(m.song, "Inner",
                                    [&](CUndoManager* inner) { m.song.SetTitle(inner, "New"); }));
          },
          "1 C4" },
        { "its measure gets another meter", "1c",
          [](Music& m, CUndoManager* undo) {
              m.track->MakeSlice(undo, CLocation(0, CSlice(480)));
              m.song.GetConductor()->ChangeMeter(undo, 0, 1, { 2, 2 });
          },
          "1 C4" },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Music music(c.notes);
        EXPECT_FALSE(
            EditSong(music.song, "Test", [&](CUndoManager* undo) { c.work(music, undo); }));
        music.Engrave();
        EXPECT_EQ(music.Text(0), c.text);
        const auto saved = SongToBytes(music.song);
        std::string error;
        const auto opened = LoadFromMemory(saved.data(), saved.size(), {}, nullptr, error);
        CScore fresh(*opened);
        EngraveSong(fresh, music.dc);
        EXPECT_EQ(ToText(music.score), ToText(fresh));
    }
}

// Also where a setter asks for nothing.
TEST(EditSong, EngravesWhatItHasRecorded)
{
    Music music("1c | 1d");
    music.Engrave();
    CTrackMeasure& measure = *music.track->GetTrackMeasure(1);
    ASSERT_FALSE(measure.NeedsEngraving());
    EXPECT_FALSE(EditSong(music.song, "Key",
                          [&](CUndoManager* undo) { measure.SetStartsKeySignature(undo, false); }));
    EXPECT_TRUE(measure.NeedsEngraving());
}

TEST(EditSong, JoinsEditsOfOneSubject)
{
    Music music("4c");
    for (const char* title : { "A", "B", "C" })
        ASSERT_FALSE(EditSong(
            music.song, "Title", [&](CUndoManager* undo) { music.song.SetTitle(undo, title); },
            title[0] == 'C' ? 2 : 1));
    EXPECT_EQ(music.undo.GetCount(), 2u);
    music.undo.Undo();
    EXPECT_EQ(music.song.GetTitle(), "B");
    music.undo.Undo();
    EXPECT_EQ(music.song.GetTitle(), "");
}

TEST(EditSong, IsTakenBackWholeWhenItsRemainderIsRefused)
{
    Music music("4c");
    for (const char* title : { "A", "B" })
        ASSERT_FALSE(EditSong(music.song, "Title",
                              [&](CUndoManager* undo) { music.song.SetTitle(undo, title); }));
    music.song.LeaveRemainder([&, parts = 0](CUndoManager* undo) mutable {
        music.song.SetTitle(undo, "C");
        if (++parts == 2)
            Refuse("Not today.");
        return true;
    });
    EXPECT_TRUE(music.song.ContinueEdit());
    EXPECT_THROW(music.song.FinishEdit(), CNotationException);
    EXPECT_EQ(music.song.GetTitle(), "A");
    EXPECT_FALSE(music.undo.GetRedoCandidate());
}

TEST(EditSong, IsUndoneBeforeItsRemainderIsDoneWhichFollowsTheRedo)
{
    Music music("4c");
    const auto setTitle = [&](const char* title) {
        ASSERT_FALSE(EditSong(music.song, "Title",
                              [&](CUndoManager* undo) { music.song.SetTitle(undo, title); }));
    };
    const auto leaveRemainder = [&](std::string remainder) {
        music.song.LeaveRemainder([&, remainder](CUndoManager* undo) mutable {
            music.song.SetTitle(undo, music.song.GetTitle() + remainder.front());
            remainder.erase(0, 1);
            return !remainder.empty();
        });
    };
    setTitle("A");
    leaveRemainder("bcd");
    EXPECT_TRUE(music.song.ContinueEdit());
    music.undo.Undo();
    EXPECT_FALSE(music.song.ContinueEdit());
    EXPECT_EQ(music.song.GetTitle(), "");
    music.undo.Redo();
    EXPECT_EQ(music.song.GetTitle(), "A"); // as the edit was first shown
    music.song.FinishEdit();
    EXPECT_EQ(music.song.GetTitle(), "Abcd");
    music.undo.Undo();
    EXPECT_EQ(music.song.GetTitle(), "");

    music.undo.Redo();
    EXPECT_TRUE(music.song.ContinueEdit());
    EXPECT_EQ(music.song.GetTitle(), "Ab");
    music.undo.Undo();
    EXPECT_EQ(music.song.GetTitle(), "");
    music.undo.Redo();
    setTitle("E"); // on top of the whole edit
    music.undo.Undo();
    EXPECT_EQ(music.song.GetTitle(), "Abcd");
    music.undo.Undo();
    EXPECT_EQ(music.song.GetTitle(), "");

    // Another edit follows instead.
    setTitle("B");
    leaveRemainder("x");
    music.undo.Undo();
    setTitle("C");
    setTitle("D");
    music.song.FinishEdit();
    EXPECT_EQ(music.song.GetTitle(), "D");
}

TEST(EditSong, IsSavedWithItsRemainder)
{
    Music music("4c");
    ASSERT_FALSE(EditSong(music.song, "Title",
                          [&](CUndoManager* undo) { music.song.SetTitle(undo, "Half"); }));
    music.song.LeaveRemainder([&](CUndoManager* undo) {
        music.song.SetTitle(undo, "Whole");
        return false;
    });
    const auto saved = SongToBytes(music.song);
    std::string error;
    EXPECT_EQ(LoadFromMemory(saved.data(), saved.size(), {}, nullptr, error)->GetTitle(), "Whole");
}

void CopyAndPaste(Music& music, const CLocation& from, const CLocation& to, const CLocation& at)
{
    CClipboard clipboard;
    CStaffArrangement& part = *music.song.GetCurrentStaffArrangement();
    ASSERT_TRUE(clipboard.CopyRange(music.song, part, { from, to, false, music.track }));
    ASSERT_TRUE(clipboard.Paste(music.song, part, { at, at, false, music.track }))
        << GetLastWarning().text;
    music.Engrave();
}

// Whatever voices the copied and the replaced music have, the rest keeps its own.
TEST(Paste, BetweenOneAndTwoVoices)
{
    const struct
    {
        CLocation from, to, at;
        const char* notation; // of the measure in which it is pasted
    } cases[] = {
        { CLocation(1, 480), CLocation(1, 1440), CLocation(0, 480),
          "4 C5 v, 4 A5 ^, 4 B5 ^, 4 F5 v // @480 4 C4 v, 4 C4 v" },
        { CLocation(0, 480), CLocation(0, 1440), CLocation(1, 480),
          "4 G5 ^, 4 D5 v, 4 E5 v, 4 C6 ^ // 4 C4 v, @1440 4 C4 v" },
    };
    for (const auto& c : cases) {
        Music music("4c' 4d' 4e' 4f' | 4g' 4a' 4b' 4c''");
        for (int beat = 0; beat < 4; ++beat)
            ASSERT_TRUE(music.track->AddNote(nullptr, { .start = CLocation(1, 480 * beat),
                                                        .duration = 480,
                                                        .pitch = 60,
                                                        .voice = LowerVoice }));
        CopyAndPaste(music, c.from, c.to, c.at);
        EXPECT_EQ(music.Text(c.at.measure), c.notation);
    }
}

// Over the barline of the source, and to another beat.
TEST(Paste, NotesHeldInTheLowerVoice)
{
    Music music("4c' 4d' 4e' 4f' 4g' 4a' 4b' 4c'' // 2r 1c 2r");
    CopyAndPaste(music, CLocation(0, 960), CLocation(1, 960), CLocation(3, 480));
    EXPECT_EQ(music.Text(3), "4 r, 4 E5 ^, 4 F5 ^, 4 G5 ^ // @480 2. C4~ v");
    EXPECT_EQ(music.Text(4), "4 A5 ^, 4 r, 2 r // 4 C4 v");
}

TEST(Paste, OfARegionThatIsOlderThanTheMeter)
{
    Music music("2c' 1d' 2e' | 1r | 1r");
    CopyAndPaste(music, CLocation(0), CLocation(0, 2400), CLocation(2));
    EXPECT_EQ(music.Text(2), "2 C5 v, 2 D5 v");
    EXPECT_EQ(music.Text(3), "R");
}

TEST(Paste, OrnamentsToAnEarlierMeasure)
{
    Music music("1r 1r 4c 2.d");
    ASSERT_TRUE(MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(
        nullptr, *music.track, CLocation(2), { .type = CEngraveOrnament::TurnAtNote }));
    CopyAndPaste(music, CLocation(2), CLocation(3), {});
    EXPECT_EQ(music.Text(0), "4 C4 ^ turn, 2. D4 ^");
}

TEST(Conductor, RefusesWhatCannotBeAndLeavesNothingDouble)
{
    Music music("4c 4d 4e 4f | 4c 4d 4e 4f");
    CConductor& conductor = *music.song.GetConductor();
    const auto changeMeter = [&](int last) {
        return EditSong(music.song, "Meter", [&](CUndoManager* undo) {
            conductor.ChangeMeter(undo, 0, last, CMeterDef(5, 4));
        });
    };
    EXPECT_TRUE(changeMeter(0)); // too short
    EXPECT_TRUE(EditSong(music.song, "One long note", [&](CUndoManager* undo) {
        Lengthen(undo, NoteAt(music, 0), 2000000000);
    }));
    EXPECT_EQ(conductor.GetMeasureCount(), 8);
    EXPECT_FALSE(changeMeter(4));
    EXPECT_EQ(conductor.GetMeter(0), CMeterDef(5, 4));

    conductor.SetTempoInRange(nullptr, 400000, 0, 2400, 0);
    conductor.DeleteMeasures(nullptr, 0, 1);
    int tempos = 0;
    for (auto* tempo = conductor.GetEventStream()->GetFirstOf<CEventTempo>();
         tempo && tempo->GetTick() == 0; tempo = tempo->GetNextOf<CEventTempo>())
        ++tempos;
    EXPECT_EQ(tempos, 1);

    EXPECT_FALSE(music.song.GetTracks().DeleteTrack(&music.undo, &conductor));
    music.song.SetFirstMeasureNumber(nullptr, -3);
    EXPECT_EQ(music.song.GetFirstMeasureNumber(), 0);

    // An opened song is shown to its end, also when it grows.
    const auto bytes = SongToBytes(music.song);
    std::string error;
    const SongPtr opened = LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, error);
    opened->GetConductor()->AppendMeasures(nullptr, 2);
    EXPECT_GE(opened->GetViewRange().last, opened->GetConductor()->GetMeasureCount() - 1);
}

TEST(EditSong, EventListSaysWhyACellIsRefused)
{
    Music music("4c 4e");
    Lengthen(nullptr, NoteAt(music, 0), 960);
    std::string error;
    CEvent* const event = NoteAt(music, 1)->GetEvent();
    EXPECT_FALSE(event->EditListCell(music.song, &music.undo, 6, NumberMode::Decimal, "60", error));
    EXPECT_TRUE(error.starts_with("Cannot add note overlapping")) << error;
}

}
