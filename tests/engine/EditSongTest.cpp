#include "engine/model/EditSong.h"
#include "engine/model/EventNote.h"
#include "engine/model/SongFile.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

CEngraveNote* NoteAt(const Music& music, int beat)
{
    return music.track->GetSlice(0, CSlice(480 * beat), nullptr, false)->GetFirstNote();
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
          "This could not be done with this music. (Source:" },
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
