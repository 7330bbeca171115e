#include "Music.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/layout/Announcement.h"
#include "engine/layout/HorizontalSpacing.h"
#include "engine/layout/NewSongPages.h"
#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/KeySig.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/marks/PageText.h"
#include "engine/notation/marks/Slur.h"

#include <gtest/gtest.h>

#include <memory>
#include <sstream>

using namespace NE;

namespace {

// Scales, as many measures as asked for, on one or more staves.
class Pages : public Music
{
public:
    explicit Pages(int measures, int staves = 1)
        : Music(Scales(measures).c_str(), CommonTime, 0, measures)
    {
        for (int i = 1; i < staves; ++i)
            song.GetTracks().AddTrack(nullptr);
        song.SyncWithTracks(nullptr);
        song.SetUndoEnabled(true);
    }

    void LayOut(const CLayoutRequest& request = { .pageView = true, .neededMeasure = 1000 })
    {
        Engrave();
        score.StartLayout(request);
        if (!score.IsLayoutRunning())
            song.GetConductor()->ClearLayoutDirtyFlags();
    }

    // "1-4 5-9 | 10-12": the measures of systems and pages.
    std::string Breaks() const
    {
        std::ostringstream text;
        for (auto& page : score.GetPages()) {
            text << (page->GetIndex() ? " |" : "");
            for (auto& system : page->GetSystems())
                text << (text.tellp() ? " " : "") << system->GetFirstMeasureNumber() + 1 << '-'
                     << system->GetLastMeasureNumber() + 1;
        }
        return text.str();
    }

    void Change(int measure, const std::function<void(CUndoManager*, CConductorMeasure&)>& edit)
    {
        score.BeginTransaction("Test");
        edit(song.GetUndoManager(), *song.GetConductor()->GetConductorMeasure(measure));
        score.CommitTransaction();
    }

private:
    static std::string Scales(int measures)
    {
        std::string text;
        for (int i = 0; i < measures; ++i)
            text += "8c 8d 8e 8f 8g 8f 8e 8d ";
        return text;
    }
};
}

TEST(PageLayout, SharesTheTimeByATableOfRoom)
{
    struct
    {
        int ticks, percent, ruler, space;
    } cases[] = {
        { 480, 100, 0, 201 }, { 480, 150, 0, 301 },  { 60, 100, 0, 86 },
        { 61, 100, 0, 100 },  { 9999, 100, 0, 417 }, { 480, 100, 1920, 480 },
    };
    for (auto& c : cases)
        EXPECT_EQ(GetSpaceForDuration(c.ticks, { c.percent, c.ruler }), c.space) << c.ticks;
}

// Also if only a staff changes it that has nothing else there.
TEST(PageLayout, ACollapsedRestEndsWhereTheKeyChanges)
{
    Music music("1c | 1r | 1r | 1r | 1r | 1r | 1r | 1c");
    CTrack* lower = music.song.GetTracks().AddTrack(nullptr);
    lower->EnsureMeasureCount(nullptr, 8);
    CNoteWriter(*lower).Write("1c");
    music.song.SyncWithTracks(nullptr);
    music.song.SetCollapseMultiMeasureRests(nullptr, true);
    // How long the rests are, # where the lower staff shows a key, and = for each natural.
    const auto rests = [&] {
        music.Engrave();
        music.score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
        music.song.GetConductor()->ClearLayoutDirtyFlags();
        std::string text;
        for (int n = 1; n < 7; ++n) {
            const CVerticalMeasure& column = *music.score.GetVerticalMeasure(n);
            const CMeasure* measure = music.score.FindMeasure(lower, n);
            if (const CKeySig* key = measure ? measure->FindKeySigCell() : nullptr)
                text += "#" + std::string(key->cancelledKey.accidentalCount, '=');
            text += column.IsDrawn() ? std::to_string(column.multiRest.count) : "";
        }
        return text;
    };
    const auto setKey = [&](int first, int fifths, bool naturals) {
        lower->SetKeySignatureForMeasures(nullptr, first, 7, CKeyDef::FromFifths(fifths), true,
                                          naturals);
    };
    EXPECT_EQ(rests(), "6");
    setKey(2, 2, true);
    EXPECT_EQ(rests(), "0#5");
    setKey(4, 0, true);
    EXPECT_EQ(rests(), "0#2#==3");
    setKey(4, 0, false); // nothing is to be seen of it
    EXPECT_EQ(rests(), "0#5");
    setKey(4, -1, true);
    EXPECT_EQ(rests(), "0#2#==3");
    music.score.FindMeasure(lower, 3)->FindKeySigCell()->DeleteModelObject();
    EXPECT_EQ(rests(), "3#3");
}

TEST(PageLayout, AMeterIsTakenAwayFromTheStartOfItsCollapsedRest)
{
    Music music("1c | 1r | 1r | 1r | 1r | 1r | 1r | 1r");
    CConductor& conductor = *music.song.GetConductor();
    music.song.SetCollapseMultiMeasureRests(nullptr, true);
    conductor.ChangeMeter(nullptr, 2, 7, CMeterDef(2, 4));
    music.Engrave();
    music.score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
    const int last = music.score.GetVerticalMeasure(2)->multiRest.Last();
    ASSERT_GT(last, 2);
    music.score.FindMeasure(music.track, last)->FindMeterCell()->DeleteModelObject();
    EXPECT_EQ(conductor.GetMeterRunEnd(0), conductor.GetMeasureCount());
}

