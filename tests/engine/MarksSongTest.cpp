#include "tests/engine/MarksSong.h"

#include "engine/engrave/EngraveSong.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "engine/layout/FindLocationAtPoint.h"
#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/EditSong.h"
#include "engine/model/SongFile.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/notation/Barline.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Clef.h"
#include "engine/notation/Meter.h"
#include "engine/notation/NotationText.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"
#include "engine/notation/marks/Ornament.h"
#include "engine/notation/marks/Shape.h"
#include "engine/notation/marks/Slur.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/graphics/Picture.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <set>
#include <sstream>

using namespace NE;

namespace {

// What is written in a track and around its notes.
std::string Describe(CSong& song, CTrack& track)
{
    CScore score(song);
    EngraveSong(score, score.GetMeasuringDC());
    std::ostringstream text(ToText(score, &track), std::ios::ate);
    const auto add = [&](const CEngrave& mark, const CLocation& where) {
        text << where.measure << ':' << where.slice.ToUnits() << ' ' << mark.GetRuntimeClass().name
             << '\n';
    };
    for (auto* slice = track.GetFirstSlice(); slice; slice = track.GetNextSlice(slice)) {
        for (const auto* mark : slice->GetMarks())
            add(*mark, slice->GetLocation());
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (const auto fingers = note->GetFingerPosition())
                text << "finger " << int(fingers->first) << '\n';
        for (const int voice : AllVoices)
            if (const auto* record = track.GetSliceVoice(slice->GetLocation(), voice);
                record && record->GetArticulation())
                add(*record->GetArticulation(), slice->GetLocation());
    }
    std::multiset<std::string> spans;
    for (int i = 0; i < track.GetMeasureCount(); ++i)
        for (auto* span = track.GetTrackMeasure(i)->GetFirstSpanningEngrave(); span;
             span = span->GetNext())
            spans.insert(std::string(span->GetRuntimeClass().name) + ' ' +
                         std::to_string(span->GetStartLocation().measure) + '-' +
                         std::to_string(span->GetEndMeasureNumber()) + '\n');
    for (const std::string& span : spans)
        text << span;
    return text.str();
}

// What every object of a page leaves on the paper, in drawing order.
struct Drawn
{
    CNotation* object;
    std::vector<CRect> ink;
    CRect bounds;
};

std::vector<Drawn> CollectInk(CNotation& root, CNotateDC& dc)
{
    struct Walk : CListDescendentInfo
    {
        CNotateDC& dc;
        std::vector<Drawn> all;
        static bool Visit(CNotation& object, CListDescendentInfo& info)
        {
            auto& walk = static_cast<Walk&>(info);
            if (object.IsHidden())
                return true;
            Drawn drawn{ &object, {}, {} };
            drawn.bounds = MeasureDrawing(object, walk.dc, &drawn.ink);
            const CPoint at = object.GetAbsolutePosition();
            for (CRect& piece : drawn.ink)
                piece = piece + at;
            drawn.bounds = drawn.bounds + at;
            if (const auto* slur = As<CSlur>(&object)) { // more closely than its strips
                drawn.ink.clear();
                CSlur::Curve shown;
                slur->GetBezierPoints(&shown);
                for (double t = 0; t <= 1; t += 1 / 64.0) {
                    CRect dot{ 0, 0, 1, 1 };
                    dot.Inflate(5, 5);
                    drawn.ink.push_back(dot + GetPointOf(shown, t) + at);
                }
            }
            if (!drawn.ink.empty())
                walk.all.push_back(drawn);
            return object.ForEachChild(Visit, info);
        }
    } walk{ {}, dc, {} };
    root.ForEachChild(Walk::Visit, walk);
    return walk.all;
}

bool Touch(const Drawn& a, const Drawn& b)
{
    constexpr int Rounding = 3; // of glyphs' boxes, on each side
    if (!a.bounds.Intersects(b.bounds))
        return false;
    for (CRect piece : a.ink) {
        piece.Inflate(-Rounding, -Rounding);
        for (const CRect& other : b.ink)
            if (!piece.IsEmpty() && piece.Intersects(other))
                return true;
    }
    return false;
}

bool IsMusic(const CNotation& object)
{
    return As<CChord>(&object) || As<CNoteHead>(&object) || As<CBeam>(&object) ||
           As<CBarline>(&object) || As<CTie>(&object) || As<CMeasure>(&object) ||
           As<CClef>(&object) || As<CMeter>(&object);
}

// Notes among themselves are not asked here, and curves and lines may cross the staff.
bool MayTouch(const CNotation& a, const CNotation& b)
{
    if (IsMusic(a))
        return IsMusic(b) || (As<CMeasure>(&a) && (As<CSlur>(&b) || As<CShape>(&b))) ||
               // Ledger lines, and the arpeggio is on the staff.
               (As<CChord>(&a) && (As<CSlur>(&b) || As<CShape>(&b))) ||
               (As<CMeasure>(&a) && As<COrnament>(&b));
    // Two that begin at one note.
    return As<CSlur>(&a) && As<CSlur>(&b);
}

class MarksSong : public testing::Test
{
protected:
    static void LayOut(CScore& score)
    {
        EngraveSong(score, score.GetMeasuringDC());
        score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
    }

