#include "engine/engrave/marks/EngraveAdjustmentBarline.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveFingering.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/engrave/marks/EngraveSpelling.h"
#include "engine/engrave/marks/EngraveTempo.h"
#include "engine/layout/Page.h"
#include "engine/model/EditSong.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/marks/AdjustmentBarline.h"
#include "engine/notation/marks/Ending.h"
#include "engine/notation/marks/TextCell.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

#include <functional>

using namespace NE;

namespace {

void LayOut(Music& music)
{
    music.Engrave();
    music.score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
}

CNotation* FindShown(Music& music, const std::string& type)
{
    struct Walk : CListDescendentInfo
    {
        const std::string& type;
        CNotation* found = nullptr;
        static bool Visit(CNotation& object, CListDescendentInfo& info)
        {
            auto& walk = static_cast<Walk&>(info);
            if (object.GetTypeName() != walk.type)
                return object.ForEachChild(Visit, info);
            walk.found = &object;
            return false;
        }
    } walk{ {}, type };
    music.score.ForEachChild(Walk::Visit, walk);
    return walk.found;
}

template <class T>
void MakeText(Music& music, bool conductor, const char* text)
{
    CTrack* track = conductor ? music.song.GetConductor() : music.track;
    track->MakeMark<T>(nullptr, CLocation(1, CSlice()))->SetText(nullptr, text);
}

TEST(TextMarks, ADynamicMarkWithAnUnknownPlaceStandsAboveTheStaff)
{
    const auto getRect = [](int placement) {
        Music music("1c | 4c 4d 2e");
        auto* mark = music.track->MakeMark<CEngraveDynamicMark>(nullptr, CLocation(1));
        mark->SetPlacement(nullptr, placement);
        LayOut(music);
        return FindShown(music, "Dynamic Mark")->GetAbsoluteRect(music.dc, true);
    };
    constexpr int AboveStaff = 3, BelowStaff = 4;
    EXPECT_EQ(getRect(6).top, getRect(AboveStaff).top);
    EXPECT_EQ(getRect(65535).top, getRect(AboveStaff).top);
    EXPECT_LT(getRect(6).top, getRect(BelowStaff).top);
}

TEST(TextMarks, AreClickedDeletedUndoneAndRedone)
{
    struct
    {
        const char* type;
        std::function<void(Music&)> make;
    } cases[] = {
        { "Lyric", [](Music& m) { MakeText<CEngraveLyric>(m, false, "la\nli"); } },
        { "Chord Name", [](Music& m) { MakeText<CEngraveChordName>(m, true, "F#m7"); } },
        { "Text", [](Music& m) { MakeText<CEngraveTempo>(m, true, "Allegro"); } },
        { "Rehearsal Mark", [](Music& m) { MakeText<CEngraveRehearsalMark>(m, true, "A"); } },
        { "Dynamic Mark",
          [](Music& m) { m.track->MakeMark<CEngraveDynamicMark>(nullptr, CLocation(1)); } },
        { "Fingering",
          [](Music& m) {
              m.track->FindNoteAt(CLocation(1), 60, 0)->SetFingerPosition(nullptr, { 3, 0 });
              m.track->MakeMark<CEngraveFingering>(nullptr, CLocation(1));
          } },
        { "Free Text",
          [](Music& m) {
              auto* text = new CEngraveFreeText(nullptr, m.track->GetTrackMeasure(1), CSlice(480));
              text->SetText(nullptr, "dolce");
              text->SetOffsets(nullptr, 0, -300);
          } },
        { "Symbol",
          [](Music& m) {
              auto* text = new CEngraveFreeText(nullptr, m.track->GetTrackMeasure(1), CSlice(480));
              text->SetSymbol(nullptr, 76);
              text->SetOffsets(nullptr, 0, -300);
          } },
        { "Page Text",
          [](Music& m) { (new CEngravePageText(nullptr, &m.song))->SetText(nullptr, "Title"); } },
        { "Ending",
          [](Music& m) {
              m.song.GetConductor()->SetRepeatEnd(1, true);
              m.song.GetConductor()->SetEnding(1, 1, 1, 0);
          } },
        { "Bracket",
          [](Music& m) {
              m.song.GetConductor()->AddEngraveBracket(nullptr, m.track, m.track,
                                                       CEngraveBracket::Square);
          } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        Music music("1c | 4c 4d 2e");
        c.make(music);
        music.song.SetUndoEnabled(true);
        LayOut(music);
        CNotation* mark = FindShown(music, c.type);
        EXPECT_TRUE(mark);
        if (!mark)
            continue;

        CNotateDC& dc = music.dc;
        const CRect rect = mark->GetAbsoluteRect(dc, true);
        const CPoint middle{ (rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2 };
        EXPECT_FALSE(rect.IsEmpty());
        EXPECT_EQ(FindNotationAtAbsPoint(music.score, dc, middle, {}, &mark->GetRuntimeClass()),
                  mark);

        const CRect room = GetSubtreeBounds(*mark, dc, false);
        CSelectedNotationList& selection = music.score.GetSelection();
        EXPECT_TRUE(selection.AddNotation(*mark));
        EXPECT_TRUE(mark->IsSelected());
        EXPECT_EQ(GetSubtreeBounds(*mark, dc, false), room) << "the page moves with the selection";
        LayOut(music);
        mark = selection.GetFirstSelected(); // it outlives engraving
        EXPECT_TRUE(mark);
        if (!mark)
            continue;
        const auto refusal = EditSong(music.song, "Delete", [&](CUndoManager*) {
            mark->DeleteModelObject();
            LayOut(music);
        });
        EXPECT_EQ(refusal.value_or(""), "");
        EXPECT_FALSE(FindShown(music, c.type));
        EXPECT_TRUE(selection.IsEmpty());
        music.undo.Undo();
        LayOut(music);
        mark = FindShown(music, c.type);
        EXPECT_TRUE(mark && mark->GetAbsoluteRect(dc, true) == rect);
        music.undo.Redo();
        LayOut(music);
        EXPECT_FALSE(FindShown(music, c.type));
    }
}

}

TEST(TextMarks, MoveToTheNextFreePosition)
{
    Music music("1c | 2f# 2d", CommonTime, 0, 2);
    music.song.SetUndoEnabled(true);
    using Change = CEngraveInstrumentSoundChange;
    auto* change = music.track->MakeMark<Change>(nullptr, CLocation(0));
    change->SetBankAndProgram(nullptr, 0, 45);
    change->SetText(nullptr, "pizz.");
    music.track->MakeMark<Change>(nullptr, CLocation(1, CSlice(960)));
    const auto move = [&](bool forward) {
        LayOut(music);
        auto* shown = static_cast<CTextCell*>(FindShown(music, "Instrument Sound Change"));
        bool moved = false;
        EXPECT_FALSE(EditSong(music.song, "Move", [&](CUndoManager* undo) {
            moved = shown->MoveToNextSlice(undo, forward);
        }));
        return moved;
    };
    EXPECT_FALSE(move(false));
    EXPECT_TRUE(move(true));
    EXPECT_FALSE(move(true)); // the other one stands there
    EXPECT_FALSE(music.track->FindMark<Change>(CLocation(0)));
    const Change* moved = music.track->FindMark<Change>(CLocation(1));
    ASSERT_TRUE(moved);
    EXPECT_EQ(moved->GetText(), "pizz.");
    EXPECT_EQ(moved->GetBankAndProgram().program, 45);
    EXPECT_EQ(moved->GetEvent()->GetTick(), 1920);
}

TEST(TextMarks, ASpellingTakesTheNameOfItsNote)
{
    Music music("1c | 2f# 2d");
    auto* spelling = music.track->MakeMark<CEngraveSpelling>(nullptr, CLocation(1));
    LayOut(music);
    CSpelling shown(*music.score.FindMeasure(music.track, 1), CSlice(), *spelling);
    shown.SetFromNote(nullptr,
                      *music.score.FindChord(music.track, 1, CSlice(), 0)->GetFirstNoteHead());
    EXPECT_EQ(spelling->GetText(), "F#");
}

TEST(AdjustmentBarlines, MoveIntoAnotherMeasure)
{
    Music music("1c | 1d | 1e");
    CConductor& conductor = *music.song.GetConductor();
    auto* barline =
        new CEngraveAdjustmentBarline(nullptr, conductor.GetConductorMeasure(0), CSlice(960));
    music.song.SetUndoEnabled(true);
    LayOut(music);
    CAdjustmentBarline shown(*music.score.GetVerticalMeasure(0), *barline, 1);
    ASSERT_FALSE(EditSong(music.song, "Move", [&](CUndoManager* undo) {
        shown.MoveToLocation(undo, CLocation(2, CSlice(480)));
    }));
    EXPECT_FALSE(conductor.GetConductorMeasure(0)->GetFirstAdjustmentBarline());
    EXPECT_EQ(conductor.GetConductorMeasure(2)->GetFirstAdjustmentBarline(), barline);
    EXPECT_EQ(barline->GetPosition(), CSlice(480));
}
