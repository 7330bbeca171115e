#include "engine/engrave/NoteEdits.h"
#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/EditSong.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/notation/NoteHead.h"
#include "tests/engine/Music.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

namespace {

using Notes = std::vector<NE::CEngraveNote*>;

Notes Find(const MusicReader& music, std::initializer_list<std::pair<int, int>> wanted)
{
    Notes notes;
    for (const auto& [pitch, position] : wanted)
        notes.push_back(music.Find(pitch, 0, position));
    return notes;
}

void MoveBy(CUndoManager* undo, const Notes& notes, int ticks, bool withEnd)
{
    const auto order = ticks > 0 ? NE::NoteOrder::FromLast : NE::NoteOrder::FromFirst;
    ChangeNoteTimes(undo, notes, order, [&](NE::CEngraveNote& note) -> NE::CEngraveNote& {
        const NE::CLocation to =
            note.GetConductor()->OffsetLocationByTicks(note.GetLocation(), ticks);
        return MoveWrittenStart(undo, note, to, withEnd);
    });
}

void SetLength(CUndoManager* undo, const Notes& notes, int ticks)
{
    ChangeNoteTimes(undo, notes, NE::NoteOrder::FromFirst,
                    [&](NE::CEngraveNote& note) -> NE::CEngraveNote& {
                        SetWrittenLength(undo, note, ticks);
                        return note;
                    });
}

TEST(NoteEdits, LeaveNeighboursWhole)
{
    const struct
    {
        const char *what, *before;
        std::function<void(CUndoManager*, MusicText&)> edit;
        const char* after; // or the refusal
    } cases[] = {
        { "an earlier start cuts the note before", "60@0+480 62@480+480",
          [](auto* undo, auto& m) {
              MoveBy(undo, Find(m, { { 62, 480 } }), -120, false);
          },
          "60@0+360 62@360+600" },
        { "so it does for a chord", "60@0+480 64@480+480 62@480+480",
          [](auto* undo, auto& m) {
              MoveBy(undo, Find(m, { { 64, 480 }, { 62, 480 } }), -120, false);
          },
          "60@0+360 64@360+600 62@360+600" },
        { "a later one leaves a rest", "60@0+480 62@480+480",
          [](auto* undo, auto& m) {
              MoveBy(undo, Find(m, { { 62, 480 } }), 120, false);
          },
          "60@0+480 62@600+360" },
        { "a shifted note ends where the next begins", "60@0+480 62@480+480 64@960+480",
          [](auto* undo, auto& m) {
              MoveBy(undo, Find(m, { { 62, 480 } }), 120, true);
          },
          "60@0+480 62@600+360 64@960+480" },
        { "a run of one pitch", "60@0+240 60@240+240 60@480+240",
          [](auto* undo, auto& m) {
              MoveBy(undo, Find(m, { { 60, 0 }, { 60, 240 }, { 60, 480 } }), 120, true);
          },
          "60@120+240 60@360+240 60@600+240" },
        { "a longer note lasts beyond the next", "60@0+240 62@480+480",
          [](auto* undo, auto& m) {
              SetLength(undo, Find(m, { { 60, 0 } }), 960);
          },
          "60@0+960 62@480+480" },
        { "past its end", "60@0+240",
          [](auto* undo, auto& m) {
              MoveBy(undo, Find(m, { { 60, 0 } }), 480, false);
          },
          "Cannot move as-notated attack past as-notated release. Try shift note instead." },
        { "one chord of an arpeggio that was written out", "60@0+120 62@120+120 64@240+720",
          [](auto* undo, auto& m) {
              MakeChord(undo, Find(m, { { 60, 0 }, { 62, 120 }, { 64, 240 } }),
                        NE::CLocation(0, 0));
          },
          "64@0+960 62@0+960 60@0+960" },
        { "voices part", "64@0+480 60@0+480 62@480+480",
          [](auto* undo, auto& m) {
              SetVoiceOfNotes(undo, Find(m, { { 60, 0 } }), 2);
          },
          "64@0+480/1 60@0+480/2 62@480+480" },
        { "and come together", "64@0+480/1 60@0+480/2",
          [](auto* undo, auto& m) {
              SetVoiceOfNotes(undo, Find(m, { { 60, 0 } }), 0);
          },
          "64@0+480 60@0+480" },
    };
    for (const auto& c : cases) {
        MusicText music(c.before);
        const auto refusal =
            EditSong(music.song, "Test", [&](CUndoManager* undo) { c.edit(undo, music); });
        EXPECT_EQ(refusal ? *refusal : music.Notes(), c.after) << c.what;
        if (!refusal) {
            music.undo.Undo();
            EXPECT_EQ(music.Notes(), c.before) << c.what;
        }
    }
}

TEST(NoteEdits, TripletAndOtherValuesStayInTheirVoices)
{
    const char* const refusals[] = {
        "One voice has a triplet there and the other has not: they cannot be written as one.",
        "",
        ("The notes that this voice has there do not fit the triplet. Move them to the other voice "
         "first."),
    };
    for (int voice : { 0, 1, 2 }) {
        MusicText music;
        music.Measure().SplitVoicesInRange(nullptr, NE::CSlice(0), NE::CSlice(1920));
        music.Measure().SetZoneTuplet(nullptr, 1, 3, NE::CSlice(0), NE::CSlice(480), false, false);
        music.Write("72@0+160/1 74@160+160/1 76@320+160/1 60@0+240/2 62@240+240/2");
        const auto refusal = EditSong(music.song, "Test", [&](CUndoManager* undo) {
            SetVoiceOfNotes(undo, Find(music, { { 74, 160 } }), voice);
        });
        EXPECT_EQ(refusal.value_or(""), refusals[voice]);
        EXPECT_EQ(music.Zones(), "0/1x3 0/2 480/1");
    }
}

TEST(NoteEdits, TheNoteBeforeAGraceNoteStaysWhole)
{
    for (const bool onBeat : { false, true }) {
        MusicText music("72@0+480 74@480+450 84@930+30 76@960+960");
        auto* group = CreateGraceNoteGroup(*music.track, nullptr, NE::CLocation(0, 930),
                                           NE::CLocation(0, 960), false, 3, true);
        ASSERT_TRUE(group);
        if (onBeat)
            group->ConvertType(nullptr, true);
        EXPECT_FALSE(EditSong(music.song, "Test", [&](CUndoManager* undo) {
            SetVoiceOfNotes(
                undo,
                CollectNotesInRange(*music.track, group->GetStartLocation(), NE::CLocation(1)),
                NE::UpperVoice);
        }));
        EXPECT_EQ(music.Zones(), "0 960/1 960/2") << onBeat;
    }
}

// Whichever of its notes is selected, in a voice of its own.
TEST(NoteEdits, TakeAWholeTremoloToAnotherStaff)
{
    const struct
    {
        const char *there, *after; // none: refused
    } cases[] = {
        { "1r", "2 C4 ^[ trem3, 2 E4 ^] trem3, 2 r" },
        { "4c, 4d, 4e, 4f,", "2 C4 ^[ trem3, 2 E4 ^] trem3, 4 E3 ^, 4 F3 ^ // 4 C3 v, 4 D3 v" },
        { "2f // 4g, 4f, 2r", nullptr },
        { "4e 2.r", nullptr },
    };
    for (const auto& c : cases)
        for (const int selected : { 0, 480 }) {
            Music music("4c 4e 2d");
            NE::CTrack* other = music.song.GetTracks().AddTrack(nullptr);
            other->EnsureMeasureCount(nullptr, 8);
            CNoteWriter(*other).Write(c.there);
            music.song.SyncWithTracks(nullptr);
            ASSERT_TRUE(MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(
                nullptr, *music.track, {}, { .type = NE::CEngraveOrnament::TremoloBetweenChords }));
            music.Engrave();
            auto* head = music.score.FindNoteHead(music.track, 0, NE::CSlice(selected),
                                                  NE::CScore::AnyPitch, 0);
            music.score.GetSelection().AddNotation(*head);
            const int pitch = head->GetEngraveNote()->GetPitch();
            const auto refused = EditSong(music.song, "Move", [&](CUndoManager* undo) {
                MoveNotesToTrack(undo, { head->GetEngraveNote() }, *other, false);
            });
            ASSERT_EQ(refused.has_value(), !c.after);
            if (refused)
                continue;
            music.Engrave();
            EXPECT_EQ(music.Text(0), "2 r, 2 D4 ^");
            EXPECT_EQ(ToText(*music.score.FindMeasure(other, 0)),
                      "1 Unnamed: 4/4 | " + std::string(c.after));
            const auto& handles = music.score.GetSelection().GetPtrs();
            ASSERT_EQ(handles.size(), 1u);
            const auto* now = As<NE::CNoteHead>(handles.front().GetNotation());
            ASSERT_TRUE(now);
            EXPECT_EQ(now->GetEngraveNote()->GetPitch(), pitch);
        }
}

TEST(NoteEdits, KeepTheLengthOverAChangeOfMeter)
{
    MusicText music("60@1440+960");
    music.song.GetConductor()->ChangeMeter(nullptr, 1, 7, NE::CMeterDef(3, 8));
    ASSERT_TRUE(music.Find(60, 0, 1440)->ReplaceAtNewStart(nullptr, NE::CLocation(0, 960), {}));
    EXPECT_EQ(music.Notes(), "60@960+1440");
}

TEST(NoteEdits, KeepSpellingAndOrnament)
{
    MusicText music("61@480+480");
    const auto edit = [&](auto work) {
        ASSERT_EQ(EditSong(music.song, "Test", work), std::nullopt);
    };
    edit([&](CUndoManager* undo) {
        music.Find(61, 0, 480)->SetSpellingChoice(undo, 1, true);
        ASSERT_TRUE(MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(
            undo, *music.track, NE::CLocation(0, 480), { NE::CEngraveOrnament::Trill }));
    });
    edit([&](CUndoManager* undo) { MoveBy(undo, Find(music, { { 61, 480 } }), 480, true); });
    const auto* trill = FindEngraveOrnamentAt(*music.track, NE::CLocation(0, 960), true);
    ASSERT_TRUE(trill);
    EXPECT_EQ(trill->GetSpanTicks(), 480);
    EXPECT_EQ(music.Find(61, 0, 960)->GetSpellingChoice()->choice, 1);
    EXPECT_EQ(music.Find(61, 0, 960)->GetAttackTick(), 960); // as the rest of the trill
    edit([&](CUndoManager* undo) { SetLength(undo, Find(music, { { 61, 960 } }), 960); });
    trill = FindEngraveOrnamentAt(*music.track, NE::CLocation(0, 960), true);
    ASSERT_TRUE(trill);
    EXPECT_EQ(trill->GetSpanTicks(), 960);
}

TEST(NoteEdits, AccentsGoWithNotesThatChangeTheirVoice)
{
    Music music("4c 4d 2f");
    const NE::CLocation start(0), next(0, 480);
    for (const NE::CLocation& place : { start, next })
        music.track->MakeSliceVoice(nullptr, place, NE::SingleVoice)
            ->MakeArticulation(nullptr)
            ->AddKind(nullptr, 3, 0);
    for (int voice : { 1, 2, 0, 2, 1 }) {
        EXPECT_FALSE(EditSong(music.song, "Change Voice", [&](CUndoManager* undo) {
            NE::SetVoiceOfNotes(undo, { music.track->GetSliceAtLocation(start)->GetFirstNote() },
                                voice);
        }));
        const auto* record = music.track->GetSliceVoice(start, voice);
        EXPECT_TRUE(record && record->GetArticulation()) << voice;
        music.track->GetTrackMeasure(0)->PutInOrder(nullptr); // as when the file is opened
        record = music.track->GetSliceVoice(next, 0);
        EXPECT_TRUE(record && record->GetArticulation()) << "of the next note, " << voice;
    }
}

// The rest of the range is in two voices already: the held note goes on in the lower one.
TEST(NoteEdits, AHeldNoteThatChangesItsVoiceIsTiedThere)
{
    MusicText music("84@0+480 60@0+1920 86@480+1440");
    const auto split = [&](int from, int to, int pitch) {
        EXPECT_FALSE(EditSong(music.song, "Split Voices", [&](CUndoManager* undo) {
            NE::SetVoiceOfRange(*music.track, undo, NE::CLocation(0, from), NE::CLocation(0, to),
                                pitch, 1, false);
        }));
    };
    split(480, 1920, 72);
    split(0, 480, 55);
    EXPECT_EQ(music.Pieces(), "84@0 60@0 86@480 60@480~");
    music.Measure().PutInOrder(nullptr); // as when the file is opened
    EXPECT_EQ(music.Pieces(), "84@0 60@0 86@480 60@480~");
}

TEST(NoteEdits, MarksWhileANoteIsHeldDoNotCutIt)
{
    Music music("1c");
    EXPECT_FALSE(EditSong(music.song, "Add Dynamic Mark", [&](CUndoManager* undo) {
        music.track->MakeMark<NE::CEngraveDynamicMark>(undo, NE::CLocation(0, 480));
    }));
    music.Engrave();
    EXPECT_EQ(music.Text(0), "1 C4");
}

}
