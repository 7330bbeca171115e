#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveTempo.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Clef.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NotationText.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"
#include "engine/notation/Tuplet.h"
#include "engine/notation/marks/DynamicMark.h"
#include "engine/notation/marks/MIText.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

#include <memory>

using namespace NE;

namespace {

// A score of the song's eight measures on one staff, with nothing engraved.
struct NotationTree : MusicText, testing::Test
{
    NotationTree()
    {
        track->SetName(nullptr, "Piano");
        song.GetStaffArrangements().SyncWithTracks(nullptr, song.GetTracks());
        score = std::make_unique<CScore>(song);
        score->SetMeasureRange(0, 7);
        score->SyncRows(*song.GetCurrentStaffArrangement());
        measure = Row().GetMeasure(0);
    }

    CStaffRow& Row() { return *score->FindRow(track); }
    CNoteHead* Head(CMeasure& where, int position, int voice, int step, int pitch,
                    int durationClass = 0)
    {
        CChord& chord = where.GetChord(CSlice(position), voice);
        chord.durationClass = static_cast<std::int8_t>(durationClass);
        chord.duration = DurationClassToUnits(durationClass, 0, 0);
        chord.stem = voice == UpperVoice ? CChord::Up : CChord::Down;
        return new CNoteHead(chord, step, pitch, nullptr);
    }