TEST(PageLayout, FillsSystemsAndPages)
{
    Pages pages(150, 2);
    pages.LayOut();
    ASSERT_GT(pages.score.GetPageCount(), 1);

    CNotateDC& dc = pages.score.GetMeasuringDC();
    int next = 0;
    const CSystem* previous = nullptr;
    for (auto& page : pages.score.GetPages())
        for (auto& system : page->GetSystems()) {
            EXPECT_EQ(system->GetFirstMeasureNumber(), next);
            next = system->GetLastMeasureNumber() + 1;
            const bool last = next == 150;
            if (!last) {
                EXPECT_NEAR(system->rect.left + system->measuresWidth, page->frame.Width(), 1);
            }
            // Nothing runs into the system above, or off the page.
            EXPECT_GE(system->rect.top,
                      previous && previous->GetPage() == page.get() ? previous->rect.bottom : 0);
            EXPECT_LE(system->rect.bottom, page->frame.Height());
            previous = system.get();

            // Notes stand apart, in their order.
            int right = -1000;
            for (int n = system->GetFirstMeasureNumber(); n < next; ++n)
                for (CCell* cell :
                     system->FindStaffMeasure(pages.track, n)->GetCells(CCell::StaffBody)) {
                    const int x = cell->GetXInSystem();
                    EXPECT_GE(x - GetLeftExtent(*cell, dc), right) << "measure " << n + 1;
                    right = x + GetRightExtent(*cell, dc);
                }
        }
    EXPECT_EQ(next, 150);
}

TEST(PageLayout, KeepsToTheUsersBreaks)
{
    using Mark = CConductorMeasureLayoutItem;
    Pages pages(20);
    pages.LayOut();
    const int secondSystem = pages.score.GetPage(0)->GetSystems()[1]->GetFirstMeasureNumber();
    struct
    {
        Mark::Mark mark;
        int measure;
        const char* breaks;
    } cases[] = {
        { Mark::SystemBreak, 2, "1-2 3-" },
        { Mark::PageBreak, 2, "1-2 | 3-" },
        { Mark::KeepMeasureWithPrevious, secondSystem, "" },
    };
    const std::string before = pages.Breaks();
    for (auto& c : cases) {
        pages.Change(c.measure, [&](CUndoManager* undo, CConductorMeasure& measure) {
            measure.SetLayoutMark(undo, pages.song.GetCurrentStaffArrangement(), c.mark, true);
        });
        pages.LayOut();
        const std::string breaks = pages.Breaks();
        EXPECT_EQ(breaks.substr(0, std::strlen(c.breaks)), c.breaks);
        if (!*c.breaks) {
            const std::string longer = "1-" + std::to_string(secondSystem + 1) + ' ';
            EXPECT_EQ(breaks.substr(0, longer.size()), longer);
        }
        pages.undo.Undo();
        pages.LayOut();
        EXPECT_EQ(pages.Breaks(), before);
    }
}

TEST(PageLayout, TellsAtTheEndOfALineWhatTheNextOneBeginsWith)
{
    Pages pages(8);
    CConductor& conductor = *pages.song.GetConductor();
    pages.Change(4, [&](auto* undo, auto& measure) {
        measure.SetLayoutMark(undo, pages.song.GetCurrentStaffArrangement(),
                              CConductorMeasureLayoutItem::SystemBreak, true);
    });
    const auto announced = [&] {
        pages.LayOut();
        const CSystem& system = *pages.score.GetPage(0)->GetFirstSystem();
        EXPECT_EQ(system.measuresWidth + system.announcementWidth,
                  system.width - system.totalIndent);
        std::string text;
        for (const CAnnouncement* sign : system.FindStaff(pages.track)->GetAnnouncements()) {
            if (sign->key)
                text += "key of " + std::to_string(sign->key->key.accidentalCount) + ' ';
            if (sign->meter)
                text += sign->meter->FormatNumerator();
        }
        return text;
    };
    EXPECT_EQ(announced(), "");
    conductor.ChangeMeter(nullptr, 4, 7, CMeterDef(3, 4));
    EXPECT_EQ(announced(), "3");
    pages.track->SetKeySignatureForMeasures(nullptr, 4, 7, CKeyDef::FromFifths(-2), true, true);
    EXPECT_EQ(announced(), "key of 2 3");
    pages.Change(3, [](auto* undo, auto& measure) { // another piece follows
        (new CEngraveBarline(undo, &measure))->SetBarlineStyle(undo, CEngraveBarline::End);
    });
    EXPECT_EQ(announced(), "");
}

