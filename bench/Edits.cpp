// bench_Edits [FILE | "as sheets" | EDIT]...: how long somebody who corrects a song waits, from the key or the
// click to the new picture. Without a file it works on the very big song, without the name of an edit it tries
// them all. Counts the thread's processor time, so that other programs disturb little.
#include "bench/SyntheticSong.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/NoteHead.h"
#include "platform/ui/WinApp.h"
#include "tests/ui/Answers.h"
#include "tests/ui/SongInWindow.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/ToolMgr.h"

#include <QLineEdit>
#include <QSlider>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <set>

namespace {

double Now()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) * 1e-6;
}

// What the user takes until the next key. Long songs are still laid out then.
void Pause()
{
    const double start = Now();
    while (Now() - start < 1000 &&
           QAbstractEventDispatcher::instance()->processEvents(QEventLoop::AllEvents)) {
    }
}

// Tells when a widget has been painted.
class CPaintClock : public QObject
{
public:
    void Watch(QWidget& widget) { widget.installEventFilter(this); }
    void Start()
    {
        m_start = Now();
        m_painted = -1;
    }
    double WaitForPaint()
    {
        while (m_painted < 0)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        return m_painted - m_start;
    }

private:
    bool eventFilter(QObject* widget, QEvent* event) override
    {
        if (event->type() != QEvent::Paint || m_isPainting)
            return false;
        m_isPainting = true;
        QCoreApplication::sendEvent(widget, event);
        m_isPainting = false;
        m_painted = Now();
        return true;
    }

    double m_start = 0, m_painted = 0;
    bool m_isPainting = false;
};

class CTimes
{
public:
    void Add(double time) { m_times.push_back(time); }
    void Print()
    {
        std::sort(m_times.begin(), m_times.end());
        if (m_times.empty())
            std::printf("       -      -");
        else
            std::printf("  %6.1f %6.1f", m_times[m_times.size() / 2], m_times.back());
    }

private:
    std::vector<double> m_times;
};

// What is done to a note. Where it is refused, the next note is tried.
struct CTrial
{
    using Act = std::function<void(NE::CChord&)>;
    const char* name;
    const char* palette; // from which a click adds; null: the note is selected
    Act act;
    Act prepare = {}; // belongs to the edit, but is not measured
};

class CEditBench : public SongInWindow
{
public:
    explicit CEditBench(const std::set<std::string>& edits) : m_chosen(edits)
    {
        frame().resize(1600, 1000);
    }

    void Run(const std::string& file, bool asSheets)
    {
        if (!Open(file))
            throw std::runtime_error(file + " does not open: " + messages);
        view().setFocus();
        if (asSheets)
            view().SendCommand("PageView");
        HandleAllEvents();
        frame().activateWindow(); // for texts, which are typed where the focus is
        HandleAllEvents();
        m_clock.Watch(*view().viewport());
        const int measures = view().GetSong()->GetConductor()->GetMeasureCount();
        std::printf("\n%s%s: %d measures, %d pages\n%-20s%16s%16s%16s\n%20s", file.c_str(),
                    asSheets ? " as sheets" : "", measures, view().GetScore()->GetPageCount(),
                    "milliseconds of", "the edit", "its undo", "its redo", "");
        std::puts("  median  worst  median  worst  median  worst");
        for (const CTrial& trial : GetTrials())
            if (m_chosen.empty() || m_chosen.count(trial.name))
                Try(trial, { 0, measures / 2, measures - 3 });
    }

private:
    void TestBody() override {}

    std::vector<CTrial> GetTrials()
    {
        const auto types = [this](const char* letters) {
            return [=, this](NE::CChord&) { QTest::keyClicks(&view(), letters); };
        };
        const auto gives = [this](const char* command) {
            return [=, this](NE::CChord&) { frame().SendCommand(command); };
        };
        const auto clicks = [this](NE::CChord& chord) { Click(chord); };
        // The time to wait begins when the dialog is taken.
        const auto answers = [this](std::function<void(QDialog&)> fill) {
            WhenAsked([=, this](QDialog& dialog) {
                fill(dialog);
                m_clock.Start();
                dialog.accept();
            });
        };
        return {
            { "note value", nullptr, types("32") },
            { "voice", nullptr, types("lv") },
            { "spelling", nullptr, gives("RaiseSpelling") },
            { "tie", nullptr, types("-") },
            { "note deleted", nullptr, gives("DeleteSelection") },
            { "staccato", "Accents", clicks },
            { "slur", "Slurs", clicks },
            { "dynamic", "DynamicMarks", clicks },
            { "dynamic dragged", "DynamicMarks", [this](NE::CChord&) { PullSelected(); }, clicks },
            { "lyric", "Lyrics",
              [](NE::CChord&) { QTest::keyClick(QApplication::focusWidget(), Qt::Key_Space); },
              [=](NE::CChord& chord) {
                  clicks(chord);
                  QTest::keyClicks(QApplication::focusWidget(), "la");
              } },
            { "clef", "Clefs", clicks,
              [this](NE::CChord& chord) { // another one than the staff has
                  QTest::keyClicks(&view(), chord.clef == NE::ClefAlto ? "t" : "a");
              } },
            { "barline", "Barlines", clicks, types("2") },
            { "key from there on", "KeySignatures",
              [=](NE::CChord& chord) {
                  answers([](QDialog& dialog) {
                      auto& key = Field<QSlider>(dialog, "Key");
                      key.setValue(key.value() > 0 ? key.value() - 1 : key.value() + 1);
                  });
                  clicks(chord);
              } },
            { "meter from there on", "Meters",
              [=](NE::CChord& chord) {
                  answers([](QDialog& dialog) { Field<QLineEdit>(dialog, "Beats").setText("5"); });
                  clicks(chord);
              } },
            { "measure removed", nullptr,
              [=, this](NE::CChord&) {
                  answers([](QDialog&) {});
                  frame().SendCommand("RemoveMeasures");
              } },
            { "staff hidden", nullptr, gives("HideStaff"),
              [this](NE::CChord& chord) {
                  view().GetRegion().SetStaves(*chord.GetTrack(), *chord.GetTrack());
              } },
        };
    }

