#include "view/Printing.h"

#include "app/CustomStatusBar.h"
#include "engine/engrave/EngraveSong.h"
#include "engine/layout/Page.h"
#include "engine/layout/PaperSize.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/EditSong.h"
#include "engine/model/Error.h"
#include "engine/model/Song.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "platform/graphics/Picture.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/Wnd.h"

#include <QDir>
#include <QPageSetupDialog>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <QPrinterInfo>

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

namespace {

constexpr int FullSize = 64;
constexpr int MillimetreTenths = 10;

// A score of its own, so that printing disturbs no window.
class CPrintedScore
{
public:
    explicit CPrintedScore(NE::CSong& song) : m_score(song)
    {
        song.SyncWithTracks(nullptr);
        const auto& hidden = song.GetCurrentStaffArrangement()->GetHiddenTypes();
        const auto [first, last] = song.GetViewRange();
        EngraveSong(m_score, m_score.GetMeasuringDC(),
                    { first, last, NE::CEngravingFilter(hidden) });
        m_score.StartLayout({ .pageView = true });
        m_score.LayOutAll();
    }

    int GetPageCount() const { return m_score.GetPageCount(); }
    int GetFirstNumber() const { return m_score.GetPageNumberRange().first; }
    int GetMusicFontSize() const { return m_score.GetMusicFontSize(); }
    void Draw(int page, NE::CNotateDC& dc) { DrawObjectAndDescendents(*m_score.GetPage(page), dc); }

private:
    NE::CScore m_score;
};

void SetSheet(QPrinter& printer, const NE::CStaffArrangement& part)
{
    const CSize sheet = NE::GetSheetSize(part);
    const QSizeF upright(std::min(sheet.cx, sheet.cy) / double(MillimetreTenths),
                         std::max(sheet.cx, sheet.cy) / double(MillimetreTenths));
    printer.setFullPage(true); // the layout has the margins
    printer.setPageLayout(QPageLayout(
        QPageSize(upright, QPageSize::Millimeter),
        sheet.cx > sheet.cy ? QPageLayout::Landscape : QPageLayout::Portrait, QMarginsF()));
}

bool PrintPages(CPrintedScore& score, QPrinter& printer, const std::vector<int>& pages)
{
    QPainter painter;
    if (pages.empty() || !painter.begin(&printer))
        return false;
    bool good = true;
    for (std::size_t i = 0; i < pages.size() && good; ++i) {
        if (i > 0)
            good = printer.newPage();
        NE::CNotateDC dc(PaintingDC(painter, printer.resolution(), true), score.GetMusicFontSize(),
                         FullSize);
        score.Draw(pages[i], dc);
    }
    return painter.end() && good && printer.printerState() != QPrinter::Error &&
           printer.printerState() != QPrinter::Aborted;
}

bool PrintToPdf(NE::CSong& song, CPrintedScore& score, const std::string& file)
{
    CPdf pdf(file, GetSheetSize(*song.GetCurrentStaffArrangement()), song.GetDisplayTitle());
    {
        NE::CNotateDC dc(pdf.DC(), score.GetMusicFontSize(), FullSize);
        for (int page = 0; page < score.GetPageCount(); ++page) {
            if (page > 0)
                pdf.NewPage();
            score.Draw(page, dc);
        }
    }
    return pdf.Close();
}

}

// What was asked for in the dialog, in the order of printing.
static std::vector<int> ChosenPages(const QPrinter& printer, const CPrintedScore& score)
{
    const int first = score.GetFirstNumber();
    const int last = first + score.GetPageCount() - 1;
    const bool range = printer.printRange() == QPrinter::PageRange;
    std::vector<int> pages;
    for (int number = range ? std::max(printer.fromPage(), first) : first;
         number <= (range ? std::min(printer.toPage(), last) : last); ++number)
        pages.push_back(number - first);
    if (printer.pageOrder() == QPrinter::LastPageFirst)
        std::reverse(pages.begin(), pages.end());
    const std::vector<int> once = pages;
    for (int copy = 1; copy < printer.copyCount() && !printer.supportsMultipleCopies(); ++copy)
        pages.insert(pages.end(), once.begin(), once.end());
    return pages;
}

static bool PrintCurrentPart(NE::CSong& song, QPrinter& printer, QWidget* parent, bool ask)
{
    std::optional<CWaitCursor> wait(std::in_place);
    SetSheet(printer, *song.GetCurrentStaffArrangement());
    printer.setDocName(QString::fromStdString(song.GetDisplayTitle()));
    CPrintedScore score(song);
    if (ask) {
        const int first = score.GetFirstNumber();
        const int last = first + score.GetPageCount() - 1;
        QPrintDialog dialog(&printer, parent);
        dialog.setMinMax(first, last);
        dialog.setFromTo(first, last);
        dialog.setPrintRange(QAbstractPrintDialog::AllPages);
        dialog.setOption(QAbstractPrintDialog::PrintSelection, false);
        wait.reset();
        if (dialog.exec() != QDialog::Accepted)
            return false;
        wait.emplace();
    }
    if (PrintPages(score, printer, ChosenPages(printer, score)))
        return true;
    wait.reset();
    AfxMessageBox("The score could not be printed.");
    return false;
}

