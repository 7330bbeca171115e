#include "view/Printing.h"

#include "engine/engrave/Engsong.h"
#include "engine/layout/Page.h"
#include "engine/layout/Papersiz.h"
#include "engine/layout/notatedc.h"
#include "engine/model/Error.h"
#include "engine/model/Song.h"
#include "engine/notation/Notwalk.h"
#include "engine/notation/Score.h"
#include "platform/graphics/Picture.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/Dialog.h"
#include "platform/ui/MessageBox.h"

#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <QPrinterInfo>

#include <algorithm>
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
        EngraveSong(m_score, m_score.GetMeasuringDC(), { .filter = NE::CEngravingFilter(hidden) });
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
    printer.setPageLayout(QPageLayout(QPageSize(upright, QPageSize::Millimeter),
                                      sheet.cx > sheet.cy ? QPageLayout::Landscape
                                                          : QPageLayout::Portrait,
                                      QMarginsF()));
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
    return painter.end() && good && printer.printerState() != QPrinter::Error
           && printer.printerState() != QPrinter::Aborted;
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

void PrintWithDialog(NE::CSong& song, QWidget* parent)
{
    QPrinter printer(QPrinter::HighResolution);
    SetSheet(printer, *song.GetCurrentStaffArrangement());
    printer.setDocName(QString::fromStdString(song.GetDisplayTitle()));
    CPrintedScore score(song);
    const int first = score.GetFirstNumber();
    const int last = first + score.GetPageCount() - 1;
    QPrintDialog dialog(&printer, parent);
    dialog.setMinMax(first, last);
    dialog.setOption(QAbstractPrintDialog::PrintSelection, false);
    if (dialog.exec() != QDialog::Accepted)
        return;

    const bool range = printer.printRange() == QPrinter::PageRange;
    std::vector<int> pages;
    for (int number = range ? std::max(printer.fromPage(), first) : first;
         number <= (range ? std::min(printer.toPage(), last) : last); ++number)
        pages.push_back(number - first);
    CWaitCursor wait;
    if (!PrintPages(score, printer, pages))
        AfxMessageBox("The score could not be printed.");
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
        const QPrinterInfo info = printerName.empty()
                                      ? QPrinterInfo::defaultPrinter()
                                      : QPrinterInfo::printerInfo(QString::fromStdString(printerName));
        if (info.isNull()) {
            error = printerName.empty() ? "there is no printer" : "there is no printer named " + printerName;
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
    } catch (const NE::CNotationException&) {
        error = NE::GetLastWarning().text;
    }
    return false;
}