// On paper, and in a window, where the first line of a page has less room than the others.
TEST(PageLayout, KeepsPagesThatAChangeDoesNotReach)
{
    for (CLayoutRequest request :
         { CLayoutRequest{ .pageView = true }, CLayoutRequest{ .windowWidth = 9000,
                                                               .windowHeight = 9000,
                                                               .pageIndent = 1500,
                                                               .allStavesFirst = true } }) {
        const auto layOut = [&](Pages& pages, int neededMeasure) {
            request.neededMeasure = neededMeasure;
            pages.LayOut(request);
        };
        Pages pages(400);
        layOut(pages, 1000);
        const std::string breaks = pages.Breaks();
        ASSERT_GT(pages.score.GetPageCount(), 3);
        std::vector<const CPage*> before;
        for (auto& page : pages.score.GetPages())
            before.push_back(page.get());

        // In the middle of the second page, and not so much that anything moves.
        const int measure = before[1]->GetLastMeasureNumber() - 1;
        pages.Change(measure, [](CUndoManager* undo, CConductorMeasure& m) {
            m.MarkForEngravingInAllTracks(undo);
        });
        layOut(pages, 0);
        EXPECT_TRUE(pages.score.IsLayoutRunning());
        // An edit drops the run; the next one still finds the pages that were not reached.
        pages.Change(measure, [](CUndoManager* undo, CConductorMeasure& m) {
            m.MarkForEngravingInAllTracks(undo);
        });
        EXPECT_FALSE(pages.score.IsLayoutRunning());
        layOut(pages, 1000);

        EXPECT_EQ(pages.Breaks(), breaks);
        for (std::size_t i = 0; i < before.size(); ++i)
            EXPECT_EQ(pages.score.GetPage(static_cast<int>(i)) == before[i], i != 1)
                << "page " << i + 1;
        for (int n = 0; n < 400; ++n)
            ASSERT_TRUE(pages.score.FindPageOfMeasure(n)) << n;
    }
}

// Where every note and stem of a score stands.
static std::string PlacesOf(CScore& score)
{
    std::ostringstream text;
    for (auto& page : score.GetPages())
        for (auto& system : page->GetSystems()) {
            text << '\n' << page->GetIndex() << ' ' << system->GetFirstMeasureNumber() << ':';
            const auto add = [&](CChord& chord) {
                if (!chord.IsRest())
                    text << ' ' << chord.GetAbsolutePosition().x << ',' << chord.GetStemEnd();
            };
            ForEachDescendent<CChord>(*system, add, false); // staff after staff
        }
    return text.str();
}

// The same song at the same size looks the same, whatever was shown and edited before. The second
// staff plays only now and then, and notes are tied over barlines and changes of clef.
TEST(PageLayout, RemembersNothing)
{
    constexpr int Measures = 120;
    Pages pages(Measures, 2);
    CTrack* second = pages.song.GetTracks().GetNextTrack(pages.track);
    CConductor& conductor = *pages.song.GetConductor();
    const auto addNote = [&](int measure, int pitch) {
        second->AddNote(
            nullptr,
            { .start = CLocation(measure, CSlice(960)), .duration = 1920, .pitch = pitch });
    };
    for (int i = 3; i < Measures - 1; i += 11)
        addNote(i, 60 + i % 5);
    for (int i = 20; i < 60; i += 20)
        pages.track->SetClefForMeasures(nullptr, i, i + 5, ClefBass);

    const CLayoutRequest paper = { .pageView = true },
                         narrow = { .windowWidth = 5000, .windowHeight = 4000 };
    const auto fresh = [&](const CLayoutRequest& request) {
        conductor.MarkAllMeasuresForRelayout(nullptr);
        CScore score(pages.song);
        EngraveSong(score, score.GetMeasuringDC());
        score.StartLayout(request);
        score.LayOutAll();
        return PlacesOf(score);
    };
    const auto expectFresh = [&](const char* when) {
        for (const CLayoutRequest& request : { paper, narrow, paper }) {
            EngraveSong(pages.score, pages.score.GetMeasuringDC());
            pages.score.StartLayout(request);
            pages.score.LayOutAll();
            pages.song.ClearEngravingMarks();
            conductor.ClearLayoutDirtyFlags();
            CNotateDC dc(pages.score.GetMeasuringDC(), 90, 64);
            for (auto& page : pages.score.GetPages())
                DrawObjectAndDescendents(*page, dc);
            const std::string shown = PlacesOf(pages.score);
            EXPECT_EQ(shown, fresh(request)) << when;
            pages.song.ClearEngravingMarks();
            conductor.ClearLayoutDirtyFlags();
        }
    };
    expectFresh("at first");
    addNote(70, 60);
    expectFresh("with one note more");
    pages.track->SetClefForMeasures(nullptr, 20, 25, ClefTreble);
    expectFresh("without a change of clef");

    pages.song.GetCurrentStaffArrangement()->SetStaffVisibilityForTracks(nullptr, { second }, true);
    pages.song.SetCollapseMultiMeasureRests(nullptr, true);
    expectFresh("with one staff alone and its rests collapsed");
}

