#pragma once
#include "Undo/src/UndoObj.h"
#include "engine/model/parts/FontDescription.h"

#include <array>
#include <optional>
#include <vector>

namespace NE {
class CLoadedParts;
class CSong;
class CStaffArrangement;

// What a font of a part is used for. Numbers without a name are kept in files and draw nothing.
enum FontRole {
    FontDefault = 0,
    FontMusic = 1, // its size is that of all music symbols
    FontLyrics = 2,
    FontSpellings = 3,
    FontTempo = 4,
    FontRehearsalMarks = 6,
    FontMeasureNumbers = 7,
    FontEndingNumbers = 10,
    FontInstrumentNames = 11,
    FontPageText = 12,
    FontFreeText = 13,
    FontChordNames = 14,
    FontOctaveLines = 16,
    FontSoundChanges = 17,
    FontPreviews = 18,
    FontRoleCount = 19
};

// One entry of a song's font table, as files have it.
class CSongFont : public CUndoObj
{
    OBJECT_CLASS(CSongFont)

public:
    CSongFont() = default;
    CSongFont(CUndoManager* undo, const CFontDescription& description)
        : CUndoObj(undo), description(description)
    {
    }
    void Serialize(CArchive& archive) override;

    CFontDescription description;
};

// The font table of a song. Texts and the font roles of parts name their fonts by index into it.
// Entries are never changed, and are removed only when the edit that added them is undone, so an
// index in the song always stays valid. A role gets another font by getting another index.
//
//     fonts->SetRoleFont(undo, part, FontLyrics, description);
//     dc.SelectTextFont(fonts->GetRoleGlobalFontIndex(part, FontLyrics));
class CSongFontManager : public CUndoObj
{
    OBJECT_CLASS(CSongFontManager)

public:
    static constexpr int NoSuchFont = 32001;
    using RoleIndexes = std::array<std::int32_t, FontRoleCount>;

    CSongFontManager() = default;
    explicit CSongFontManager(CSong* song) : m_song(song) {}
    // Gives a new song its fonts, and the part its default ones.
    void CreateDefaultFonts(CStaffArrangement& part);

    int GetCount() const { return static_cast<int>(m_fonts.size()); }
    const CFontDescription& GetFontDescription(int index) const;
    // The index of an equal entry; a new one when asked, else NoSuchFont.
    int FindOrAddFont(const CFontDescription& description, bool add = true, int first = 0);
    // The same for the font of a single text. Never returns 0, which for a text means the default
    // font of its kind.
    int FindOrAddTextFont(const CFontDescription& description)
    {
        return FindOrAddFont(description, true, 1);
    }
    // For texts copied from another song. 0, the default font, stays 0.
    int CopyFontIndexFrom(int index, const CSongFontManager& source);

    int GetRoleFontIndex(const CStaffArrangement& part, int role) const;
    // As the user set it, fields may be unset; resolved, as it is drawn.
    const CFontDescription& GetRoleFontDescription(const CStaffArrangement& part, int role) const;
    const CFontDescription& GetDefaultFontDescription(const CStaffArrangement& part) const;
    CFontDescription ResolveFont(const CStaffArrangement& part, int index) const;
    int GetMusicSize(const CStaffArrangement& part) const; // tenths of a point
    void SetRoleFont(CUndoManager* undo, CStaffArrangement& part, int role,
                     const CFontDescription& description);

    // What CNotateDC::SelectTextFont takes. NoSuchFont gives the part's default font.
    int GetGlobalFontIndex(const CStaffArrangement& part, int index) const;
    int GetRoleGlobalFontIndex(const CStaffArrangement& part, int role) const;
    int GetGlobalFontIndexOf(const CStaffArrangement& part, CFontDescription description) const;

    // Files before 484 keep one set of roles for the whole song here; the song's loader gives it to
    // every part. Those from 484 to 492 name a part instead.
    struct LegacyRoles
    {
        std::int32_t defaultIndex;
        RoleIndexes roles;
    };
    const std::optional<LegacyRoles>& GetLegacyRoles() const { return m_legacyRoles; }
    void SetLegacyRoles(const LegacyRoles& roles) { m_legacyRoles = roles; }

    void Serialize(CArchive& archive) override;
    void CheckLoaded(CLoadedParts& parts) const;
    void OnUndoableDelete(CUndoManager* undo) override;

private:
    void SerializeLegacyRoles(CArchive& archive);

    std::vector<CSongFont*> m_fonts;
    CSong* m_song = nullptr;
    std::optional<LegacyRoles> m_legacyRoles;
    CStaffArrangement* m_legacyArrangement = nullptr;

    UNDO_STATE(CSongFontManager, CUndoObj, m_fonts)
};
}
