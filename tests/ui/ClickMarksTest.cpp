#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/SongFile.h"
#include "engine/notation/marks/Articulation.h"
#include "engine/notation/marks/Fingering.h"
#include "engine/notation/marks/InstrumentSoundChange.h"
#include "engine/notation/marks/Shape.h"
#include "tests/engine/MarksSong.h"
#include "tests/ui/SongInWindow.h"

namespace {

class MarksInWindow : public SongInWindow
{
protected:
    template <class T>
    NE::CNotationPtr FindFirst(const std::function<bool(T&)>& isWanted = {})
    {
        for (const auto& page : view().GetScore()->GetPages())
            for (T* mark : NE::CollectDescendents<T>(*page, false))
                if (!isWanted || isWanted(*mark))
                    return NE::CNotationPtr(*mark);
        return {};
    }
};

// The marks that are hard to hit, or have no tool of their own.
TEST_F(MarksInWindow, AreClickedAndDeleted)
{
    std::string error;
    ASSERT_TRUE(NE::SaveSongFile(*MakeMarksSong(), Path("marks.qsf"), error)) << error;
    frame().resize(1400, 1400);
    ASSERT_TRUE(Open(Path("marks.qsf")));
    view().SendCommand("PageView");
    view().setFocus();
    const auto layOut = [&] {
        while (view().CatchUpOnLayout()) {
        }
    };
    layOut();
    NE::CScore& score = *view().GetScore();

    const auto isLevel = [&](NE::CShape& line) { // one pixel high
        return MeasureDrawing(line, score.GetMeasuringDC()).Height() < 10;
    };
    const auto isOnRest = [](NE::CArticulation& fermata) { return fermata.GetChord().IsRest(); };
    const NE::CNotationPtr marks[] = {
        FindFirst<NE::CTempo>(),        FindFirst<NE::CFingering>(),
        FindFirst<NE::CSpelling>(),     FindFirst<NE::CInstrumentSoundChange>(),
        FindFirst<NE::CShape>(isLevel), FindFirst<NE::CArticulation>(isOnRest),
    };
    for (const NE::CNotationPtr& mark : marks) {
        ASSERT_TRUE(mark.GetNotation());
        SCOPED_TRACE(mark.GetNotationClass()->name);
        view().BringIntoView(*mark.GetNotation());
        layOut();
        std::vector<CRect> ink;
        MeasureDrawing(*mark.GetNotation(), score.GetMeasuringDC(), &ink);
        ASSERT_FALSE(ink.empty());
        const CPoint middle =
            ink[ink.size() / 2].Center() + mark.GetNotation()->GetAbsolutePosition();
        QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, view().ToWindow(middle).toPoint());
        EXPECT_EQ(score.GetSelection().GetPtrs(), std::vector{ mark });
        QTest::keyClick(&view(), Qt::Key_Delete);
        layOut();
        EXPECT_FALSE(mark.GetNotation());
        view().SendCommand("Undo");
        layOut();
        EXPECT_TRUE(mark.GetNotation());
    }
}

}
