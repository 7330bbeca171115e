#include "tools/TextDialogs.h"

#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/values/ChordSymbol.h"
#include "engine/notation/marks/ChordName.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/Form.h"
#include "platform/ui/TextEdit.h"
#include "view/BVView.h"

#include <QPainter>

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
    auto* edit = new CTextEdit(QString::fromStdString(text));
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
        DrawText(painter, rect, view, NE::CChordName::GetDisplayText(name), font);
    });
    return form.Ask() ? std::optional(name) : std::nullopt;
}
