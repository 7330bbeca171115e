// What users do with notation on the page: select, delete and drag it.
#include "FullSong.h"
#include "Music.h"
#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/model/EditSong.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NotationDrag.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Tie.h"
#include "engine/notation/marks/Ornament.h"
#include "engine/notation/marks/PageText.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

class Paper : public Music
{
public:
    explicit Paper(const char* notes) : Music(notes)
    {
        song.SetUndoEnabled(true);
        LayOut();
    }
    void LayOut()
    {
        Engrave();
        score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
    }
    // Shown before it is committed, as views do it.
    std::optional<std::string> Edit(const std::function<void(CUndoManager*)>& work)
    {
        return EditSong(song, "Edit", [&](CUndoManager* undo) {
            work(undo);
            LayOut();
        });
    }
    CChord* ChordAt(int measure, int tick) const
    {
        return score.FindChord(track, measure, CSlice(tick), 0);
    }
    std::string TextOfBoth() const { return Text(0) + " | " + Text(1); }
};
}

TEST(Selection, WhatUsersDeleteGoesAsAWhole)
{
    const auto head = [](const Paper& paper, int measure, int tick) {
        return paper.ChordAt(measure, tick)->GetFirstNoteHead();
    };
    struct
    {
        const char* notes;
        std::function<CNotation*(const Paper&)> object;
        const char* left;
    } cases[] = {
        // The second half of a tied note stands for all of it.
        { "2c 2d~ 2d 2e", [&](auto& paper) { return head(paper, 1, 0); },
          "2 C4 ^, 2 r | 2 r, 2 E4 ^" },
        { "2c 4d 4r 1e", [&](auto& paper) { return paper.ChordAt(0, 1440); },
          "2 C4 ^, 2 D4 ^ | 1 E4" },
        { "2c 2d~ 2d 2e", [&](auto& paper) { return head(paper, 1, 0)->GetIncomingTie(); },
          "2 C4 ^, 2 D4 ^ | 2 D4 ^, 2 E4 ^" },
        { "2c+e 2d 1e", [&](auto& paper) { return paper.ChordAt(0, 0); }, "2 r, 2 D4 ^ | 1 E4" },
    };
    for (const auto& c : cases) {
        Paper paper(c.notes);
        const std::string before = paper.TextOfBoth();
        CNotationPtr object(*c.object(paper));
        paper.score.GetSelection().AddPtr(object);
        const auto refusal =
            paper.Edit([&](CUndoManager*) { object.GetNotation()->DeleteModelObject(); });
        EXPECT_EQ(refusal.value_or(""), "");
        EXPECT_EQ(paper.TextOfBoth(), c.left) << before;
        EXPECT_TRUE(paper.score.GetSelection().IsEmpty()) << before;
        paper.undo.Undo();
        paper.LayOut();
        EXPECT_EQ(paper.TextOfBoth(), before);
    }
}

TEST(Selection, FollowsNotesThatChange)
{
    Paper paper("4c 4d 2e");
    CSelectedNotationList& selection = paper.score.GetSelection();
    selection.AddNotation(*paper.ChordAt(0, 480)->GetFirstNoteHead());
    const auto selected = [&] {
        const auto heads = selection.Collect<CNoteHead>();
        return heads.size() == 1 && heads[0]->IsSelected() ? heads[0] : nullptr;
    };
    const auto note = [&] { return selected()->GetEngraveNote(); };

    EXPECT_FALSE(paper.Edit([&](CUndoManager* undo) { note()->SetPitch(undo, 70); }));
    ASSERT_TRUE(selected());
    EXPECT_EQ(selected()->GetPitch(), 70);
    paper.undo.Undo();
    paper.LayOut();
    ASSERT_TRUE(selected());
    EXPECT_EQ(selected()->GetPitch(), 62);

    EXPECT_FALSE(paper.Edit([&](CUndoManager* undo) {
        note()->ReplaceAtNewStart(undo, CLocation(0, CSlice(720)), {});
    }));
    ASSERT_TRUE(selected());
    EXPECT_TRUE(selected()->GetLocation() == CLocation(0, CSlice(720)));
}

TEST(Selection, ATieOverABarlineHasOneColour)
{
    Paper paper("2c 2d~ 2d 2e");
    const auto tie = [&] { return paper.ChordAt(0, 960)->GetFirstNoteHead()->GetOutgoingTie(); };
    paper.score.GetSelection().AddNotation(*tie());
    for (bool selected : { true, false }) {
        paper.Edit([&](CUndoManager* undo) {
            paper.song.GetConductor()->GetConductorMeasure(0)->MarkForEngravingInAllTracks(undo);
        });
        EXPECT_EQ(tie()->IsSelected(), selected);
        EXPECT_EQ(tie()->GetContinuation()->IsSelected(), selected);
        paper.score.GetSelection().RemoveAll();
    }
}

