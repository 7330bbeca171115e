#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/model/EditSong.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "platform/core/Archive.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace NE {
namespace {

std::string Engraved(const char* notes, const CMeterDef& meter = CommonTime, int fifths = 0)
{
    Music music(notes, meter, fifths);
    music.Engrave();
    return music.Text(0);
}

template <class Function>
void ForEachHead(const Music& music, Function function)
{
    ForEachDescendent<CNoteHead>(*music.score.FindMeasure(music.track, 0), function, false);
}

std::string PitchText(int semitonesFromMiddleC)
{
    static constexpr const char* Names[] = { "c",  "c#", "d",  "d#", "e",  "f",
                                             "f#", "g",  "g#", "a",  "a#", "b" };
    return Names[semitonesFromMiddleC % 12] + std::string(semitonesFromMiddleC / 12, '\'');
}

TEST(Engraving, WritesPlainNotes)
{
    struct
    {
        const char* notes;
        const char* text;
    } cases[] = {
        { "4c 4d 4e 4f", "4 C4 ^, 4 D4 ^, 4 E4 ^, 4 F4 ^" },
        { "8c 8d 8e 8f 8g 8a 8b 8c'",
          "8 C4 ^[, 8 D4 ^], 8 E4 ^[, 8 F4 ^], 8 G4 ^[, 8 A4 ^], 8 B4 v[, 8 C5 v]" },
        { "16c 16d 16e 16f 2c 4r", "16 C4 ^[, 16 D4 ^=, 16 E4 ^=, 16 F4 ^], 2 C4 ^, 4 r" },
        { "16c 8d 16e 8r 8f 16r 16c 16d 16e 16c 16c 16c 16r",
          "16 C4 ^[, 8 D4 ^=, 16 E4 ^], 8 r, 8 F4 ^, 16 r, 16 C4 ^[, 16 D4 ^=, 16 E4 ^], 16 C4 ^[, "
          "16 C4 ^=, 16 C4 ^], 16 r" },
        { "3(8c 8d 8e) 3(4c 8d) 3(8r 8e 8f) 4c",
          "8 C4 ^[ t3, 8 D4 ^= t3, 8 E4 ^] t3, 4 C4 ^ t3, 8 D4 ^ t3, 8 r[ t3, 8 E4 ^= t3, 8 F4 ^] "
          "t3, 4 C4 ^" },
        { "4c' 4d' // 2e", "4 C5 ^, 4 D5 ^, 2 r // 2 E4 v" },
        { "4c+d 4c+d+e 4f+g+c' 4b+c'", "4 C4 D4 ^, 4 C4 D4 E4 ^, 4 F4 G4 C5 ^, 4 B4 C5 v" },
        { "5(16c 16d 16e 16f 16g) 4c 2r",
          "16 C4 ^[ t5, 16 D4 ^= t5, 16 E4 ^= t5, 16 F4 ^= t5, 16 G4 ^] t5, 4 C4 ^, 2 r" },
        { "8c 4d 8e 8f 4d 8e", "8 C4 ^, 4 D4 ^, 8 E4 ^, 8 F4 ^, 4 D4 ^, 8 E4 ^" },
        { "8c 4d 4e 4f 8d", "8 C4 ^, 4 D4 ^, 8 E4~ ^, 8 E4 ^, 4 F4 ^, 8 D4 ^" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes), c.text) << c.notes;
}

TEST(Engraving, FollowsOtherMeters)
{
    struct
    {
        CMeterDef meter;
        const char* notes;
        const char* text;
    } cases[] = {
        { { 2, 4 }, "4.c 8d", "4. C4 ^, 8 D4 ^" },
        { { 3, 4 }, "4.c 8d 8e 8f", "4. C4 ^, 8 D4 ^, 8 E4 ^[, 8 F4 ^]" },
        { { 3, 4 }, "4c 4.d 8e", "4 C4 ^, 4. D4 ^, 8 E4 ^" },
        { { 6, 8 }, "8c 8d 8e 4f 8g", "8 C4 ^[, 8 D4 ^=, 8 E4 ^], 4 F4 ^, 8 G4 ^" },
        { { 6, 8 },
          "16c 16d 16e 16f 16g 16a 4.c",
          "16 C4 ^[, 16 D4 ^=, 16 E4 ^=, 16 F4 ^=, 16 G4 ^=, 16 A4 ^], 4. C4 ^" },
        { { 3, 8 }, "8c 8d 8e", "8 C4 ^[, 8 D4 ^=, 8 E4 ^]" },
        { { 2, 2 },
          "8c 8d 8e 8f 8c 8d 8e 8f",
          "8 C4 ^[, 8 D4 ^=, 8 E4 ^=, 8 F4 ^], 8 C4 ^[, 8 D4 ^=, 8 E4 ^=, 8 F4 ^]" },
        { { 5, 4 }, "2.c 8d 8e 8f 8g", "2. C4 ^, 8 D4 ^[, 8 E4 ^=, 8 F4 ^=, 8 G4 ^]" },
        { CMeterDef("2+2+3", 8), "8c 8d 8e 8f 8g 8c 8d",
          "8 C4 ^[, 8 D4 ^], 8 E4 ^[, 8 F4 ^], 8 G4 ^[, 8 C4 ^=, 8 D4 ^]" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes, c.meter), c.text) << c.notes;
}

// Rests show the beats: none is syncopated or crosses the middle of four beats.
TEST(Engraving, RestsShowTheBeats)
{
    struct
    {
        CMeterDef meter;
        const char* notes;
        const char* text;
    } cases[] = {
        { { 4, 4 }, "4c 4r 4r 4d", "4 C4 ^, 4 r, 4 r, 4 D4 ^" },
        { { 4, 4 }, "4c 2.r", "4 C4 ^, 4 r, 2 r" },
        { { 4, 4 }, "2.r 4c", "2 r, 4 r, 4 C4 ^" },
        { { 4, 4 }, "8c 4r 8r 4r 8r 8d", "8 C4 ^, 8 r, 4 r, 4 r, 8 r, 8 D4 ^" },
        { { 3, 4 }, "2r 4c", "4 r, 4 r, 4 C4 ^" },
        { { 6, 8 }, "8c 4r 4.r", "8 C4 ^, 8 r, 8 r, 4. r" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes, c.meter), c.text) << c.notes;
}

// As a musician writes them: leading notes go up, chords are built of thirds, scales have every
// letter.
TEST(Engraving, SpellsPitchesByTheirSurroundings)
{
    struct
    {
        int fifths;
        const char* notes;
        const char* text;
    } cases[] = {
        { 0, "4c 4d 4e 4f#", "4 C4 ^, 4 D4 ^, 4 E4 ^, 4 F4# ^" },
        { 0, "8e' 8d#' 8e' 8d#' 8e' 8b 8d' 8c'",
          "8 E5 v[, 8 D5# v], 8 E5 v[, 8 D5 v], 8 E5 v[, 8 B4 v], 8 D5n v[, 8 C5 v]" },
        { 0, "4c 4c# 4d 4d#", "4 C4 ^, 4 C4# ^, 4 D4 ^, 4 D4# ^" },
        // also far from the key: C sharp minor in two flats
        { -2, "4c#+e+g#+c#' 4c#+e+a 2e+g#+b", "4 C4# E4n G4# C5# ^, 4 C4 E4 A4 ^, 2 E4 G4 B4n ^" },
        // a natural where a natural is meant
        { 1, "4f# 4f# 4f 4f#'", "4 F4 ^, 4 F4 ^, 4 F4n ^, 4 F5 v" },
        { 0, "4g 4gb 4f 4e", "4 G4 ^, 4 F4# ^, 4 F4n ^, 4 E4 ^" },
        { 0, "4c+eb+g 4d+f+ab+b 4c+eb+g 4c",
          "4 C4 E4b G4 ^, 4 D4 F4 A4b B4 ^, 4 C4 E4 G4 ^, 4 C4 ^" },
        { -2, "4g 4d+f#+a+c' 4g 4r", "4 G4 ^, 4 D4 F4# A4 C5 ^, 4 G4 ^, 4 r" },
        { 2, "4d 4f# 4f 4f#", "4 D4 ^, 4 F4 ^, 4 E4# ^, 4 F4 ^" },
        { -5, "4db 4gb 4f 4c", "4 D4 ^, 4 G4 ^, 4 F4 ^, 4 C4 ^" },
        { 6, "4f# 4e# 4f# 4r", "4 F4 ^, 4 E4 ^, 4 F4 ^, 4 r" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes, CommonTime, c.fifths), c.text) << c.notes;
}

// A note leads on to the next one, whatever mark stands before that.
TEST(Engraving, SpellsPitchesWithoutRegardToMarks)
{
    for (int pitch = 60; pitch < 72; ++pitch) {
        Music plain("1c"), marked("1c");
        for (Music* music : { &plain, &marked }) {
            for (const int later : { 0, 1 })
                music->track->AddNote(nullptr,
                                      { .start = CLocation(later, CSlice(later ? 480 : 1440)),
                                        .duration = 480,
                                        .pitch = pitch + later });
        }
        marked.track->MakeMark<CEngraveLyric>(nullptr, CLocation(1))->SetText(nullptr, "la");
        plain.Engrave();
        marked.Engrave();
        EXPECT_EQ(marked.Text(0), plain.Text(0));
    }
}

// Older songs keep the letter above or below the usual one, newer ones the letter.
TEST(Engraving, SpellsPitchesAsChosen)
{
    struct
    {
        int flags, choice;
        const char* text;
    } cases[] = { { 1, 1, "1 G4b" },  { 1, -2, "1 F4#" },  { 1, 30000, "1 F4#" },
                  { 64, 4, "1 G4b" }, { 64, -3, "1 F4#" }, { 64, 3, "1 F4#" } };
    for (auto& c : cases) {
        Music music("1f#");
        CEngraveNote* note = music.track->FindNoteAt(CLocation(), 66, NE::AnyVoice);
        note->SetSpellingChoice(nullptr, 0, true);
        int flags = c.flags, choice = c.choice, none = 0;
        CArchive stored;
        stored.UInt16(flags);
        stored.Int16(choice);
        for (int i = 0; i < 9; ++i)
            stored.UInt8(none);
        const std::vector<std::uint8_t> bytes = stored.Take();
        CArchive archive(bytes.data(), bytes.size());
        archive.SetVersion(CSong::FileVersion);
        const_cast<CEngraveNoteHead*>(note->GetNoteHead())->Serialize(archive);
        music.Engrave();
        EXPECT_EQ(music.Text(0), c.text) << c.flags << ' ' << c.choice;
    }
}

TEST(Engraving, KeepsTheNamesThatWereChosenInAnotherKey)
{
    constexpr int G = 4; // from C
    Music music("1f#");
    music.track->FindNoteAt(CLocation(), 66, NE::AnyVoice)->SetSpellingChoice(nullptr, G, true);
    for (const int fifths : { 0, 2, -3 }) {
        music.track->SetKeySignatureForAllMeasures(nullptr, NE::CKeyDef::FromFifths(fifths), true,
                                                   true);
        music.Engrave();
        EXPECT_EQ(music.Text(0), "1 G4b") << fifths;
    }
}

TEST(Engraving, SpellsPitchesAnewWhenAnotherTrackIsTakenBack)
{
    Music music("1r 1r 1r 1r 1r 1r 1r 1d#");
    music.Engrave();
    EXPECT_EQ(music.Text(7), "1 E4b");
    music.song.BeginTransaction("Add");
    CTrack* chords =
        music.song.GetTracks().DuplicateTrack(music.song.GetUndoManager(), music.track);
    for (const int pitch : { 66, 71 })
        chords->AddNote(music.song.GetUndoManager(),
                        { .start = CLocation(7), .duration = 1920, .pitch = pitch });
    music.Engrave();
    EXPECT_EQ(music.Text(7), "1 D4#");
    music.song.AbortTransaction();
    music.Engrave();
    EXPECT_EQ(music.Text(7), "1 E4b");
}

// The chord that gives the note another name is not yet engraved when measures are inserted before it.
TEST(Engraving, SpellsPitchesAnewInMeasuresThatMovedMeanwhile)
{
    constexpr int Measure = 20, Inserted = 20;
    Music music("1c", CommonTime, 0, 30);
    CNoteWriter(*music.track).Write("1d#", Measure);
    CTrack* chords = music.song.GetTracks().AddTrack(nullptr);
    music.song.SyncWithTracks(nullptr);
    chords->EnsureMeasureCount(nullptr, 30);
    music.Engrave();
    ASSERT_EQ(music.Text(Measure), "1 E4b");

    CNoteWriter(*chords).Write("1f#+b", Measure);
    music.Engrave({ .onDemand = true });
    music.song.GetConductor()->InsertMeasures(
        nullptr, { .meter = CommonTime, .grouping = CommonTime, .index = 1, .count = Inserted });
    music.Engrave();
    EXPECT_EQ(music.Text(Measure + Inserted), "1 D4#");
}

// An accidental holds to the barline, in its octave.
TEST(Engraving, WritesAccidentalsOnceInAMeasure)
{
    Music music("4f#~ 4f# 4f#' 4f# | 4f# 4f 2f#~ | 4f# 4f# 4f# 4f", CommonTime);
    music.Engrave();
    EXPECT_EQ(music.Text(0), "2 F4# ^, 4 F5# v, 4 F4 ^");
    EXPECT_EQ(music.Text(1), "4 F4# ^, 4 F4n ^, 2 F4#~ ^");
    EXPECT_EQ(music.Text(2), "4 F4 ^, 4 F4# ^, 4 F4 ^, 4 F4n ^"); // what is tied over the barline
                                                                  // counts for that note alone
}

// From the top: the head stands left or right of the stem's line.
TEST(Engraving, SecondsStandOnBothSidesOfTheStem)
{
    struct
    {
        const char* chord;
        const char* sides;
    } cases[] = {
        { "4e+g", "LL" },   // stem up
        { "4e'+g'", "RR" }, // stem down
        { "4e+f", "RL" },       { "4d'+e'", "RL" },     { "4d+e+f", "LRL" },
        { "4d'+e'+f'", "RLR" }, { "4c+e+f+a", "LRLL" }, { "4c+d+f+g", "RLRL" },
    };
    for (auto& c : cases) {
        Music music(c.chord);
        music.Engrave();
        std::string sides;
        ForEachHead(music,
                    [&](const CNoteHead& head) { sides += head.IsLeftOfStem() ? 'L' : 'R'; });
        EXPECT_EQ(sides, c.sides) << c.chord;
    }
}

// Accidentals touch neither heads nor each other, whatever the chord.
TEST(Engraving, AccidentalsKeepClear)
{
    std::mt19937 random(3);
    for (int chord = 0; chord < 300; ++chord) {
        std::string notes = "4.";
        std::set<int> pitches;
        for (int i = 0; i < 5; ++i)
            pitches.insert(static_cast<int>(random() % 24));
        for (int pitch : pitches)
            notes += PitchText(pitch) + '+';
        notes.pop_back();
        Music music(notes.c_str(), CommonTime, static_cast<int>(random() % 9) - 4);
        music.Engrave();

        std::vector<CRect> heads, signs;
        CNotateDC& dc = music.dc;
        ForEachHead(music, [&](const CNoteHead& head) {
            heads.push_back(head.GetRect(dc, true));
            if (IsAccidentalCode(head.accidental))
                signs.push_back(
                    dc.GetAccidentalRect(head.accidental, false, head.step, head.accidentalOffset));
        });
        for (std::size_t i = 0; i < signs.size(); ++i) {
            for (const CRect& head : heads)
                EXPECT_FALSE(signs[i].Intersects(head)) << notes;
            for (std::size_t k = 0; k < i; ++k)
                EXPECT_FALSE(signs[i].Intersects(signs[k])) << notes;
        }
    }
}

TEST(Engraving, TiesStayWhenMeasuresComeAndGo)
{
    Music music("2r 1c 1d 1e 1f 1g 2r");
    music.Engrave();
    const std::string before = music.Text();
    music.song.BeginTransaction("Insert");
    music.song.GetConductor()->InsertMeasures(
        &music.undo, { .meter = CommonTime, .grouping = CommonTime, .index = 1, .count = 3 });
    music.song.CommitTransaction();
    music.Engrave();
    EXPECT_NE(music.Text(), before);
    music.undo.Undo();
    music.Engrave();
    EXPECT_EQ(music.Text(), before);
}

TEST(Engraving, MeasuresThatOnlyMoveKeepTheirNotation)
{
    Music music("4c d e f | 4g a b c' | 4c d e f | 2c 2d | 4c d e f | 2e 2f | 1g");
    music.Engrave();
    const CStaffRow& row = *music.score.FindRow(music.track);
    const CMeasure* const far = row.FindMeasure(5);
    const std::string text = music.Text(5);

    music.song.BeginTransaction("Delete");
    music.song.GetConductor()->DeleteMeasures(&music.undo, 1, 2);
    ASSERT_TRUE(music.song.CommitTransaction());
    music.Engrave();
    EXPECT_EQ(row.FindMeasure(3), far);
    EXPECT_EQ(far->GetNumber(), 3);
    EXPECT_EQ(music.Text(3), text);

    music.undo.Undo();
    music.Engrave();
    EXPECT_EQ(row.FindMeasure(5), far);
    EXPECT_EQ(music.Text(5), text);
}

TEST(Engraving, CollapsesMeasuresWithoutNotes)
{
    Music music("1c | 1r | 1r | 1r | 1r | 1c | 1r | 1c");
    const auto runs = [&] {
        music.Engrave();
        std::string text;
        for (int i = 0; i < 8; ++i)
            text += std::to_string(music.score.GetVerticalMeasure(i)->multiRest.count);
        return text;
    };
    music.track->MakeMark<CEngraveChordName>(nullptr, CLocation(4));
    const auto isChordNameHidden = [&] {
        return music.score.FindMeasure(music.track, 4)->GetCells(CCell::ChordNames)[0]->IsHidden();
    };
    EXPECT_EQ(runs(), "00000000");
    EXPECT_FALSE(isChordNameHidden());
    music.song.SetCollapseMultiMeasureRests(nullptr, true);
    EXPECT_EQ(runs(), "04444000");
    EXPECT_TRUE(isChordNameHidden());
    music.song.GetConductor()->SetRepeatStart(3, true);
    EXPECT_EQ(runs(), "02222000");
    EXPECT_EQ(music.score.GetVerticalMeasure(4)->multiRest.first, 3);
    CConductorMeasure& ending = *music.song.GetConductor()->GetConductorMeasure(1);
    ending.SetEndingPasses(nullptr, 2);
    ending.SetEndingMeasureCount(nullptr, 1);
    EXPECT_EQ(runs(), "00022000");
    // A measure whose notes have yet to be engraved is no rest.
    music.track->MarkMeasuresForEngraving(nullptr, 1, 5);
    music.Engrave({ .onDemand = true });
    EXPECT_EQ(music.score.FindColumn(4)->multiRest.first, 3);
    EXPECT_FALSE(music.score.FindColumn(5)->IsInMultiRest());
    music.song.SetCollapseMultiMeasureRests(nullptr, false);
    EXPECT_EQ(runs(), "00000000");
    EXPECT_FALSE(isChordNameHidden());
}

// A page farther on may be engraved before those in front of it.
TEST(Engraving, TiesALongNoteInWhateverOrderItsMeasuresAreLookedAt)
{
    std::string notes;
    for (int i = 0; i < 15; ++i)
        notes += "1c | ";
    Music music((notes + "1d~ | 1d~ | 1d").c_str(), CommonTime, 0, 18);
    music.Engrave({ .onDemand = true });
    for (const int measure : { 0, 17, 16 })
        music.score.EngraveIfDue(measure);
    EXPECT_EQ(music.Text(15) + " " + music.Text(16) + " " + music.Text(17), "1 D4~ 1 D4~ 1 D4");
}

// Undo brings back what was selected, and that asks for notation while the song is half what it was.
TEST(Engraving, WaitsUntilAnUndoIsThrough)
{
    struct CReader : CUndoObj
    {
        CReader(CUndoManager* undo, const CScore& score) : CUndoObj(undo), score(score) {}
        void OnUndoStateChange(UndoneTo) override { engraved = score.EngraveIfDue(1); }
        const CScore& score;
        bool engraved = true;
    };
    Music music("1c | 1d");
    music.song.SetUndoEnabled(true);
    CUndoManager& undo = *music.song.GetUndoManager();
    music.Engrave();
    undo.BeginTransaction("Edit");
    const auto* reader = new CReader(&undo, music.score);
    undo.EndTransaction();
    music.score.due.Set(1);
    EXPECT_TRUE(undo.Undo());
    EXPECT_FALSE(reader->engraved);
    EXPECT_TRUE(music.score.EngraveIfDue(1));
}

// Also when another staff becomes the first one.
TEST(Engraving, ChordNamesStandOverTheFirstStaff)
{
    Music music("1c 1d");
    music.song.GetConductor()->MakeMark<CEngraveChordName>(nullptr, CLocation(1));
    const auto names = [&](const CTrack* track) {
        return music.score.FindMeasure(track, 1)->GetCells(CCell::ChordNames).size();
    };
    music.Engrave();
    EXPECT_EQ(names(music.track), 1u);
    const CTrack* first = music.song.GetTracks().AddTrack(nullptr, false, music.track);
    music.song.SyncWithTracks(nullptr);
    music.Engrave();
    EXPECT_EQ(names(first), 1u);
    EXPECT_EQ(names(music.track), 0u);
}

// They are written as the staves are once all of these agree, and take the room that this needs.
TEST(Engraving, ChordNamesAreTransposedWithTheStaves)
{
    Music music("1c");
    CTrack* second = music.song.GetTracks().DuplicateTrack(nullptr, music.track);
    music.song.GetConductor()->MakeMark<CEngraveChordName>(nullptr, {})->SetText(nullptr, "C");
    music.song.GetCurrentStaffArrangement()->SetShowTransposedPitches(nullptr, true);
    const auto width = [&] {
        music.Engrave();
        CCell* name = music.score.FindMeasure(music.track, 0)->GetCells(CCell::ChordNames)[0];
        return name->GetRect(music.score.GetMeasuringDC()).Width();
    };
    music.track->SetTransposition(nullptr, -1);
    const int before = width();
    second->SetTransposition(nullptr, -1); // C sharp
    EXPECT_GT(width(), before);
}

// A player may want another key than the one that sounds, also on a staff that is not transposed.
TEST(Engraving, ReadsTheKeyOfThePitchesThatAreShown)
{
    Music music("1f");
    CStaffArrangement& part = *music.song.GetCurrentStaffArrangement();
    part.SetShowTransposedPitches(nullptr, true);
    music.track->SetKeySignatureForAllMeasures(nullptr, CKeyDef::FromFifths(1), false, true);
    music.Engrave();
    EXPECT_EQ(music.Text(0), "1 F4n");
    part.SetShowTransposedPitches(nullptr, false);
    music.Engrave();
    EXPECT_EQ(music.Text(0), "1 F4");
}

TEST(Engraving, ShowsNothingOfARangeWithoutMeasures)
{
    Music music("4c 4d 4e 4f");
    music.Engrave({ .firstMeasure = 9 });
    EXPECT_EQ(music.Text(), "");
}

// What the user joined or broke holds over what the meter asks for.
TEST(Engraving, FollowsTheUsersBeams)
{
    using Group = CEngraveBeamGroup;
    struct
    {
        const char* notes;
        int from, to;
        Group::Kind kind;
        const char* written;
    } cases[] = {
        { "8c 8d 8e 8f 2g", 240, 480, Group::Join, "8 C4 ^[, 8 D4 ^=, 8 E4 ^=, 8 F4 ^], 2 G4 ^" },
        { "8c 8d 8e 8f 2g", 0, 240, Group::Break, "8 C4 ^, 8 D4 ^, 8 E4 ^[, 8 F4 ^], 2 G4 ^" },
    };
    for (const auto& c : cases) {
        Music music(c.notes);
        auto* slice = music.track->GetSliceAtLocation(CLocation(0, c.from));
        auto* edit = slice->MakeVoice(nullptr, NE::SingleVoice)->MakeBeamGroup(nullptr);
        edit->SetChords(nullptr, { music.track, 0, CSlice(c.from), 0 },
                        { music.track, 0, CSlice(c.to), 0 });
        edit->SetKind(nullptr, c.kind);
        music.Engrave();
        EXPECT_EQ(music.Text(0), c.written);
    }

    Music four("16c 16d 16e 16f 2.g");
    auto* edit = four.track->GetSliceAtLocation(CLocation(0, 120))
                     ->MakeVoice(nullptr, NE::SingleVoice)
                     ->MakeBeamGroup(nullptr);
    edit->SetChords(nullptr, { four.track, 0, CSlice(120), 0 }, { four.track, 0, CSlice(240), 0 });
    for (int times = 0; times < 2; ++times) {
        edit->SetKind(nullptr, Group::TakeAway);
        four.Engrave();
        EXPECT_EQ(four.score.FindChord(four.track, 0, CSlice(120), 0)->GetBeamNode()->right, 1);
    }
}

// What is engraved after each edit is what a new view of the song shows.
TEST(Engraving, AnUpbeatShowsTheMeterOfTheNextMeasure)
{
    Music music("4c | 1d");
    music.song.GetConductor()->ChangeMeter(nullptr, 0, 0, { 2, 4 });
    const auto isShownAfterwards = [&](bool upbeat) {
        music.song.GetConductor()->SetUpbeatMeasure(nullptr, 1, upbeat);
        music.Engrave();
        return music.score.FindMeasure(music.track, 2)->FindMeterCell() != nullptr;
    };
    EXPECT_TRUE(isShownAfterwards(false));
    EXPECT_FALSE(isShownAfterwards(true));

    music.song.GetConductor()->ChangeMeter(nullptr, 3, 3, { 3, 4 });
    music.song.GetConductor()->DeleteMeasures(nullptr, 2, 1);
    music.Engrave();
    const CMeter* shown = music.score.FindMeasure(music.track, 1)->FindMeterCell();
    EXPECT_TRUE(shown && shown->meter == music.song.GetConductor()->GetMeter(2));
    EXPECT_TRUE(isShownAfterwards(false));
}

TEST(Engraving, TheRestOfAnUpbeatHasItsLength)
{
    Music music("1r | 1c");
    music.song.GetConductor()->ChangeMeter(nullptr, 0, 0, { 3, 8 });
    const auto value = [&](bool upbeat) {
        music.song.GetConductor()->SetUpbeatMeasure(nullptr, 0, upbeat);
        music.Engrave();
        const CChord* rest = music.score.FindChord(music.track, 0, SliceZero, 0);
        return DurationClassToUnits(rest->durationClass, rest->dots, 0);
    };
    EXPECT_EQ(value(true), 720);
    EXPECT_EQ(value(false), 1920) << "the sign for a whole measure";
}

TEST(Engraving, FollowsEdits)
{
    Music music("8c 8d 4e 2f#~ | 4f# 4g 3(8a 8b 8c') 4d' | 1e'~ | 2e' 4f+a 4r | 4c#' 4d 8eb 8e 4f");
    music.Engrave();
    std::mt19937 random(7);
    const auto pick = [&](int count) { return static_cast<int>(random() % count); };
    for (int edit = 0; edit < 300; ++edit) {
        const CLocation at(pick(7), 240 * pick(8));
        std::string what;
        if (CEngraveNote* note = music.track->FindNoteAt(at, 60 + pick(12), NE::AnyVoice)) {
            what = "delete at " + at.Format(true);
            note->GetFirstPieceOfEvent()->DeleteNote(nullptr);
        } else {
            const int length = 240 * (1 + pick(9)), pitch = 60 + pick(12), voice = pick(3);
            what = std::to_string(pitch) + " at " + at.Format(true) + " for " +
                   std::to_string(length) + " in " + std::to_string(voice);
            music.track->AddNote(
                nullptr, { .start = at, .duration = length, .pitch = pitch, .voice = voice });
        }
        music.Engrave();
        CScore other(music.song);
        EngraveSong(other, music.dc);
        ASSERT_EQ(music.Text(), ToText(other, music.track)) << what << ", edit " << edit;
    }
}
}
TEST(EngraveSong, SpansEndBeforeATupletThatTheyWouldReachInto)
{
    Music music("3(8c 8d 8e) 3(8f 8g 8a) 2c");
    music.Engrave();
    EXPECT_EQ(music.track->RoundToNotatableEnd(CLocation(0), CLocation(0, 640)), CLocation(0, 480));
    EXPECT_EQ(music.track->RoundToNotatableEnd(CLocation(0), CLocation(0, 320)), CLocation(0, 320));
}
}