    std::unique_ptr<CScore> score;
    CMeasure* measure;
};

TEST_F(NotationTree, ReadsAsText)
{
    new CClef(*measure, ClefTreble);
    new CMeter(*measure, CommonTime);
    CBeam* beam = new CBeam(*measure);
    for (int i = 0; i < 2; i++) {
        CNoteHead* head = Head(*measure, 240 * i, 1, 1 - i, 76 + i, 1);
        beam->AddNode(head->GetChord(), 1, 1);
    }
    CNoteHead* tied = Head(*measure, 480, 1, 0, 78, -1);
    tied->accidental = AccidentalSharp;
    new CTie(*tied, *Head(*Row().GetMeasure(1), 0, 0, 0, 78, -2));
    Head(*measure, 0, 2, 10, 60, -1);
    Head(*measure, 0, 2, 8, 64, -1);
    measure->GetRest(CSlice(1440), 2).duration = 480;

    EXPECT_EQ(ToText(*score), "1 Piano: clef G, 4/4 | 8 E5 ^[, 8 F5 ^], 2 F5#~ ^ // 2 C4 E4 v, "
                              "@1440 4 r\n"
                              "2 Piano: 1 F5\n");
}

TEST_F(NotationTree, KeepsMeasuresWhileStavesComeAndGo)
{
    Head(*measure, 0, 0, 0, 77);
    EXPECT_EQ(Row().FindMeasure(1), nullptr); // blank measures cost nothing
    CTrack* second = song.GetTracks().AddTrack(nullptr);
    song.GetStaffArrangements().SyncWithTracks(nullptr, song.GetTracks());
    CStaffArrangement& part = *song.GetCurrentStaffArrangement();
    EXPECT_EQ(score->SyncRows(part), std::vector<CTrack*>{ second });
    EXPECT_EQ(Row().FindMeasure(0), measure);

    for (CStaffDescription* staff : part.GetStaves())
        staff->SetHidden(nullptr, staff->GetTrack() == track);
    score->SyncRows(part);
    EXPECT_EQ(score->FindRow(track), nullptr);
    EXPECT_NE(score->FindRow(second), nullptr);
    EXPECT_EQ(score->GetVerticalMeasure(0)->FindObject(SliceZero, CVerticalObject::Class), nullptr);

    EXPECT_FALSE(score->SetMeasureRange(0, 2));
    EXPECT_EQ(score->GetVerticalMeasure(3), nullptr);
    EXPECT_TRUE(score->SetMeasureRange(1, 2));
    EXPECT_EQ(score->GetVerticalMeasure(1)->GetNumber(), 1);
}

TEST_F(NotationTree, ShowsARestWhereNothingIsWrittenOnceSomebodyLooks)
{
    EXPECT_EQ(Row().FindMeasure(3), nullptr);
    CMeasure* seen = score->FindMeasure(track, 3);
    EXPECT_EQ(ToText(*seen), "4 Piano: R");
    auto* rest = FindFirstDescendent<CRest>(*seen, false);
    ASSERT_NE(rest, nullptr);
    EXPECT_TRUE(rest->wholeMeasure);
}

TEST_F(NotationTree, HandlesFindTheirObjectAgain)
{
    CNotationPtr clef(*new CClef(*measure, CSlice(480), ClefBass));
    CNotationPtr start = CNotationPtr(*score, CClef::MakeKey(track, 0, SliceClef));
    EXPECT_FALSE(clef == start);
    EXPECT_EQ(start.GetNotation(), nullptr);
    score->GetSelection().AddPtr(clef);
    EXPECT_TRUE(clef.GetNotation()->IsSelected());

    // Engraved anew, without and then with the clef.
    Row().ClearMeasure(0);
    EXPECT_EQ(clef.GetNotation(), nullptr);
    CClef* again = new CClef(*Row().GetMeasure(0), CSlice(480), ClefAlto);
    EXPECT_EQ(clef.Get<CClef>(), again);
    score->GetSelection().RefreshHighlights();
    EXPECT_TRUE(again->IsSelected());
    EXPECT_FALSE(score->GetSelection().AddNotation(*again)); // it is the same object
    EXPECT_TRUE(score->GetSelection().Remove(*again));
    EXPECT_FALSE(again->IsSelected());

    score.reset();
    EXPECT_EQ(clef.GetNotation(), nullptr);
    EXPECT_EQ(clef.GetScore(), nullptr);
}

TEST_F(NotationTree, EngravedObjectsAndTheirNotationLetGoOfEachOther)
{
    auto* mark = new CEngraveDynamicMark(nullptr, Measure().MakeSlice(nullptr, SliceZero));
    auto* older = new CDynamicMark(*measure, SliceZero, *mark);
    CScore secondView(song);
    secondView.SetMeasureRange(0, 7);
    secondView.SyncRows(*song.GetCurrentStaffArrangement());
    auto* newer = new CDynamicMark(*secondView.FindRow(track)->GetMeasure(0), SliceZero, *mark);

    EXPECT_EQ(mark->GetNotation(), newer);
    EXPECT_EQ(FindNotationOf(*mark, *score), older);
    secondView.FindRow(track)->ClearMeasure(0);
    EXPECT_EQ(mark->GetNotation(), older);
    mark->Delete(nullptr);
    EXPECT_EQ(older->GetEngrave(), nullptr);
}

TEST_F(NotationTree, PositionsLieBetweenTheSlicesAroundThem)
{
    CVerticalMeasure& column = measure->GetVerticalMeasure();
    column.left = 1000;
    column.right = 1900;
    new CClef(*measure, ClefTreble);
    Head(*measure, 960, 0, 0, 77);
    Head(*measure, 0, 0, 0, 77);
    std::vector<int> order;
    for (CVerticalSlice* slice : column.GetSlices()) {
        slice->x = 100 + 400 * static_cast<int>(order.size());
        order.push_back(slice->GetPosition().numerator);
    }
    EXPECT_EQ(order, (std::vector<int>{ 30001, 0, 960 }));
    column.GetSlices()[0]->extents = { 0, 60 };

    struct
    {
        int position, x;
    } cases[] = {
        { 0, 1500 },
        { 240, 1600 },
        { 960, 1900 - 0 },
        { -5, 1500 },
    };
    for (auto& c : cases)
        EXPECT_EQ(column.PositionToX(CSlice(c.position)), c.x) << c.position;
    column.right = 2300;
    EXPECT_EQ(column.PositionToX(CSlice(1440)), 2100);
    EXPECT_EQ(measure->XToTick(600), 240);
    EXPECT_EQ(measure->XToTick(5000), 1920);
}

TEST_F(NotationTree, StaffPositionsHavePitches)
{
    const CKeyDef none, sharp(1, AccidentalSharp), flats(2, AccidentalFlat);
    struct
    {
        ClefCode clef;
        CKeyDef key;
        int step, pitch, accidental;
    } cases[] = {
        { ClefTreble, none, 0, 77, 16 },      { ClefTreble, none, 10, 60, 16 },
        { ClefTreble, none, -4, 84, 16 },     { ClefTreble, sharp, 0, 78, 1 },
        { ClefTreble, flats, 4, 70, 4 },      { ClefBass, none, 0, 57, 16 },
        { ClefBass, none, 10, 40, 16 },       { ClefBass, none, 90, 0, 16 },
        { ClefAlto, none, 4, 60, 16 },        { ClefTreble8Down, none, 0, 65, 16 },
        { ClefPercussion, sharp, 3, 60, 16 },
    };
    for (auto& c : cases) {
        const CStaffPitch found = StaffPositionToPitch(c.clef, c.key, c.step);
        EXPECT_EQ(found.pitch, c.pitch) << c.clef << " step " << c.step;
        EXPECT_EQ(found.accidental, c.accidental) << c.clef << " step " << c.step;
    }
    // An accidental holds on in its octave; in others only when asked for.
    CNoteHead* head = Head(*measure, 0, 0, 1, 75); // E flat
    head->accidental = AccidentalFlat;
    EXPECT_EQ(measure->GetPitchAtStaffPosition(CSlice(480), 1, false), 75);
    EXPECT_EQ(measure->GetPitchAtStaffPosition(SliceZero, 1, false), 76);
    EXPECT_EQ(measure->GetPitchAtStaffPosition(CSlice(480), 8, false), 64);
    EXPECT_EQ(measure->GetPitchAtStaffPosition(CSlice(480), 8, true), 63);
}

TEST_F(NotationTree, TextsStandCentredAndHyphensHangOn)
{
    CNotateDC dc(CDC::Measuring(96, { 800, 600 }), 90, 64);
    auto rectOf = [&](int position, const char* text) {
        auto* slice = Measure().MakeSlice(nullptr, CSlice(position));
        CEngraveLyric* lyric = slice->MakeMark<CEngraveLyric>(nullptr);
        lyric->SetText(nullptr, text);
        lyric->CreateNotation(nullptr, score.get());
        lyric->CreateNotation(nullptr, score.get()); // makes no second one
        EXPECT_EQ(measure->GetCells(CCell::Lyrics).size(), static_cast<std::size_t>(position + 1));
        return FindNotationOf(*lyric, *score)->GetRect(dc);
    };
    const CRect plain = rectOf(0, "Glo");
    EXPECT_EQ(rectOf(1, "/Glo"), plain); // a karaoke file's line break
    const CRect hyphens = rectOf(2, "Glo---");
    EXPECT_EQ(hyphens.left, plain.left);
    EXPECT_EQ(hyphens.right, plain.right + 3 * CNotateDC::HyphenWidth);
    const CRect verses = rectOf(3, "Glo\r\nEt");
    EXPECT_EQ(verses, (CRect{ plain.left, 0, plain.right, 2 * plain.bottom }));
    EXPECT_GT(rectOf(4, "Glo-").Width(), plain.Width());
}

TEST_F(NotationTree, MarksOfTheConductorStandInTheFirstStaff)
{
    CTrackMeasure& conductor = *song.GetConductor()->GetTrackMeasure(0);
    auto* slice = conductor.MakeSlice(nullptr, SliceZero, SoundingNotes::LeaveAlone);
    auto* tempo = new CEngraveTempo(nullptr, slice);
    tempo->SetText(nullptr, "Allegro");
    tempo->CreateNotation(nullptr, score.get());
    const CNotation* shown = FindNotationOf(*tempo, *score);
    ASSERT_NE(shown, nullptr);
    EXPECT_EQ(shown->GetMeasure(), measure);
    EXPECT_EQ(CMIText(*shown).GetText(), "Allegro");
}
}