TEST(Selection, SignsOfOrnamentsAreFoundAndDeletedAtTheirMiddle)
{
    using O = CEngraveOrnament;
    for (const int type : { O::Trill, O::TrillWithWavyLine, O::TurnAtNote, O::TurnAfterNote,
                            O::MordentUp, O::MordentDown, O::ArpeggioUp, O::ArpeggioDown }) {
        Paper paper("2c+e+g 2d");
        const std::string plain = paper.Text(0);
        ASSERT_FALSE(paper.Edit([&](CUndoManager* undo) {
            MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, *paper.track, CLocation(),
                                                                   { .type = type });
        }));
        const std::string ornamented = paper.Text(0);
        EXPECT_NE(ornamented, plain);
        CNotation* sign = paper.ChordAt(0, 0)->GetOrnament();
        ASSERT_TRUE(sign) << type;
        CNotateDC& dc = paper.score.GetMeasuringDC();
        EXPECT_EQ(FindNotationAtAbsPoint(*paper.score.GetPage(0), dc,
                                         sign->GetAbsoluteRect(dc).Center(), {}, &COrnament::Class),
                  sign)
            << type;
        const CNotationPtr handle(*sign);
        EXPECT_FALSE(paper.Edit([&](CUndoManager*) { handle.GetNotation()->DeleteModelObject(); }));
        EXPECT_EQ(paper.Text(0), plain);
        EXPECT_FALSE(handle.GetNotation());
        paper.undo.Undo();
        paper.LayOut();
        EXPECT_EQ(paper.Text(0), ornamented);
        EXPECT_TRUE(handle.GetNotation());
        paper.undo.Redo();
        paper.LayOut();
        EXPECT_EQ(paper.Text(0), plain);
    }
}

// Every kind of object that a song can hold: its handle answers whatever became of the page, and what
// is deleted can be painted at once.
TEST(Selection, HandlesAndDeletedObjectsDoNoHarm)
{
    CUndoManager undo;
    const auto song = MakeFullSong(&undo);
    song->SetUndoEnabled(true);
    CScore score(*song);
    const auto layOut = [&] {
        EngraveSong(score, score.GetMeasuringDC());
        score.StartLayout({ .pageView = true, .neededMeasure = 100000 });
        song->ClearEngravingMarks();
    };
    const auto paint = [&] {
        CPicture picture(200, 200);
        CNotateDC dc(picture.DC(), 90, 64);
        for (auto& page : score.GetPages())
            DrawObjectAndDescendents(*page, dc);
    };
    layOut();
    paint();
    std::vector<CNotationPtr> all;
    const std::function<void(CNotation&)> collect = [&](CNotation& object) {
        if (CNotationPtr handle(object); !handle.IsEmpty())
            all.push_back(handle);
        for (bool throughSlices : { true, false })
            ForEachDescendent<CNotation>(object, collect, throughSlices);
    };
    for (auto& page : score.GetPages())
        collect(*page);
    ASSERT_GT(all.size(), 50u);

    std::set<const CRuntimeClass*> tried;
    for (const CNotationPtr& handle : all) {
        if (!tried.insert(handle.GetNotationClass()).second || !handle.GetNotation())
            continue;
        SCOPED_TRACE(handle.GetNotation()->GetTypeName());
        // Either it goes or it says why not.
        const auto refusal = EditSong(*song, "Delete", [&](CUndoManager*) {
            handle.GetNotation()->DeleteModelObject();
            paint();
            layOut();
            paint();
        });
        EXPECT_NE(refusal.value_or("why"), "");
        if (!refusal)
            undo.Undo();
        layOut();
    }
    CScore elsewhere(*song); // nothing is laid out there, and nothing engraved
    for (const CNotationPtr& handle : all)
        CNotationPtr(elsewhere, handle.GetKey()).GetNotation();
}