// The rest is engraved and laid out in idle time.
TEST(PageLayout, APageInTheMiddleIsThereAtOnceAfterAnEditOfTheWholePiece)
{
    constexpr int Measures = 800;
    std::string notes;
    for (int i = 0; i < Measures; ++i)
        notes += i % 3 ? "8c 8g' 8c 8g' 4c 4c " : "2c 2g ";
    Music music(notes.c_str(), CommonTime, 0, Measures);
    CScore& score = music.score;
    music.Engrave();
    CLayoutRequest request = { .pageView = true };
    score.StartLayout(request);
    score.LayOutAll();
    const CPage& middle = *score.GetPage(score.GetPageCount() / 2);
    ASSERT_GT(middle.GetIndex(), 2);
    request.neededMeasure = request.shownFrom = middle.GetFirstMeasureNumber();
    request.shownIndex = middle.GetIndex();

    music.song.MarkAllMeasuresForEngraving(nullptr);
    EngraveSong(score, score.GetMeasuringDC(), { .onDemand = true });
    music.song.ClearEngravingMarks();
    score.StartLayout(request);
    music.song.GetConductor()->ClearLayoutDirtyFlags();
    const CPage* page = score.FindPageOfMeasure(request.neededMeasure);
    ASSERT_TRUE(page);
    EXPECT_EQ(page->GetFirstMeasureNumber(), request.neededMeasure);
    EXPECT_EQ(page->GetIndex(), request.shownIndex);
    score.EngraveIfDue(request.neededMeasure - 2); // something is selected there
    EXPECT_TRUE(score.FindPageOfMeasure(request.neededMeasure));
    EXPECT_TRUE(score.due.IsSet(request.neededMeasure / 2));
    EXPECT_TRUE(score.due.IsSet(Measures - 1));

    score.LayOutAll();
    EXPECT_FALSE(score.due.Any());
    CScore fresh(music.song);
    EngraveSong(fresh, fresh.GetMeasuringDC());
    fresh.StartLayout(request);
    fresh.LayOutAll();
    EXPECT_EQ(PlacesOf(score), PlacesOf(fresh));
}

namespace {

// A piece of many pages. Its first layout is done, and a window shows the page in the middle.
class LongPiece : public Pages
{
public:
    LongPiece() : Pages(800)
    {
        LayOutEdit();
        score.LayOutAll();
        const CPage& middle = *score.GetPage(score.GetPageCount() / 2);
        request.shownIndex = middle.GetIndex();
        request.neededMeasure = request.shownFrom = middle.GetFirstMeasureNumber();
    }

    // As the window does it after an edit: only what is shown is made at once.
    void LayOutEdit()
    {
        EngraveSong(score, score.GetMeasuringDC(), { .onDemand = true });
        song.ClearEngravingMarks();
        score.StartLayout(request);
        song.GetConductor()->ClearLayoutDirtyFlags();
    }
    bool ShowsPreview() const
    {
        return score.GetPageCount() == 0 && score.FindPageOfMeasure(request.neededMeasure);
    }

    // Where the notes of the first line on the shown page stand; ~ before those that are tied to.
    std::string ShownLine(CScore& shown) const
    {
        std::ostringstream text;
        const auto add = [&](CChord& chord) {
            text << (chord.GetLastNoteHead()->GetIncomingTie() ? " ~" : " ")
                 << chord.GetAbsolutePosition().x << ',' << chord.GetStemEnd();
        };
        ForEachDescendent<CChord>(*shown.FindSystemOfMeasure(request.neededMeasure), add, false);
        return text.str();
    }

    std::unique_ptr<CScore> LayOutAnew()
    {
        auto fresh = std::make_unique<CScore>(song);
        EngraveSong(*fresh, fresh->GetMeasuringDC());
        fresh->StartLayout({ .pageView = true, .pageIndent = request.pageIndent });
        fresh->LayOutAll();
        return fresh;
    }

    CLayoutRequest request = { .pageView = true, .pageIndent = 100 };
};
}

// The preview begins with the second line of a page that the edit left alone, and indents that line.
TEST(PageLayout, APageIsMadeAnewWhenAPreviewHasUsedItsMeasures)
{
    LongPiece piece;
    const CSystem& line = *piece.score.FindSystemOfMeasure(piece.request.shownFrom);
    piece.request.neededMeasure = piece.request.shownFrom = line.GetLastMeasureNumber() + 1;
    for (int n = 0; n < piece.request.shownFrom / 2; ++n)
        piece.track->GetTrackMeasure(n)->SetNeedsEngraving(nullptr);
    piece.LayOutEdit();
    ASSERT_TRUE(piece.ShowsPreview());
    piece.score.LayOutAll();
    EXPECT_EQ(PlacesOf(piece.score), PlacesOf(*piece.LayOutAnew()));
}

// The measures before a preview are not engraved yet, though a tie and a slur come from there. The long
// note is a C sharp by itself, but a D flat in the chord where it begins: engraving that measure for
// the slur would write the notes of the preview anew.
TEST(PageLayout, APreviewStandsAsThePageWillWhenTiesAndSlursLeadIntoIt)
{
    for (const bool slurred : { false, true }) {
        LongPiece piece;
        const int first = piece.request.shownFrom, start = first - 3;
        piece.song.GetConductor()
            ->GetConductorMeasure(first)
            ->FindLayoutItem(piece.song.GetCurrentStaffArrangement(), true)
            ->SetPageBreak(nullptr, true);
        piece.track->AddNote(
            nullptr, { .start = CLocation(start), .duration = 3 * 1920 + 240, .pitch = 49 });
        CNoteWriter(*piece.track).Write("1f'+ab'", start);
        if (slurred) {
            auto* slur = piece.track->AddSpan<CEngraveSlur>(nullptr, CLocation(start));
            slur->SetEnd(nullptr, CLocation(first, CSlice(480)));
            slur->SetEndTrack(nullptr, piece.track);
        }
        piece.song.MarkAllMeasuresForEngraving(nullptr);
        piece.LayOutEdit();
        ASSERT_TRUE(piece.ShowsPreview());
        const std::string preview = piece.ShownLine(piece.score);
        EXPECT_EQ(preview, piece.ShownLine(*piece.LayOutAnew())) << slurred;
    }
}