    CUndoManager undo;
    std::unique_ptr<CSong> song = MakeMarksSong(&undo);
};

TEST_F(MarksSong, HasMarksThatTouchNothing)
{
    CScore score(*song);
    LayOut(score);
    const auto name = [](const CNotation& object) {
        return object.GetTypeName() + " in measure " +
               std::to_string(object.GetMeasureNumber() + 1);
    };
    for (const auto& page : score.GetPages()) {
        const std::vector<Drawn> all = CollectInk(*page, score.GetMeasuringDC());
        for (auto a = all.begin(); a != all.end(); ++a)
            for (auto b = a + 1; b != all.end(); ++b)
                EXPECT_FALSE(!MayTouch(*a->object, *b->object) && Touch(*a, *b))
                    << name(*a->object) << " and " << name(*b->object);
    }
}

// A window paints only what has come into sight, and leaves out the staves around it.
TEST_F(MarksSong, IsTheSameWhenItIsPaintedInParts)
{
    CScore score(*song);
    LayOut(score);
    constexpr int Height = 23; // pixels, of a part
    for (const auto& page : score.GetPages()) {
        CPicture whole(900, 1200), parts(900, 1200);
        CNotateDC wholeDC(whole.DC(), 90, 64), partsDC(parts.DC(), 90, 64);
        DrawObjectAndDescendents(*page, wholeDC);
        for (int y = 0; y < parts.Height(); y += Height) {
            parts.DC().SetClipRect({ 0, y, parts.Width(), y + Height });
            const CRect seen =
                partsDC.DeviceToLogicalRect({ 0, y - 2, parts.Width(), y + Height + 2 });
            DrawObjectAndDescendents(*page, partsDC, &seen);
        }
        EXPECT_TRUE(parts == whole) << "page " << page->GetIndex() + 1;
    }
}

TEST_F(MarksSong, HasMarksThatAreClickedDeletedAndBroughtBack)
{
    CScore score(*song);
    CNotateDC& dc = score.GetMeasuringDC();
    LayOut(score);
    std::map<std::string, CNotationPtr> kinds; // one of each
    for (const auto& page : score.GetPages())
        for (const Drawn& drawn : CollectInk(*page, dc)) {
            CNotation& mark = *drawn.object;
            const CNotationPtr handle(mark);
            if (IsMusic(mark) || handle.IsEmpty() || As<CStaff>(&mark))
                continue;
            const CPoint middle = drawn.ink[drawn.ink.size() / 2].Center();
            EXPECT_TRUE(
                FindNotationAtAbsPoint(score, dc, middle, { 2, 2 }, &mark.GetRuntimeClass()))
                << mark.GetTypeName() << " in measure " << mark.GetMeasureNumber() + 1;
            kinds.insert({ mark.GetTypeName(), handle });
        }
    EXPECT_GE(kinds.size(), 23u);
    for (const auto& [name, handle] : kinds) {
        SCOPED_TRACE(name);
        score.GetSelection().AddPtr(handle);
        LayOut(score);
        ASSERT_TRUE(handle.GetNotation());
        EXPECT_TRUE(handle.GetNotation()->IsSelected());
        const auto refusal = EditSong(
            *song, "Delete", [&](CUndoManager*) { handle.GetNotation()->DeleteModelObject(); });
        EXPECT_EQ(refusal.value_or(""), "");
        LayOut(score);
        EXPECT_FALSE(handle.GetNotation());
        undo.Undo();
        LayOut(score);
        EXPECT_TRUE(handle.GetNotation());
        undo.Redo();
        LayOut(score);
        EXPECT_FALSE(handle.GetNotation());
        undo.Undo();
        LayOut(score);
    }
}

// What hangs far above its staff is nearer to the system above.
TEST_F(MarksSong, HasMarksThatStayWithTheirStaffWhenDragged)
{
    CScore score(*song);
    LayOut(score);
    const CPage& page = *score.GetPages()[0];
    const CSystem &above = *page.GetSystems()[0], &own = *page.GetSystems()[1];
    const CTrack* voice = song->GetTracks()[1];
    CNotateDC& dc = score.GetMeasuringDC();
    const int y = above.GetAbsoluteRect(dc).bottom - 1;
    CFindLocationAtPoint under(*score.GetPages()[0], { 3000, y }, dc);
    ASSERT_TRUE(under.Find());
    EXPECT_EQ(under.system, &above);
    under.preferredTrack = voice;
    ASSERT_TRUE(under.Find());
    EXPECT_EQ(under.system, &own);
    EXPECT_EQ(under.track, voice);
}

TEST_F(MarksSong, KeepsATextThatGoesToAnotherStaffAndBack)
{
    CScore score(*song);
    LayOut(score);
    CTrack *upper = song->GetTracks()[2], *lower = song->GetTracks()[3];
    int number = 0;
    while (!upper->FindTrackMeasure(number) || !upper->FindTrackMeasure(number)->GetFirstFreeText())
        ++number;
    CEngraveFreeText& text = *upper->FindTrackMeasure(number)->GetFirstFreeText();
    const auto staffOf = [&] {
        song->ClearEngravingMarks();
        LayOut(score);
        const CNotation* shown = FindNotationOf(text, score);
        return shown ? shown->GetTrack() : nullptr;
    };
    EXPECT_EQ(staffOf(), upper);
    const auto refusal = EditSong(*song, "Move", [&](CUndoManager* manager) {
        text.SetParent(manager, lower->GetTrackMeasure(number));
    });
    EXPECT_EQ(refusal.value_or(""), "");
    LayOut(score);
    EXPECT_EQ(staffOf(), lower);
    undo.Undo();
    LayOut(score);
    EXPECT_EQ(staffOf(), upper);
}

// Grace notes, trills and beams go on over the places where the parts meet.
TEST_F(MarksSong, ReadsTheSameWhenItsMeterIsChangedInParts)
{
    for (const CMeterDef meter : { CMeterDef(3, 4), CMeterDef(6, 8) }) {
        const auto read = [&](int atOnce) {
            const SongPtr changed = MakeMarksSong();
            CConductor& conductor = *changed->GetConductor();
            for (int first = 1, last = conductor.GetMeasureCount() - 1; first <= last;) {
                const int partLast = conductor.FindMeterPart(first, last, meter, atOnce);
                const int before = conductor.GetMeasureCount();
                conductor.ChangeMeter(nullptr, first, partLast, meter);
                const int added = conductor.GetMeasureCount() - before;
                first = partLast + 1 + added;
                last += added;
            }
            CScore score(*changed);
            LayOut(score);
            return ToText(score);
        };
        EXPECT_EQ(read(1), read(1000)) << meter.FormatNumerator();
    }
}

TEST_F(MarksSong, LooksTheSameFromItsFile)
{
    if (const char* file = std::getenv("MARKS_SONG")) {
        std::string error;
        EXPECT_TRUE(SaveSongFile(*song, file, error)) << error;
    }
    const auto draw = [](CSong& drawn) {
        CScore score(drawn);
        LayOut(score);
        std::vector<std::string> all;
        for (const auto& page : score.GetPages())
            for (const Drawn& object : CollectInk(*page, score.GetMeasuringDC())) {
                const CRect& r = object.bounds;
                all.push_back(object.object->GetTypeName() + ' ' + std::to_string(r.left) + ' ' +
                              std::to_string(r.top) + ' ' + std::to_string(r.right) + ' ' +
                              std::to_string(r.bottom));
            }
        return all;
    };
    const auto file = SongToBytes(*song);
    std::string error;
    const SongPtr opened = LoadFromMemory(file.data(), file.size(), {}, nullptr, error);
    ASSERT_TRUE(opened) << error;
    const auto before = draw(*song), after = draw(*opened);
    ASSERT_EQ(before.size(), after.size());
    for (std::size_t i = 0; i < before.size(); ++i)
        EXPECT_EQ(before[i], after[i]);
}
}

// All that the user wrote stays, and what it plays.
TEST_F(MarksSong, IsTheSameWhenItsRhythmsAreWrittenAnew)
{
    for (std::size_t i = 1; i < song->GetTracks().Size();
         i += 2) { // the right hand has joined voices
        CTrack& track = *song->GetTracks()[i];
        const std::string before = Describe(*song, track);
        RetranscribeRange(nullptr, CRhythmStyleOptions(), track, CLocation(),
                          track.GetEndLocation());
        EXPECT_EQ(Describe(*song, track), before);
    }
}