TEST(Selection, GoesWithItsMusicWhenMeasuresComeAndGo)
{
    Paper paper("1c | 1c | 1c | 1c | 1c | 1c | 1c | 1c");
    CConductor& conductor = *paper.song.GetConductor();
    CSelectedNotationList& selection = paper.score.GetSelection();
    const auto head = [&](int measure) { return paper.ChordAt(measure, 0)->GetFirstNoteHead(); };
    const auto selected = [&] { // which is also what is drawn so
        std::string measures;
        for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
            EXPECT_EQ(head(i) && head(i)->IsSelected(), head(i) && selection.IsSelected(*head(i)));
            measures += head(i) && head(i)->IsSelected() ? std::to_string(i) : "";
        }
        return measures;
    };
    for (int measure : { 0, 2, 5 })
        selection.AddNotation(*head(measure));
    const std::vector<CNotationPtr> before = selection.GetPtrs();
    EXPECT_FALSE(paper.Edit([&](CUndoManager* undo) { conductor.DeleteMeasures(undo, 1, 3); }));
    EXPECT_EQ(selected(), "02");
    paper.undo.Undo();
    selection.RemoveAll(); // as views bring it back, before the score hears of the measures
    for (const CNotationPtr& handle : before)
        selection.AddPtr(handle);
    paper.LayOut();
    EXPECT_EQ(selected(), "025");
    EXPECT_FALSE(paper.Edit([&](CUndoManager* undo) {
        conductor.InsertMeasures(
            undo, { .meter = CommonTime, .grouping = CommonTime, .index = 2, .count = 2 });
    }));
    EXPECT_EQ(selected(), "047");
    paper.undo.Undo();
    paper.LayOut();
    EXPECT_EQ(selected(), "025");
}

TEST(Selection, ADragIsOneStepOfUndo)
{
    Paper paper("1c");
    auto* engrave = new CEngravePageText(nullptr, &paper.song);
    engrave->SetText(nullptr, "Etude");
    paper.LayOut();
    const CPage& page = *paper.score.GetPage(0);
    const auto text = [&] { return page.FindPageText(engrave); };
    CNotateDC& dc = paper.score.GetMeasuringDC();
    const CPoint start = text()->GetRect(dc).TopLeft();
    const CPoint handle = GetHandleRect(*text(), dc, 0).Center();

    CNotationDrag drag;
    EXPECT_FALSE(drag.BeginMoveAtPoint(*text(), dc, handle + CPoint{ 500, 0 }, page));
    for (bool cancelled : { true, false }) {
        ASSERT_TRUE(drag.BeginMoveAtPoint(*text(), dc, handle, page));
        drag.MoveTo(dc, handle + CPoint{ 30, 10 });
        drag.MoveTo(dc, handle + CPoint{ 100, 40 });
        const CPoint moved = start + CPoint{ 100, 40 };
        EXPECT_EQ(text()->GetRect(dc).TopLeft(), moved);
        if (cancelled)
            drag.Cancel();
        else
            EXPECT_EQ(drag.EndMove(dc, handle + CPoint{ 100, 40 }).value_or(""), "");
        EXPECT_EQ(text()->GetRect(dc).TopLeft(), cancelled ? start : moved);
    }
    EXPECT_EQ(paper.undo.GetUndoCandidate()->GetDescription(), "Move Page Text");
    paper.undo.Undo();
    EXPECT_EQ(text()->GetRect(dc).TopLeft(), start);
}

TEST(Selection, ATextThatIsDraggedGoesWithTheMusicBesideIt)
{
    Paper paper("4c 4d 4e 4f | 4c 4d 4e 4f");
    auto* engrave = new CEngraveFreeText(nullptr, paper.track->GetTrackMeasure(0), CSlice());
    engrave->SetText(nullptr, "dolce");
    engrave->SetOffsets(nullptr, 0, -100);
    paper.LayOut();
    CNotateDC& dc = paper.score.GetMeasuringDC();
    const auto text = [&] { return FindNotationOf(*engrave, paper.score); };
    const CPoint start = text()->GetAbsoluteRect(dc).TopLeft();
    const CNotation& third = *paper.score.FindChord(paper.track, 1, CSlice(960), 0);
    const CPoint distance{ third.GetAbsolutePosition().x - start.x + 20, -30 };

    const CPoint handle = GetHandleRect(*text(), dc, 0).Center();
    CNotationDrag drag;
    ASSERT_TRUE(drag.BeginMoveAtPoint(*text(), dc, handle, *text()->GetPage()));
    EXPECT_EQ(drag.EndMove(dc, handle + distance).value_or(""), "");
    paper.LayOut();
    EXPECT_EQ(engrave->GetTrackMeasure()->GetMeasureIndex(), 1);
    EXPECT_EQ(engrave->GetPosition(), CSlice(960));
    EXPECT_EQ(engrave->GetYOffset(), -130);
    EXPECT_EQ(text()->GetAbsoluteRect(dc).left, start.x + distance.x);
    paper.undo.Undo();
    paper.LayOut();
    EXPECT_EQ(engrave->GetTrackMeasure()->GetMeasureIndex(), 0);
    EXPECT_EQ(text()->GetAbsoluteRect(dc).TopLeft(), start);
}