// As many may come in as a page has, and leave the next page with the number that it had.
TEST(PageLayout, LinesBehindNewMeasuresAreMadeAnew)
{
    constexpr int Count = 2;
    std::string full = " |";
    for (int i = 0; i < 16; ++i)
        full += " 16c#";
    Music music(("1c" + full + full + full).c_str(), CommonTime, 0, 4);
    const auto layOut = [&] {
        music.Engrave();
        music.score.StartLayout({ .windowWidth = 3000, .windowHeight = 900 });
        music.score.LayOutAll();
        music.song.GetConductor()->ClearLayoutDirtyFlags();
    };
    layOut();
    ASSERT_EQ(music.score.FindPageOfMeasure(1)->GetIndex(), 1);
    music.song.GetConductor()->InsertMeasures(
        nullptr, { .meter = CommonTime, .grouping = CommonTime, .index = 1, .count = Count });
    layOut();
    ASSERT_EQ(music.score.FindPageOfMeasure(1 + Count)->GetIndex(), 1);
    EXPECT_TRUE(music.score.FindMeasure(music.track, 1 + Count)->FindStartClefCell());
}

// Or its measure number, which nobody sees, would keep other things off.
TEST(PageLayout, AMeasureInsideACollapsedRestKeepsNoBarline)
{
    Music music("1r | 1r | 1c");
    const auto layOut = [&] {
        music.Engrave();
        music.score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
        return music.score.GetVerticalMeasure(0)->FindBarline(SliceSystemStart);
    };
    EXPECT_TRUE(layOut());
    music.song.SetCollapseMultiMeasureRests(nullptr, true);
    EXPECT_FALSE(layOut());
}

TEST(PageLayout, EachMeasureOfACollapsedRestIsFoundWhereTheRestStands)
{
    Music music("1r | 1r | 1c");
    music.song.SetCollapseMultiMeasureRests(nullptr, true);
    music.Engrave();
    music.score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
    const CSystem& system = *music.score.FindSystemOfMeasure(0);
    CNotateDC& dc = music.score.GetMeasuringDC();
    for (const CSlice& place : { CSlice(), CSlice(960), SliceMeasureEnd })
        EXPECT_EQ(system.LocationToX(dc, CLocation(0, place)),
                  system.LocationToX(dc, CLocation(1, place)));
}

// Its end is not laid out yet when the line where it begins is stacked.
TEST(PageLayout, ASlurIntoTheNextLineTakesTheSameRoomEachTime)
{
    constexpr int Measures = 20;
    std::string notes;
    for (int i = 0; i < Measures; ++i)
        notes += "8c 8g' 8c 8g' 8c 8g' 8c 8g' ";
    Music music(notes.c_str(), CommonTime, 0, Measures);
    const auto layOut = [&](CScore& score) {
        music.song.GetConductor()->MarkMeasuresForRelayout(nullptr, 0, 0);
        EngraveSong(score, score.GetMeasuringDC());
        music.song.ClearEngravingMarks();
        score.StartLayout({ .pageView = true, .neededMeasure = Measures });
        music.song.GetConductor()->ClearLayoutDirtyFlags();
        return score.GetPage(0)->GetFirstSystem()->topExtent;
    };
    layOut(music.score);
    const int last = music.score.GetPage(0)->GetFirstSystem()->GetLastMeasureNumber();
    ASSERT_TRUE(music.score.AddSlurAt(nullptr, *music.track, CLocation(last),
                                      CLocation(last + 1, CSlice(480)), SlurSide::Above));
    CScore score(music.song);
    const int first = layOut(score);
    EXPECT_EQ(layOut(score), first);
}

// It stands at the end of the measure before.
TEST(PageLayout, KeepsNoRoomForAClefThatIsGone)
{
    Pages pages(4);
    pages.LayOut();
    for (const ClefCode clef : { ClefBass, ClefTreble }) {
        pages.track->SetClefForMeasures(nullptr, 2, 3, clef);
        pages.LayOut();
    }
    EXPECT_FALSE(pages.score.GetVerticalMeasure(1)->FindSlice(SliceClefAtEnd));
}

TEST(PageLayout, GoesOnAfterAnEditThatChangesNothing)
{
    Pages pages(500);
    pages.LayOut({ .pageView = true });
    ASSERT_TRUE(pages.score.IsLayoutRunning());
    for (const bool commits : { true, false }) {
        pages.score.BeginTransaction("Drag");
        commits ? void(pages.score.CommitTransaction()) : pages.score.AbortTransaction();
        EXPECT_TRUE(pages.score.IsLayoutRunning()) << commits;
    }
}