void PrintWithDialog(NE::CSong& song, QWidget* parent)
{
    QPrinter printer(QPrinter::HighResolution);
    PrintCurrentPart(song, printer, parent, true);
}

void PrintParts(NE::CSong& song, const std::vector<NE::CStaffArrangement*>& parts, QWidget* parent)
{
    QPrinter printer(QPrinter::HighResolution);
    song.BeginTransaction("Print Parts"); // taken back at the end
    bool more = true;
    QString file;
    for (std::size_t i = 0; i < parts.size() && more; ++i) {
        song.SetCurrentStaffArrangement(song.GetUndoManager(), parts[i]);
        // A file for each part: "Quartet.pdf" gives "Quartet Viola.pdf" and so on.
        if (i == 1)
            file = printer.outputFileName();
        if (i > 0 && !file.isEmpty()) {
            const QFileInfo name(file);
            printer.setOutputFileName(
                name.dir().filePath(name.completeBaseName() + ' ' +
                                    QString::fromStdString(parts[i]->GetName()).replace('/', '-') +
                                    '.' + name.suffix()));
        }
        if (i > 0)
            printer.setPrintRange(QPrinter::AllPages);
        more = PrintCurrentPart(song, printer, parent, i == 0);
    }
    song.AbortTransaction();
}

// -- The page ---------------------------------------------------------------------------------

// The part's lengths are thousandths of an inch or of a centimetre.
static double MillimetresOf(const NE::CPageSetup& page, int length)
{
    return length * (page.inInches ? 0.0254 : 0.01);
}

bool ChoosePage(NE::CSong& song, const std::string& editName, QWidget* parent)
{
    constexpr int Portrait = 1, Landscape = 2;
    NE::CStaffArrangement& part = *song.GetCurrentStaffArrangement();
    NE::CPageSetup page = part.GetPageSetup();
    const auto millimetres = [&](int length) { return MillimetresOf(page, length); };

    QPrinter printer(QPrinter::HighResolution);
    const CSize sheet = GetSheetSize(part);
    const QSizeF upright(std::min(sheet.cx, sheet.cy) / double(MillimetreTenths),
                         std::max(sheet.cx, sheet.cy) / double(MillimetreTenths));
    const QMarginsF margins(millimetres(page.left), millimetres(page.top), millimetres(page.right),
                            millimetres(page.bottom));
    printer.setPageLayout(QPageLayout(QPageSize(upright, QPageSize::Millimeter),
                                      part.GetOrientation() == Landscape ? QPageLayout::Landscape
                                                                         : QPageLayout::Portrait,
                                      margins, QPageLayout::Millimeter));
    QPageSetupDialog dialog(&printer, parent);
    if (dialog.exec() != QDialog::Accepted)
        return false;

    const QPageLayout chosen = printer.pageLayout();
    const QSizeF size = chosen.pageSize().size(QPageSize::Millimeter) * MillimetreTenths;
    const QMarginsF now = chosen.margins(QPageLayout::Millimeter);
    // What the user did not touch keeps its exact length.
    const auto take = [&](std::int16_t& length, double before, double after) {
        if (std::abs(before - after) >= 0.1)
            length = std::int16_t(std::lround(after / millimetres(1)));
    };
    const int top = page.top;
    take(page.left, margins.left(), now.left());
    take(page.top, margins.top(), now.top());
    take(page.right, margins.right(), now.right());
    take(page.bottom, margins.bottom(), now.bottom());
    page.topOfFirstPage = std::int16_t(page.topOfFirstPage + page.top - top);

    const auto refusal = EditSong(song, editName, [&](CUndoManager* undo) {
        const CSize tenths(qRound(size.width()), qRound(size.height()));
        part.SetPaperSize(undo, NE::FindPaperNumber(tenths));
        part.SetOrientation(undo,
                            chosen.orientation() == QPageLayout::Landscape ? Landscape : Portrait);
        part.SetPageSetup(undo, page);
        song.MarkAllMeasuresForRelayout(undo);
    });
    if (refusal)
        ShowRefusal(*refusal);
    return !refusal;
}

bool PrintSong(NE::CSong& song, const std::string& printerName, const std::string& file,
               std::string& error)
{
    try {
        CPrintedScore score(song);
        if (printerName == "PDF") {
            if (file.empty())
                error = "the printer PDF needs the name of the file to write";
            else if (!PrintToPdf(song, score, file))
                error = "the file " + file + " cannot be written";
            return error.empty();
        }
        const QPrinterInfo info =
            printerName.empty() ? QPrinterInfo::defaultPrinter()
                                : QPrinterInfo::printerInfo(QString::fromStdString(printerName));
        if (info.isNull()) {
            error = printerName.empty() ? "there is no printer"
                                        : "there is no printer named " + printerName;
            return false;
        }
        QPrinter printer(info, QPrinter::HighResolution);
        SetSheet(printer, *song.GetCurrentStaffArrangement());
        printer.setDocName(QString::fromStdString(song.GetDisplayTitle()));
        std::vector<int> pages;
        for (int page = 0; page < score.GetPageCount(); ++page)
            pages.push_back(page);
        if (PrintPages(score, printer, pages))
            return true;
        error = "the printer refused";
    } catch (const NE::CNotationException& refusal) {
        error = refusal.what();
    }
    return false;
}
