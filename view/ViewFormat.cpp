#include "view/ScoreEdit.h"

#include "app/BVApp.h"
#include "app/BVDoc.h"
#include "app/MainFrame.h"
#include "app/Settings.h"
#include "engine/layout/NewSongPages.h"
#include "engine/layout/Page.h"
#include "engine/model/Conductor.h"
#include "engine/model/Song.h"
#include "platform/ui/Dialog.h"
#include "platform/ui/MessageBox.h"
#include "view/Printing.h"

#include <QListWidget>
#include <QSpinBox>

#include <algorithm>

// What the score shows of its song, and on what paper.

// -- Measures ---------------------------------------------------------------------------------

// Measures are counted from 0 here, and the last one is a real one.
static NE::CSong::Range GetViewedMeasures(const NE::CSong& song)
{
    const int last = song.GetConductor()->GetMeasureCount() - 1;
    const auto range = song.GetViewRange();
    return { std::clamp(range.first, 0, std::max(last, 0)), std::min(range.last, last) };
}

static void AskForMeasureRange(CBVView& view)
{
    enum { From = 1, To = 2, All = 3 };
    class CRangeDlg : public CDialog
    {
    public:
        explicit CRangeDlg(NE::CSong::Range all) : CDialog(2304), m_all(all)
        {
            for (unsigned id : { From, To })
                Item<QSpinBox>(id)->setRange(all.first, all.last);
        }
        void OnItem(unsigned id) override
        {
            if (id != All)
                return;
            SetNumber(From, m_all.first);
            SetNumber(To, m_all.last);
        }

    private:
        const NE::CSong::Range m_all;
    };

    NE::CSong& song = *view.GetSong();
    const int number = song.GetFirstMeasureNumber();
    const auto [first, last] = GetViewedMeasures(song);
    CRangeDlg dialog(song.GetMeasureNumberRange());
    dialog.SetNumber(To, number + last);
    dialog.SetNumber(From, number + first);
    if (dialog.DoModal() != IDOK)
        return;
    const auto [start, end] =
        std::minmax({ dialog.GetNumber(From) - number, dialog.GetNumber(To) - number });
    view.Edit("View Range of Measures", [&, start = start, end = end](CUndoManager* undo) {
        song.SetViewRangeStart(undo, start);
        const bool toTheEnd = end == song.GetConductor()->GetMeasureCount() - 1;
        song.SetViewRangeEnd(undo, toTheEnd ? NE::CSong::ToTheEnd : end);
    });
}

static std::string MeasureRangeText(CBVView& view)
{
    const auto [first, last] = GetViewedMeasures(*view.GetSong());
    const auto all = view.GetSong()->GetMeasureNumberRange();
    const auto text = [](int a, int b) { return std::to_string(a) + " to " + std::to_string(b); };
    const std::string shown = text(all.first + first, all.first + last);
    return all.first == 1
               ? "&View Measures " + shown + " of " + std::to_string(all.last) + "..."
               : "&View Measures (" + shown + ") of (" + text(all.first, all.last) + ")...";
}

static void AskForMeasureNumbers(CBVView& view)
{
    enum { AtLines = 1, Every = 2, None = 3, Interval = 4, First = 5 };
    class CNumbersDlg : public CDialog
    {
    public:
        CNumbersDlg() : CDialog(2305) {}
        void OnItem(unsigned id) override
        {
            if (id == Interval)
                SetChecked(Every);
        }
    };
    NE::CSong& song = *view.GetSong();
    const auto numbering = song.GetMeasureNumbering();
    CNumbersDlg dialog;
    dialog.SetNumber(Interval, numbering.interval > 0 ? numbering.interval : 5);
    dialog.SetChecked(numbering.mode == 0 ? AtLines : numbering.interval > 0 ? Every : None);
    dialog.SetNumber(First, song.GetFirstMeasureNumber());
    if (dialog.DoModal() != IDOK)
        return;
    const int mode = dialog.IsChecked(AtLines) ? 0 : 1;
    const int interval = dialog.IsChecked(None) ? 0 : dialog.GetNumber(Interval);
    view.Edit("Measure Numbers", [&](CUndoManager* undo) {
        song.SetMeasureNumbering(undo, mode, interval);
        song.SetFirstMeasureNumber(undo, dialog.GetNumber(First));
    });
    Setting::DoesEveryNthMeasureNumbering.Set(mode); // for the next MIDI file
    Setting::EveryNthMeasureNumbering.Set(interval);
}

// -- Title ------------------------------------------------------------------------------------

static void AskForTitle(CBVView& view)
{
    constexpr unsigned Title = 1;
    static constexpr struct
    {
        unsigned field;
        NE::SongText text;
    } Names[] = {
        { 2, NE::SongText::MusicAuthor },      { 3, NE::SongText::Arranger },
        { 4, NE::SongText::Lyricist },         { 5, NE::SongText::Copyright },
        { 6, NE::SongText::OtherInformation },
    };
    NE::CSong& song = *view.GetSong();
    CDialog dialog(2307);
    dialog.SetText(Title, song.GetDisplayTitle());
    for (const auto& name : Names)
        dialog.SetText(name.field, song.GetText(name.text));
    if (dialog.DoModal() != IDOK)
        return;
    view.Edit("Song Title and Authors", [&](CUndoManager* undo) {
        if (dialog.GetText(Title) != song.GetDisplayTitle()) {
            song.importedTexts[NE::CSong::HeaderText1].clear(); // it would go before the title
            song.SetTitle(undo, dialog.GetText(Title));
        }
        for (const auto& name : Names) {
            const std::string before = song.GetText(name.text);
            if (dialog.GetText(name.field) == before)
                continue;
            song.SetText(undo, name.text, dialog.GetText(name.field));
            ShowChangedSongText(song, name.text, before);
        }
        song.MarkAllMeasuresForRelayout(undo);
    });
}