// A system that goes to the next page because it is high comes back when it is low again.
TEST(PageLayout, EndsAPageAfterWhatFits)
{
    Pages pages(150);
    pages.LayOut();
    const std::string before = pages.Breaks();
    const int inLastSystem = pages.score.GetPage(0)->GetLastMeasureNumber() - 1;
    CEngraveFreeText* text = nullptr;
    pages.Change(inLastSystem, [&](CUndoManager* undo, CConductorMeasure&) {
        text = new CEngraveFreeText(undo, pages.track->GetTrackMeasure(inLastSystem), {});
        text->SetText(undo, "low");
        text->SetOffsets(undo, 0, 2000);
    });
    pages.LayOut();
    EXPECT_NE(pages.Breaks(), before);
    pages.Change(inLastSystem, [&](CUndoManager* undo, CConductorMeasure&) { text->Delete(undo); });
    pages.LayOut();
    EXPECT_EQ(pages.Breaks(), before);
}

// However many measures there are: no forgotten one at the end, and nothing squeezed for it.
TEST(PageLayout, TheLastLinesShareTheMusic)
{
    for (int measures = 20; measures < 60; ++measures) {
        Pages pages(measures);
        pages.LayOut();
        const CSystem& last = *pages.score.GetPages().back()->GetLastSystem();
        EXPECT_GT(last.measuresWidth, (last.width - last.totalIndent) / 2) << pages.Breaks();
        for (auto& page : pages.score.GetPages())
            for (auto& system : page->GetSystems())
                EXPECT_GE(system->spareWidth, -last.width / 20) << pages.Breaks();

        // Who edits them sees at once how it stays.
        const int edited = last.GetFirstMeasureNumber();
        pages.Change(edited, [](CUndoManager* undo, CConductorMeasure& measure) {
            measure.MarkForEngravingInAllTracks(undo);
        });
        pages.LayOut({ .pageView = true, .neededMeasure = edited });
        EXPECT_FALSE(pages.score.IsLayoutRunning());
    }
}

TEST(PageLayout, TheLastLinesPartNoMeasuresThatAreKeptTogether)
{
    for (int measures = 20; measures < 40; ++measures) {
        Pages pages(measures);
        pages.LayOut();
        const auto& systems = pages.score.GetPages().back()->GetSystems();
        const int kept = systems[systems.size() - 2]->GetFirstMeasureNumber();
        pages.song.GetConductor()->GetConductorMeasure(kept)->SetLayoutMark(
            nullptr, pages.song.GetCurrentStaffArrangement(),
            CConductorMeasureLayoutItem::KeepMeasureWithPrevious, true);
        pages.LayOut();
        EXPECT_EQ(pages.score.FindSystemOfMeasure(kept), pages.score.FindSystemOfMeasure(kept - 1))
            << kept + 1 << " in " << pages.Breaks();
    }
}

// The staves of its page come nearer to each other, also after an edit.
TEST(PageLayout, NoPageIsMadeForTheLastLineAlone)
{
    constexpr int Measures = 40, Staves = 4;
    Pages pages(Measures, Staves);
    for (CTrack* track : pages.song.GetTracks())
        for (int i = 0; i < Measures && track != pages.track; ++i)
            track->AddNote(nullptr, { .start = CLocation(i), .duration = 1920, .pitch = 60 });
    pages.LayOut();
    const std::string before = pages.Breaks();
    for (const int edited : { 0, 25, Measures - 1 }) {
        ASSERT_EQ(pages.score.GetPageCount(), 2) << pages.Breaks();
        const CPage& last = *pages.score.GetPages().back();
        EXPECT_LE(last.GetLastSystem()->rect.bottom, last.frame.Height());
        pages.Change(edited, [](CUndoManager* undo, CConductorMeasure& measure) {
            measure.MarkForEngravingInAllTracks(undo);
        });
        pages.LayOut();
        EXPECT_EQ(pages.Breaks(), before);
    }
}

TEST(PageLayout, StavesDoNotAllButTouchForTheSakeOfTheLastLine)
{
    constexpr int Measures = 20, Space = 64;
    int closest = 10 * Space; // from top line to top line
    CPageSetup setup;
    for (setup.bottom = 500; setup.bottom < 2000; setup.bottom += 20) {
        Pages pages(Measures, 4);
        for (CTrack* track : pages.song.GetTracks())
            for (int i = 0; i < Measures && track != pages.track; ++i)
                track->AddNote(nullptr, { .start = CLocation(i), .duration = 1920, .pitch = 74 });
        pages.song.GetCurrentStaffArrangement()->SetPageSetup(nullptr, setup);
        pages.LayOut();
        const auto& staves = pages.score.GetPages().back()->GetLastSystem()->GetStaves();
        for (std::size_t i = 2; i < staves.size(); ++i)
            closest = std::min(closest, staves[i]->top - staves[i - 1]->top);
    }
    EXPECT_GE(closest, 8 * Space);
}

