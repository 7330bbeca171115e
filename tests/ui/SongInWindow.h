#pragma once
#include "engine/layout/Page.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "tests/engine/Performance.h"
#include "tests/ui/Shell.h"
#include "tools/frame/PaletteMgr.h"

#include <QTest>

#include <functional>

// A song in a window, worked on with mouse and keys alone.
class SongInWindow : public Shell
{
protected:
    SongInWindow()
    {
        const auto file =
            Performance({ "60@0-480 62@480-960 64@960-1440 65@1440-1920 67@1920-2400" }).File();
        WriteFile(Path("tune.mid"), file.data(), file.size());
        frame().resize(1000, 700);
        frame().show();
        Open(Path("tune.mid"));
        view().setFocus();
    }

    CMainFrame& frame() { return *app->GetMainFrame(); }
    CBVView& view() { return *app->GetActiveScoreView(); }

    std::vector<NE::CChord*> Chords()
    {
        std::vector<NE::CChord*> chords;
        for (NE::CChord* chord : NE::CollectDescendents<NE::CChord>(*view().GetCurrentPage())) {
            if (!chord->IsRest())
                chords.push_back(chord);
        }
        return chords;
    }
    QPoint Where(const NE::CNotation& object) { return view().GetRectInWindow(object).center(); }
    void Click(const NE::CNotation& object, Qt::KeyboardModifiers with = Qt::NoModifier)
    {
        QTest::mouseClick(view().viewport(), Qt::LeftButton, with, Where(object));
    }
    // Chooses the palette; its letters count from then on.
    void Take(const char* palette) { EXPECT_TRUE(frame().GetPaletteMgr().SwitchTo(palette)); }
    void Type(const char* keys)
    {
        QTest::keyClicks(&view(), keys);
        QCoreApplication::processEvents();
    }
    // From press to release, with a stop half way.
    void Drag(
        QPoint from, QPoint to, Qt::KeyboardModifiers with = Qt::NoModifier,
        const std::function<void()>& atStops = [] {})
    {
        QWidget* window = view().viewport();
        QTest::mousePress(window, Qt::LeftButton, with, from);
        for (const QPoint& point : { (from + to) / 2, to }) {
            QMouseEvent move(QEvent::MouseMove, point, QPointF(), Qt::NoButton, Qt::LeftButton,
                             with);
            QApplication::sendEvent(window, &move);
            atStops();
        }
        QTest::mouseRelease(window, Qt::LeftButton, with, to);
    }
    template <class T>
    std::vector<T*> Shown()
    {
        return NE::CollectDescendents<T>(*view().GetCurrentPage(), false);
    }
    // What the Edit menu offers to undo.
    std::string LastEdit()
    {
        const CUndoTransaction* last = view().GetSong()->GetUndoManager()->GetUndoCandidate();
        return last ? last->GetDescription() : "";
    }
    void Play(std::vector<std::string> tracks)
    {
        const auto file = Performance(std::move(tracks)).File();
        WriteFile(Path("other.mid"), file.data(), file.size());
        Open(Path("other.mid"));
        view().setFocus();
    }
};
