#include "tools/TextDialogs.h"

#include "engine/layout/drawing/NotateDC.h"
#include "engine/layout/drawing/SongFont.h"
#include "engine/notation/ChordSymbol.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/Form.h"
#include "res/font/Tessivo.h"
#include "tools/CommandPicture.h"
#include "view/BVView.h"

#include <QDialog>
#include <QListWidget>
#include <QPainter>
#include <QPlainTextEdit>

#include <algorithm>

// -- One symbol -------------------------------------------------------------------------------

// Groups of the font that stand for themselves in a score; the others are parts of signs.
static const char* const Categories[] = {
    "Navigation",  "Articulations", "Ornaments",     "Breath and pauses",
    "Dynamics",    "Accidentals",   "Quarter tones", "Tempo notes",
    "Rests",       "Clefs",         "Pedal",         "Note heads",
    "Chord names", "Feet",          "Accordion",     "Time signatures",
};

static int FindCategory(int code)
{
    const char* group = code > 0 && code < 256 ? tessivoGlyphs[code].group : nullptr;
    const auto found =
        std::find_if(std::begin(Categories), std::end(Categories),
                     [&](const char* name) { return group && !strcmp(name, group); });
    return found == std::end(Categories) ? 0 : int(found - std::begin(Categories));
}

static void ShowSymbols(QListWidget& list, const char* category)
{
    list.clear();
    for (int code = 0; code < 256; ++code) {
        const TessivoGlyph& glyph = tessivoGlyphs[code];
        if (!glyph.group || strcmp(glyph.group, category))
            continue;
        auto* item = new QListWidgetItem(MakeCommandPicture("#" + std::to_string(code)), "", &list);
        item->setData(Qt::UserRole, code);
        item->setToolTip(glyph.name);
        item->setData(Qt::AccessibleTextRole, glyph.name);
    }
}

std::optional<int> AskForSymbol(int present)
{
    int category = FindCategory(present), code = present;
    CForm form("Select Symbol");
    CForm::Texts names(std::begin(Categories), std::end(Categories));
    form.DropDown("Symbol category", category, names);

    auto* list = new QListWidget;
    list->setFlow(QListView::LeftToRight);
    list->setWrapping(true);
    list->setResizeMode(QListView::Adjust);
    list->setIconSize({ 51, 44 });
    list->setGridSize({ 60, 56 });
    list->setMinimumSize(380, 240);
    form.Widget("Symbol", list);
    form.Note([&] { return std::string(code ? tessivoGlyphs[code].name : ""); });

    int shown = -1;
    const auto show = [&] {
        if (std::exchange(shown, category) == category)
            return;
        const int wanted = code;
        ShowSymbols(*list, Categories[category]);
        int row = 0;
        for (int i = 0; i < list->count(); ++i)
            if (list->item(i)->data(Qt::UserRole).toInt() == wanted)
                row = i;
        list->setCurrentRow(row);
    };
    QObject::connect(list, &QListWidget::currentItemChanged, [&](QListWidgetItem* item) {
        if (item) {
            code = item->data(Qt::UserRole).toInt();
            form.Changed();
        }
    });
    QObject::connect(list, &QListWidget::itemDoubleClicked,
                     [list] { static_cast<QDialog*>(list->window())->accept(); });
    form.OnChange(show);
    show();
    if (!form.Ask())
        return {};
    return code;
}

// -- Texts with symbols -----------------------------------------------------------------------

static void DrawText(QPainter& painter, const QRect& rect, const CBVView& view,
                     const std::string& text, const NE::CFontDescription& font)
{
    constexpr int Dpi = 96, FullSize = 64;
    const int index =
        view.GetSong()->GetFonts().GetGlobalFontIndexOf(*view.GetStaffArrangement(), font);
    NE::CNotateDC dc(PaintingDC(painter, Dpi), view.GetScore()->GetMusicFontSize(), FullSize);
    const CRect ink = dc.GetMultiLineTextRect(0, 0, text, index, font.size);
    dc.DrawMultiLineText(dc.ToLogicalX(rect.center().x()) - ink.Width() / 2,
                         dc.ToLogicalY(rect.center().y()) - ink.Height() / 2, text, index,
                         font.size);
}

std::optional<std::string> AskForMixedText(const CBVView& view, const std::string& text,
                                           const NE::CFontDescription& font)
{
    constexpr int Height = 90;
    CForm form("Text and Symbols");
    auto* edit = new QPlainTextEdit(QString::fromStdString(text));
    edit->setTabChangesFocus(true);
    edit->setMaximumHeight(Height);
    QObject::connect(edit, &QPlainTextEdit::textChanged, [&form] { form.Changed(); });
    edit->moveCursor(QTextCursor::End);
    const auto get = [edit] { return edit->toPlainText().toStdString(); };
    form.Widget("Text", edit);
    int last = 37;
    form.Button("Insert a symbol...", [&] {
        const auto code = AskForSymbol(last);
        if (!code)
            return;
        last = *code;
        edit->insertPlainText(QString("\\%1").arg(last, 3, 10, QChar('0')));
        edit->setFocus();
    });
    form.Picture(Height, [&](QPainter& painter, const QRect& rect) {
        DrawText(painter, rect, view, get(), font);
    });
    return form.Ask() ? std::optional(get()) : std::nullopt;
}

std::optional<std::string> AskForChordName(const CBVView& view, const std::string& text,
                                           const NE::CFontDescription& font)
{
    constexpr int Height = 60;
    std::string name = text;
    CForm form("Chord Name");
    form.Text("Chord name", name);
    form.Picture(Height, [&](QPainter& painter, const QRect& rect) {
        DrawText(painter, rect, view, NE::GetChordNameDisplayText(name), font);
    });
    return form.Ask() ? std::optional(name) : std::nullopt;
}