// Also when a window, where the user's breaks don't count, has shown the music in other lines.
TEST(PageLayout, TheLastLinesShareTheMusicAgainInTheSameWay)
{
    Pages pages(22);
    pages.track->SetKeySignatureForAllMeasures(nullptr, CKeyDef::FromFifths(-7), true, true);
    for (int i = 0; i < 22; i += 3)
        pages.track->ClearRange(nullptr, { EventSelection::All }, CLocation(i), CLocation(i + 1));
    pages.song.GetConductor()->GetConductorMeasure(16)->SetLayoutMark(
        nullptr, pages.song.GetCurrentStaffArrangement(), CConductorMeasureLayoutItem::SystemBreak,
        true);
    pages.LayOut();
    const std::string before = pages.Breaks();
    pages.LayOut({ .windowWidth = 9000, .windowHeight = 9000, .neededMeasure = 1000 });
    pages.LayOut();
    EXPECT_EQ(pages.Breaks(), before);
}

// The last page is no wider than the one before, also when a layout was broken off between them.
TEST(PageLayout, TheLastPageFollowsTheOneBefore)
{
    constexpr int Measures = 45;
    Pages pages(Measures, 2);
    CTrack* second = pages.song.GetTracks().GetNextTrack(pages.track);
    for (int i = 0; i < Measures; ++i)
        second->AddNote(nullptr, { .start = CLocation(i), .duration = 1920, .pitch = 60 });
    pages.song.GetConductor()->GetConductorMeasure(30)->SetLayoutMark(
        nullptr, pages.song.GetCurrentStaffArrangement(), CConductorMeasureLayoutItem::PageBreak,
        true);
    pages.LayOut();
    ASSERT_EQ(pages.score.GetPageCount(), 2);
    const auto extras = [&] {
        return std::pair(pages.score.GetPage(0)->staffExtra, pages.score.GetPage(1)->staffExtra);
    };
    const auto before = extras();
    ASSERT_EQ(before.first, before.second);
    pages.Change(0, [&](CUndoManager* undo, CConductorMeasure&) {
        second->GetTrackMeasure(0, undo)->SetSpacingAdjustment(undo, 64);
    });
    pages.LayOut({ .pageView = true });
    ASSERT_TRUE(pages.score.IsLayoutRunning());
    pages.song.GetConductor()->ClearLayoutDirtyFlags();
    pages.LayOut();
    EXPECT_LT(extras().first, before.first);
    EXPECT_EQ(extras().first, extras().second);
}

TEST(PageLayout, LeavesOutEmptyStavesButNotAPianistsHand)
{
    Pages pages(4, 3);
    pages.LayOut();
    const auto shown = [&] {
        return pages.score.GetPage(0)->GetFirstSystem()->CountVisibleStaves();
    };
    EXPECT_EQ(shown(), 1);
    std::vector<CTrack*> tracks;
    for (CTrack* track : pages.song.GetTracks())
        if (!track->IsConductor())
            tracks.push_back(track);
    pages.Change(0, [&](CUndoManager* undo, CConductorMeasure& measure) {
        pages.song.GetConductor()->AddEngraveBracket(undo, tracks[0], tracks[1], 0);
    });
    pages.LayOut();
    EXPECT_EQ(shown(), 2);
    pages.Change(0, [&](CUndoManager* undo, CConductorMeasure&) {
        pages.song.SetHideEmptyStaves(undo, false);
        pages.song.MarkAllMeasuresForRelayout(undo);
    });
    pages.LayOut();
    EXPECT_EQ(shown(), 3);
    pages.Change(0, [&](CUndoManager* undo, CConductorMeasure&) {
        pages.song.SetHideEmptyStaves(undo, true);
        pages.song.MarkAllMeasuresForRelayout(undo);
    });
    pages.LayOut();
    EXPECT_FALSE(pages.score.FindMeasure(tracks[2], 0)->FindStartClefCell())
        << "a staff that is hidden again keeps its clef";
}

// A system that does not fit on one page goes to the next as it is.
TEST(PageLayout, LeftAndRightPagesAreEquallyWide)
{
    Pages pages(1);
    pages.LayOut();
    for (std::int16_t gutter = 1990; gutter < 2010; ++gutter) {
        pages.song.GetCurrentStaffArrangement()->SetPageSetup(
            nullptr, { .left = 2490, .right = 1490, .gutter = gutter });
        const auto width = [&](int page) {
            return pages.score.GetPageMarginRect(pages.score.GetMeasuringDC(), page, true).Width();
        };
        EXPECT_EQ(width(0), width(1)) << gutter;
    }
}

TEST(PageLayout, AnotherBracketIndentsAllSystems)
{
    Pages pages(300, 2);
    pages.song.SetHideEmptyStaves(nullptr, false);
    CTrack* second = pages.song.GetTracks().GetNextTrack(pages.track);
    CEngraveBracket* bracket = pages.song.GetConductor()->AddEngraveBracket(
        nullptr, pages.track, second, CEngraveBracket::Brace);
    pages.LayOut();
    const int before = pages.score.GetPage(1)->GetFirstSystem()->bracketIndent;
    pages.Change(0, [&](CUndoManager* undo, CConductorMeasure&) {
        bracket->SetKind(undo, CEngraveBracket::Square);
    });
    pages.LayOut();
    const int indent = pages.score.GetPage(0)->GetFirstSystem()->bracketIndent;
    EXPECT_NE(indent, before);
    EXPECT_EQ(pages.score.GetPage(1)->GetFirstSystem()->bracketIndent, indent);
}