// -- Drawn anew -------------------------------------------------------------------------------

static void RefreshPage(CBVView& view)
{
    CWaitCursor wait;
    if (const NE::CPage* page = view.GetCurrentPage())
        view.GetSong()->GetConductor()->MarkMeasuresForEngravingInAllTracks(
            nullptr, page->GetFirstMeasureNumber(), page->GetLastMeasureNumber());
    view.GetDocument()->UpdateAllViews(nullptr, HintEngrave);
}

static void RefreshScore(CBVView& view)
{
    CWaitCursor wait;
    view.GetSong()->MarkAllMeasuresForEngraving(nullptr);
    view.GetDocument()->UpdateAllViews(nullptr, HintEngrave);
}

// -- Paper ------------------------------------------------------------------------------------

static void AskForPage(CBVView& view)
{
    view.SetPageView(true); // where its result shows
    ChoosePage(*view.GetSong(), "Page Setup", &view);
}

static void Print(CBVView& view)
{
    view.isPrinting = true;
    PrintWithDialog(*view.GetSong(), &view);
    view.isPrinting = false;
}

static void AskForPartsAndPrint(CBVView& view)
{
    enum { Parts = 1, SelectAll = 1561, UnselectAll = 1562 };
    class CPrintPartsDlg : public CDialog
    {
    public:
        CPrintPartsDlg() : CDialog(2133) {}
        void OnItem(unsigned id) override
        {
            if (id == SelectAll)
                Item<QListWidget>(Parts)->selectAll();
            else if (id == UnselectAll)
                Item<QListWidget>(Parts)->clearSelection();
        }
    };

    std::vector<NE::CStaffArrangement*> parts;
    CPrintPartsDlg dialog;
    auto* list = dialog.Item<QListWidget>(Parts);
    for (NE::CStaffArrangement* part : view.GetSong()->GetStaffArrangements()) {
        if (part->GetName().empty())
            continue;
        parts.push_back(part);
        list->addItem(QString::fromStdString(part->GetName()));
    }
    list->selectAll();
    if (dialog.DoModal() != IDOK)
        return;
    std::vector<NE::CStaffArrangement*> chosen;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        if (list->item(int(i))->isSelected())
            chosen.push_back(parts[i]);
    }
    if (chosen.empty())
        return;
    view.isPrinting = true;
    PrintParts(*view.GetSong(), chosen, &view);
    view.isPrinting = false;
}

// -- Commands ---------------------------------------------------------------------------------

static const CCommands commands = {
    { .name = "ViewMeasureRange",
      .id = 35364,
      .text = "&View measure range...",
      .letters = "qvm",
      .status = "Show and print only some of the measures",
      .run = AskForMeasureRange,
      .enabled = NeedsPages,
      .label = MeasureRangeText },
    { .name = "MeasureNumbers",
      .id = 42395,
      .text = "Measure &numbers...",
      .letters = "qmn",
      .status = "Choose which measures show their number, and where counting begins",
      .run = AskForMeasureNumbers,
      .enabled = NeedsPages },
    { .name = "SongTitle",
      .id = 42831,
      .text = "Song title and a&uthors...",
      .status = "Change the title and the names that the first page shows",
      .run = AskForTitle,
      .enabled = NeedsPages },
    { .name = "RefreshPage",
      .id = 42988,
      .text = "Refresh current &page",
      .status = "Engrave the music on this page anew",
      .run = RefreshPage,
      .enabled = NeedsPages },
    { .name = "RefreshScore",
      .id = 42989,
      .text = "Refresh entire &score",
      .status = "Engrave all the music anew",
      .run = RefreshScore,
      .enabled = NeedsPages },
    { .name = "PageSetup",
      .id = 57605,
      .text = "&Page setup...",
      .letters = "qpgs",
      .status = "Choose paper, orientation and margins",
      .run = AskForPage,
      .enabled = NeedsPages },
    { .name = "PrintSetup",
      .id = 57606,
      .text = "P&rint setup...",
      .letters = "qps",
      .status = "Choose paper, orientation and margins",
      .run =
          [](CBVView& view) { ChoosePage(*view.GetSong(), "Paper Size and Orientation", &view); },
      .enabled = NeedsPages },
    { .name = "Print",
      .id = 57607,
      .text = "&Print...",
      .keys = "Ctrl+P",
      .status = "Print pages of this song, or make a PDF file of them",
      .run = Print,
      .enabled = NeedsPages },
    { .name = "PrintParts",
      .id = 43046,
      .text = "Print parts...",
      .status = "Print several parts one after the other",
      .run = AskForPartsAndPrint,
      .enabled =
          [](CBVView& view) {
              return NeedsPages(view) && view.GetSong()->GetStaffArrangements().Size() > 1;
          } },
};