    void PullSelected()
    {
        const NE::CNotation& mark = *view().GetScore()->GetSelection().GetFirstSelected();
        const CPoint handle = GetHandleRect(mark, view().GetScore()->GetMeasuringDC(), 0).Center();
        const QPoint from = view().ToWindow(handle).toPoint();
        Drag(from, from + QPoint(8, 12));
    }

    const CUndoTransaction* GetLast()
    {
        return view().GetSong()->GetUndoManager()->GetUndoCandidate();
    }

    void Try(const CTrial& trial, const std::vector<int>& measures)
    {
        constexpr int Samples = 3;
        constexpr std::size_t Notes = 20;
        CTimes edit, undo, redo;
        for (const int measure : measures)
            for (std::size_t i = 0, samples = 0; i < Notes && samples < Samples; ++i) {
                NE::CChord* chord = Prepare(trial, measure, i);
                if (!chord)
                    break;
                const CUndoTransaction* last = GetLast();
                if (trial.prepare)
                    trial.prepare(*chord);
                const CUndoTransaction* prepared = GetLast();
                const double time = Measure([&] { trial.act(*chord); });
                frame().GetToolMgr().GetCurrentTool().FinishTyping();
                if (GetLast() != prepared) {
                    ++samples;
                    edit.Add(time);
                    undo.Add(Press(Qt::Key_Z));
                    redo.Add(Press(Qt::Key_Y));
                }
                while (GetLast() != last)
                    Press(Qt::Key_Z);
            }
        std::printf("%-20s", trial.name);
        for (CTimes* times : { &edit, &undo, &redo })
            times->Print();
        std::puts("");
        std::fflush(stdout);
    }

    // Null when the page there has not so many.
    NE::CChord* Prepare(const CTrial& trial, int measure, std::size_t index)
    {
        frame().GetMouseModeMgr().SetMode(CMouseModeMgr::Select);
        frame().GetPaletteMgr().SwitchToPalette(Palette::Main);
        view().DeselectAll();
        view().GetRegion().Clear();
        view().GoToMeasure(measure);
        Pause();
        std::vector<NE::CChord*> chords = Chords();
        std::erase_if(chords, [&](auto* chord) { return chord->GetMeasureNumber() < measure; });
        if (index >= chords.size())
            return nullptr;
        view().BringIntoView(*chords[index]);
        if (trial.palette) {
            Take(trial.palette);
        } else {
            view().GetScore()->GetSelection().AddNotation(*chords[index]->GetFirstNoteHead());
            view().OnSelectionChanged();
        }
        Pause();
        return chords[index];
    }

    double Press(Qt::Key key)
    {
        return Measure([&] { QTest::keyClick(&view(), key, Qt::ControlModifier); });
    }

    double Measure(const std::function<void()>& act)
    {
        Pause();
        m_clock.Start();
        act();
        view().viewport()->update(); // also when the edit was refused
        return m_clock.WaitForPaint();
    }

    CPaintClock m_clock;
    const std::set<std::string> m_chosen; // none: all
};
}

int main(int argc, char** argv)
{
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    QTemporaryDir home; // the user's own settings stay out of it
    qputenv("SOLVIO_HOME", home.path().toUtf8());
    qputenv("SOLVIO_MIDI_CAPTURE", (home.path() + "/midi.txt").toUtf8());
    testing::InitGoogleTest(&argc, argv);
    CGuiApplication application(argc, argv);
    std::vector<std::string> files(argv + 1, argv + argc);
    const bool asSheets = std::erase(files, "as sheets");
    std::set<std::string> edits;
    std::erase_if(files, [&](const std::string& name) {
        return !std::filesystem::exists(name) && edits.insert(name).second;
    });
    if (files.empty()) {
        files.push_back((home.path() + "/big.mid").toStdString());
        const auto song = CBigSong::Write();
        WriteFile(files.back(), song.data(), song.size());
    }
    try {
        for (const std::string& file : files)
            CEditBench(edits).Run(file, asSheets);
        return 0;
    } catch (const std::exception& reason) {
        std::fprintf(stderr, "%s\n", reason.what());
    }
    return 1;
}
