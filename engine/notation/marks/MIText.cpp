#include "engine/notation/marks/MIText.h"

#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/engrave/marks/EngraveTextCell.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/values/ChordSymbol.h"
#include "engine/model/values/Error.h"
#include "engine/notation/marks/ChordName.h"
#include "engine/notation/marks/FreeText.h"

#include <algorithm>

namespace NE {
namespace {

// Four kinds of engraved objects have a text, with operations of the same names.
template <class Function>
auto WithEngrave(const CNotation& owner, Function function)
{
    CEngrave* engrave = owner.GetEngrave();
    if (auto* cell = As<CEngraveTextCell>(engrave))
        return function(*cell);
    if (auto* text = As<CEngraveFreeText>(engrave))
        return function(*text);
    if (auto* mark = As<CEngraveRehearsalMark>(engrave))
        return function(*mark);
    if (auto* text = As<CEngravePageText>(engrave))
        return function(*text);
    ENGINE_FAIL("Mitext");
}

int GetTransposition(const CNotation& owner)
{
    const auto* name = As<CChordName>(&owner);
    return name ? GetChordNameTransposition(*name->GetScore(), name->GetLocation().measure) : 0;
}
}

std::string CMIText::GetText() const
{
    const std::string text =
        WithEngrave(m_owner, [](auto& engrave) -> std::string { return engrave.GetText(); });
    const int fifths = GetTransposition(m_owner);
    return fifths ? TransposeChordName(text, fifths) : text;
}

void CMIText::SetText(CUndoManager* undo, const std::string& text)
{
    const auto* name = As<CChordName>(&m_owner);
    const std::string kept =
        name ? ReadTypedChordName(*name->GetScore(), name->GetLocation().measure, text) : text;
    WithEngrave(m_owner, [&](auto& engrave) { engrave.SetText(undo, kept); });
}

int CMIText::GetLineCount() const
{
    const std::string text = GetText();
    return 1 + static_cast<int>(std::count(text.begin(), text.end(), '\n'));
}

int CMIText::GetFontIndex() const
{
    const int own = WithEngrave(m_owner, [](auto& engrave) { return engrave.GetFontIndex(); });
    const CStaffArrangement* part = m_owner.GetStaffArrangement();
    return own || !part ? own : part->GetFontIndex(m_owner.GetFontRole());
}

CFontDescription CMIText::GetFontDescription() const
{
    const CStaffArrangement* part = m_owner.GetStaffArrangement();
    return part ? m_owner.GetFontManager()->ResolveFont(*part, GetFontIndex()) : CFontDescription();
}

void CMIText::SetFont(CUndoManager* undo, CFontDescription font)
{
    if (m_owner.IsKindOf(CSymbol::Class))
        font.face = "Tessivo";
    const int index = m_owner.GetFontManager()->FindOrAddTextFont(font);
    WithEngrave(m_owner, [&](auto& engrave) { engrave.SetFontIndex(undo, index); });
}

void CMIText::SetFontOfRole(CUndoManager* undo)
{
    WithEngrave(m_owner, [&](auto& engrave) {
        if (engrave.GetFontIndex())
            engrave.SetFontIndex(undo, 0);
    });
}

CMIText::Font CMIText::GetFont() const
{
    const CStaffArrangement* part = m_owner.GetStaffArrangement();
    if (!part)
        return { 0, 0 };
    return { m_owner.GetFontManager()->GetGlobalFontIndex(*part, GetFontIndex()),
             GetFontDescription().size };
}
}
