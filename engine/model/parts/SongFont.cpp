#include "engine/model/parts/SongFont.h"

#include "engine/model/LoadedParts.h"
#include "engine/model/Song.h"
#include "engine/model/parts/GlobalFontArray.h"
#include "engine/model/parts/StaffArrangement.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

namespace NE {
PERSISTENT_CLASS(CSongFont, CUndoObj, 513)
PERSISTENT_CLASS(CSongFontManager, CUndoObj, 513)

void CSongFont::Serialize(CArchive& ar) { description.Serialize(ar); }

void CSongFontManager::CreateDefaultFonts(CStaffArrangement& part)
{
    const CFontDescription text{
        .face = "Times New Roman", .size = 90, .weight = 500, .pitchAndFamily = FF_ROMAN | 4
    };
    const CFontDescription music{ .face = "Tessivo", .weight = 500 };
    SetRoleFont(nullptr, part, FontDefault, text);
    SetRoleFont(nullptr, part, FontMusic, music);
    for (int role = FontMusic + 1; role < FontRoleCount; ++role)
        SetRoleFont(nullptr, part, role, {}); // as the default font, now and later
}

// ---- The table ----------------------------------------------------------------------------------

// A damaged song may name a font that it lacks: that is the default font.
const CFontDescription& CSongFontManager::GetFontDescription(int index) const
{
    static const CFontDescription unset;
    return index >= 0 && index < GetCount() ? m_fonts[index]->description : unset;
}

int CSongFontManager::FindOrAddFont(const CFontDescription& description, bool add, int first)
{
    for (int i = first; i < GetCount(); ++i)
        if (m_fonts[i]->description == description)
            return i;
    if (!add)
        return NoSuchFont;
    CUndoManager* const undo = m_song ? m_song->GetUndoManager() : nullptr;
    RecordChange(undo);
    m_fonts.push_back(new CSongFont(undo, description));
    return GetCount() - 1;
}

int CSongFontManager::CopyFontIndexFrom(int index, const CSongFontManager& source)
{
    if (index == 0 || &source == this || index >= source.GetCount())
        return &source == this ? index : 0;
    return FindOrAddTextFont(source.GetFontDescription(index));
}

// ---- The roles of a part ------------------------------------------------------------------------

int CSongFontManager::GetRoleFontIndex(const CStaffArrangement& part, int role) const
{
    return part.GetFontIndex(role);
}

const CFontDescription& CSongFontManager::GetRoleFontDescription(const CStaffArrangement& part,
                                                                 int role) const
{
    return GetFontDescription(part.GetFontIndex(role));
}

const CFontDescription&
CSongFontManager::GetDefaultFontDescription(const CStaffArrangement& part) const
{
    return GetFontDescription(part.GetDefaultFontIndex());
}

void CSongFontManager::SetRoleFont(CUndoManager* undo, CStaffArrangement& part, int role,
                                   const CFontDescription& description)
{
    const int index = FindOrAddFont(description);
    const int sizeBefore = GetMusicSize(part);
    part.SetFontIndex(undo, role, index);
    if (role == FontDefault)
        part.SetDefaultFontIndex(undo, index);
    if (m_song && &part == m_song->GetCurrentStaffArrangement())
        m_song->KeepPageTextsInPlace(undo, sizeBefore);
}

CFontDescription CSongFontManager::ResolveFont(const CStaffArrangement& part, int index) const
{
    CFontDescription font = GetFontDescription(index);
    font.InheritUnsetFields(GetDefaultFontDescription(part));
    return font;
}

int CSongFontManager::GetMusicSize(const CStaffArrangement& part) const
{
    constexpr int Usual = 90;
    const int size = ResolveFont(part, part.GetFontIndex(FontMusic)).size;
    return size > 0 ? size : Usual;
}

int CSongFontManager::GetGlobalFontIndex(const CStaffArrangement& part, int index) const
{
    return CGlobalFontArray::FindOrAdd(ResolveFont(part, index));
}

int CSongFontManager::GetRoleGlobalFontIndex(const CStaffArrangement& part, int role) const
{
    return GetGlobalFontIndex(part, part.GetFontIndex(role));
}

int CSongFontManager::GetGlobalFontIndexOf(const CStaffArrangement& part,
                                           CFontDescription description) const
{
    description.InheritUnsetFields(GetDefaultFontDescription(part));
    return CGlobalFontArray::FindOrAdd(description);
}

// ---- The file -----------------------------------------------------------------------------------

void CSongFontManager::Serialize(CArchive& ar)
{
    m_fonts.resize(ar.Count(m_fonts.size()));
    for (CSongFont*& font : m_fonts) {
        ar.Ref(font);
        if (!font)
            throw CArchiveException(CArchiveException::BadData, "The font table has a gap");
    }
    ar.Ref(m_song);
    if (ar.Before(484))
        SerializeLegacyRoles(ar);
    else if (ar.Before(493))
        ar.Ref(m_legacyArrangement);
}

void CSongFontManager::CheckLoaded(CLoadedParts& parts) const
{
    for (const CSongFont* font : m_fonts)
        parts.Add(font);
}

// Files before 484 write out the description of each role, as far as the role existed.
void CSongFontManager::SerializeLegacyRoles(CArchive& ar)
{
    static constexpr int FirstVersions[FontRoleCount] = { 0, 0, 0, 0, 0,   0,   0,   0,   0,  0,
                                                          0, 0, 0, 0, 416, 420, 450, 451, 513 };
    const auto add = [&](const CFontDescription& description) {
        const int known = GetCount();
        const int index = FindOrAddFont(description);
        if (index == known)
            ar.Adopt(m_fonts[index]);
        return index;
    };
    const int unset = add({});
    LegacyRoles legacy = m_legacyRoles.value_or(LegacyRoles{ 0, {} });
    ar.UInt16(legacy.defaultIndex);
    const auto serialize = [&](int role) {
        CFontDescription description;
        if (ar.IsStoring())
            description = GetFontDescription(legacy.roles[role]);
        description.Serialize(ar);
        if (ar.IsLoading())
            legacy.roles[role] = add(description);
    };
    // Before 410 music had no role of its own: the others stand one place earlier.
    if (ar.IsLoading() && ar.Before(410))
        legacy.roles[FontMusic] = legacy.roles[FontMusic + 1] = unset;
    for (int role = 0; role < FontRoleCount; ++role) {
        if (ar.Version() < FirstVersions[role])
            legacy.roles[role] = ar.IsLoading() ? unset : legacy.roles[role];
        else if (role == 0 || ar.From(410))
            serialize(role);
        else if (role != FontMusic && role + 1 < FontRoleCount && (role != 13 || ar.From(407)))
            serialize(role + 1);
    }
    m_legacyRoles = legacy;
}

void CSongFontManager::OnUndoableDelete(CUndoManager* undo)
{
    for (CSongFont* font : m_fonts)
        font->DeleteUndoable(undo);
    m_fonts.clear();
}
}