// An instrument that plays for the first time is named on the first page too.
TEST(PageLayout, AnotherInstrumentIndentsAllSystems)
{
    Pages pages(300, 2);
    pages.track->SetName(nullptr, "Oboe");
    CTrack* second = pages.song.GetTracks().GetNextTrack(pages.track);
    second->SetName(nullptr, "Contrabassoon");
    pages.LayOut();
    const int before = pages.score.GetPage(0)->GetFirstSystem()->namesIndent;
    pages.Change(299, [&](CUndoManager* undo, CConductorMeasure&) {
        second->AddNote(undo, { .start = CLocation(299), .duration = 480, .pitch = 40 });
    });
    pages.LayOut();
    EXPECT_GT(pages.score.GetPage(0)->GetFirstSystem()->namesIndent, before);
}

TEST(PageLayout, FillsInPageTexts)
{
    Pages pages(150);
    pages.song.SetTitle(nullptr, "Etude");
    AddDefaultPageTexts(pages.song);
    auto* odd = new CEngravePageText(nullptr, &pages.song);
    odd->SetText(nullptr, "a<b <page>/<partname>");
    odd->SetPageSelection(nullptr, false, false, true);
    pages.LayOut();

    const auto texts = [&](int index) {
        std::string all;
        for (CPageText* text : pages.score.GetPage(index)->GetPageTexts())
            all += text->GetDisplayText() + ';';
        return all;
    };
    const std::string part = pages.song.GetCurrentStaffArrangement()->GetName();
    EXPECT_EQ(texts(0), "Etude;");
    ASSERT_GT(pages.score.GetPageCount(), 2);
    const std::string oddText = "ab 3/" + part + ';';
    EXPECT_EQ(texts(1) + texts(2),
              pages.score.GetPage(1)->IsLeftPage() ? "2;3;" + oddText : "2;ab 2/" + part + ";3;");
    pages.song.SetTitle(nullptr, std::string(200, 'M'));
    CPage& first = *pages.score.GetPage(0);
    const int width =
        (*first.GetPageTexts().begin())->GetRect(pages.score.GetMeasuringDC()).Width();
    EXPECT_LE(width, first.frame.Width()) << "a long one is set smaller";
    // In window view there is no paper.
    pages.LayOut({ .windowWidth = 12000, .windowHeight = 8000, .neededMeasure = 1000 });
    EXPECT_EQ(texts(0), "");
}

TEST(PageLayout, TwoSystemsOfABandShareASheet)
{
    Pages pages(20, 9);
    CStaffArrangement& part = *pages.song.GetCurrentStaffArrangement();
    const auto getSize = [&] { return pages.song.GetFonts().GetDefaultFontDescription(part).size; };
    const int usual = getSize();
    ChooseStaffSize(pages.song);
    EXPECT_EQ(getSize(), usual) << "one player";

    for (CTrack* track : pages.song.GetTracks())
        if (!track->IsConductor() && track != pages.track) {
            track->EnsureMeasureCount(nullptr, 20);
            CNoteWriter(*track).Write(
                "1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c 1c");
        }
    ChooseStaffSize(pages.song);
    pages.LayOut();
    EXPECT_EQ(pages.score.GetPage(0)->GetSystems().size(), 2u) << pages.Breaks();
    EXPECT_EQ(GetSizeOnScreen(pages.song, getSize(), usual), usual);
    EXPECT_LT(GetSizeOnScreen(pages.song, getSize() * 2 / 3, usual), usual) << "the user's choice";
}

TEST(PageLayout, TheTitleKeepsItsPlaceOnTheSheetAtEachSizeOfTheMusic)
{
    Pages pages(4);
    AddDefaultPageTexts(pages.song);
    CSong& song = pages.song;
    CStaffArrangement& part = *song.GetCurrentStaffArrangement();
    const auto setSize = [&](CUndoManager* undo, CStaffArrangement& changed, int size) {
        CFontDescription font = song.GetFonts().GetDefaultFontDescription(changed);
        font.size = size;
        song.GetFonts().SetRoleFont(undo, changed, FontDefault, font);
    };
    const auto getInchesAboveMusic = [&] {
        return -song.GetPageTexts().First()->GetYOffset() * pages.score.GetMusicFontSize() / 64.0 /
               1440;
    };
    const double usual = getInchesAboveMusic();
    for (int size : { 60, 140, 720, 90 }) {
        pages.Change(0, [&](CUndoManager* undo, CConductorMeasure&) { setSize(undo, part, size); });
        EXPECT_NEAR(getInchesAboveMusic(), usual, 0.01) << size;
    }
    pages.undo.Undo();
    EXPECT_NEAR(getInchesAboveMusic(), usual, 0.01) << "undone";

    CStaffArrangement* other = part.Duplicate(nullptr, &song.GetStaffArrangements());
    setSize(nullptr, *other, 60);
    EXPECT_NEAR(getInchesAboveMusic(), usual, 0.01) << "another part is shown";
    song.SetCurrentStaffArrangement(nullptr, other);
    EXPECT_NEAR(getInchesAboveMusic(), usual, 0.01) << "a part with smaller music";
}
