#pragma once
#include "Undo/src/UndoableList.h"
#include "engine/model/parts/HideTypesOfObjects.h"
#include "engine/model/parts/StaffDescription.h"

#include <array>
#include <cstdint>
#include <set>
#include <string>

namespace NE {
class CConductor;
class CListStaffArrangement;
class CNotateDC;
class CSong;
class CSongFontManager;
class CTrackList;

// The sheet, in thousandths of an inch or of a centimetre.
struct CPageSetup
{
    std::int32_t inInches = 1;
    std::int16_t topOfFirstPage = 750;
    std::int16_t top = 750;
    std::int16_t bottom = 500;
    std::int16_t left = 500;
    std::int16_t right = 500;
    std::int16_t gutter = 0;
    std::uint8_t gutterSide = 1;

    bool operator==(const CPageSetup&) const = default;
};

struct CInstrumentNames
{
    std::uint8_t mode = 0;
    // Window view: first and other systems; page view: first system of the first page, and others.
    std::array<std::int32_t, 4> options{ 0, 1, 0, 1 };

    bool operator==(const CInstrumentNames&) const = default;
};

// One way of showing and playing the song, called a part: its staves from top to bottom, and the page,
// sizes, fonts and hidden kinds of objects that go with them. The song has one that is current.
//
//     for (CStaffDescription* staff : arrangement->GetStaves()) ...
//     for (auto* s = a->GetFirstStaff(true); s; s = a->GetNextStaff(s, true)) ...    visible ones
class CStaffArrangement : public CUndoObj
{
    OBJECT_CLASS(CStaffArrangement)

public:
    static constexpr int FontRoles = 19;

    CStaffArrangement() = default;
    // Joins the end of the list, if there is one, with the host's defaults for the page.
    CStaffArrangement(CUndoManager* undo, CListStaffArrangement* list);

    CStaffArrangement* Duplicate(CUndoManager* undo, CListStaffArrangement* list);
    // Everything but name and staves. Fonts are found or added in this song's table when the source has
    // another one.
    void CopySettingsFrom(CUndoManager* undo, CStaffArrangement& source,
                          CSongFontManager* sourceFonts = nullptr);
    void Delete(CUndoManager* undo); // leaves its list
    void OnUndoableDelete(CUndoManager* undo) override;

    CListStaffArrangement* GetList() const { return m_list; }
    CSong* GetSong() const;

    // ---- Staves ---------------------------------------------------------------------------------
    const CUndoableList<CStaffDescription>& GetStaves() const { return m_staves; }
    CStaffDescription* AddStaff(CUndoManager* undo, CTrack* track, bool after = true,
                                CStaffDescription* neighbour = nullptr);
    void AddStavesForAllTracks(CUndoManager* undo, CTrackList& tracks);
    void RemoveStaff(CUndoManager* undo, CStaffDescription* staff);
    void RemoveAllStaves(CUndoManager* undo);
    // No command uses these two.
    void MoveStaff(CUndoManager* undo, CStaffDescription* staff, bool after,
                   CStaffDescription* neighbour);
    void MoveStaffRange(CUndoManager* undo, int first, int last, int target);

    CStaffDescription* GetFirstStaff(bool skipHidden = false) const;
    CStaffDescription* GetLastStaff(bool skipHidden = false) const;
    CStaffDescription* GetNextStaff(const CStaffDescription* staff, bool skipHidden = false) const;
    CStaffDescription* GetPreviousStaff(const CStaffDescription* staff,
                                        bool skipHidden = false) const;
    CStaffDescription* GetFirstVisibleStaff(bool skipConductor = false) const;
    CStaffDescription* GetLastVisibleStaff() const { return GetLastStaff(true); }
    // No command uses these two.
    CStaffDescription* GetStaffBelow(const CTrack* track, bool skipHidden) const;
    CStaffDescription* GetStaffAbove(const CTrack* track, bool skipHidden) const;
    CStaffDescription* FindStaffOfTrack(const CTrack* track) const;
    CStaffDescription* GetPlayAlongStaff() const;
    int GetStaffCount(bool withoutHidden = false, bool withoutConductor = false) const;
    bool HasVisibleTrackStaff() const; // not counting the conductor's
    bool HasPlayableStaff() const { return HasVisibleTrackStaff(); }
    CTrack* GetNeighbourTrack(const CTrack* track, bool below, bool skipHidden,
                              bool skipEmpty) const;
    bool IsTrackAbove(const CTrack* track, const CTrack* other) const;
    // Returns whether the staff of `between` lies between those of `top` and `bottom`, inclusive.
    bool CheckStaffOrder(const CTrack* top, const CTrack* between, const CTrack* bottom) const;
    std::set<const CTrack*> GetVisibleTracks() const; // without the conductor
    void SetStaffVisibilityForTracks(CUndoManager* undo, const std::set<const CTrack*>& tracks,
                                     bool keepConductor);
    // Returns whether there are staves of new tracks about which the user should be asked. Always
    // false for a part that does not take in new staves.
    bool CheckNewStaves() const;
    void ClearStaffReferences();

    // ---- Playback -------------------------------------------------------------------------------
    bool IsStaffSilent(const CStaffDescription* staff) const; // No command uses this.
    void ApplyPlaybackSettingsToTracks(CUndoManager* undo);
    void TogglePlayAlongStaff(CUndoManager* undo, CStaffDescription* staff);
    // The track's own melody track, else the one that carries the song's melody; null without notes.
    CTrack* FindMelodyTrack(CTrack* track = nullptr) const;

    // ---- Settings -------------------------------------------------------------------------------
    const std::string& GetName() const { return m_settings.name; }
    void SetName(CUndoManager* undo, std::string name, bool makeUnique = false);
    int GetOrientation() const { return m_settings.orientation; }
    void SetOrientation(CUndoManager* undo, int orientation);
    int GetPaperSize() const { return m_settings.paperSize; }
    void SetPaperSize(CUndoManager* undo, int size);
    const CPageSetup& GetPageSetup() const { return m_settings.page; }
    void SetPageSetup(CUndoManager* undo, const CPageSetup& page);
    // Converts the distances; nothing when the unit stays.
    void SetPageUnits(CUndoManager* undo, bool inInches); // No command uses this.
    int GetFirstPageNumber() const { return m_settings.firstPageNumber; }
    void SetFirstPageNumber(CUndoManager* undo, int number);
    // Written pitches of transposing instruments, or concert pitches as they sound.
    bool ShowsTransposedPitches() const { return m_settings.showsTransposedPitches; }
    void SetShowTransposedPitches(CUndoManager* undo, bool transposed);
    // Does the part take in staves of new tracks?
    bool TracksNewStaves() const { return m_settings.tracksNewStaves; }
    void SetNewStaffTracking(CUndoManager* undo, bool tracks);
    const CInstrumentNames& GetInstrumentNames() const { return m_settings.instrumentNames; }
    void SetInstrumentNameDisplay(CUndoManager* undo, int mode);
    void SetInstrumentNameOptions(CUndoManager* undo, const std::array<std::int32_t, 4>& options);
    // The widest name of a visible staff, in logical units.
    // No command uses GetInstrumentNameWidth.
    int GetInstrumentNameWidth(CSong& song, CNotateDC& dc, bool fullNames) const;
    const CHideTypesOfObjects& GetHiddenTypes() const { return m_settings.hiddenTypes; }
    void SetHiddenTypes(CUndoManager* undo, const CHideTypesOfObjects& types);
    int GetHorizontalSpacing() const { return m_settings.horizontalSpacing; } // percent
    void SetHorizontalSpacing(CUndoManager* undo, int percent);

    // Least distances: around a staff, and between two systems.
    struct StaffSizes
    {
        std::int16_t staff = 64, system = 96;
        bool operator==(const StaffSizes&) const = default;
    };
    StaffSizes GetStaffSizes() const { return m_settings.staffSizes; }
    void SetStaffSizes(CUndoManager* undo, StaffSizes sizes);
    // The most that vertical justification may add to those distances.
    static constexpr StaffSizes GetStaffSizeReferences() { return { 480, 960 }; }

    bool HasFixedSystemSpacing() const { return m_settings.fixedSystemSpacing; }
    int GetFixedSystemGap() const { return m_settings.fixedSystemGap; }
    int GetFixedStaffHeight() const; // of all visible staves together

    // ---- Fonts: indexes into the song's table ---------------------------------------------------
    int GetDefaultFontIndex() const { return m_settings.defaultFont; }
    void SetDefaultFontIndex(CUndoManager* undo, int index);
    int GetFontIndex(int role) const { return m_settings.roleFonts.at(role); }
    void SetFontIndex(CUndoManager* undo, int role, int index);
    // All fonts but the default one whose size is set.
    void ScaleRoleFonts(CUndoManager* undo, CSongFontManager& fonts, int oldSize, int newSize);

    // Gives the layout decisions of this part to another one.
    void RekeyLayoutItems(CUndoManager* undo, CStaffArrangement* newKey); // No command uses this.
    void CopyLayoutItemsTo(CUndoManager* undo, CStaffArrangement& other); // that has none yet

    void Serialize(CArchive& archive) override;

private:
    friend class CListStaffArrangement;
    friend class CSong;

    // Everything but name and staves that another part can take over.
    struct Settings
    {
        std::string name;
        CPageSetup page;
        std::int32_t orientation = 1;
        std::int32_t paperSize = 1;
        std::uint16_t firstPageNumber = 1;
        bool showsTransposedPitches = false;
        std::uint8_t tracksNewStaves = 1;
        CInstrumentNames instrumentNames;
        CHideTypesOfObjects hiddenTypes;
        std::int16_t horizontalSpacing = 100;
        StaffSizes staffSizes;
        std::uint8_t recordsSystemTops = 1;
        std::int16_t recordedSystemTop = 0;
        std::uint8_t fixedSystemSpacing = 0;
        std::int16_t fixedSystemGap = 192;
        std::int16_t defaultFont = 0;
        std::array<std::int32_t, FontRoles> roleFonts{};

        void UndoFields(CUndoFields& fields);
    };

    template <class T>
    void Set(CUndoManager* undo, T& member, T value); // and lays the score out anew
    void Relayout(CUndoManager* undo);
    void OnStaffChange(); // for the song's host
    template <class ConductorAction, class TrackAction>
    void ForEachLayoutItem(ConductorAction withConductor, TrackAction withTrack);
    void DeleteLayoutItems(CUndoManager* undo);
    CStaffDescription* Step(std::size_t index, int step, bool skipHidden) const;

    CListStaffArrangement* m_list = nullptr;
    CUndoableList<CStaffDescription> m_staves;
    Settings m_settings;

    UNDO_STATE(CStaffArrangement, CUndoObj, m_list, m_settings)
};

// The song's parts.
class CListStaffArrangement : public CUndoableList<CStaffArrangement>
{
public:
    explicit CListStaffArrangement(CSong* song) : m_song(song) {}

    CSong* GetSong() const { return m_song; }

    // Brings every part in line with the tracks: new tracks get staves, staves of deleted tracks go, and
    // parts that show nothing any more go too, but never the last one.
    void SyncWithTracks(CUndoManager* undo, CTrackList& tracks);

    CStaffArrangement* FindByName(const std::string& name,
                                  const CStaffArrangement* skip = nullptr) const;
    // The first other part that shows exactly these tracks.
    CStaffArrangement* FindArrangementForTracks(const std::set<const CTrack*>& tracks,
                                                const CStaffArrangement* skip = nullptr) const;
    // No command uses this.
    CStaffArrangement* FindArrangementLike(const CStaffArrangement& arrangement) const;

    // To one part, or to all of them when it is null.
    void SetOrientation(CUndoManager* undo, int orientation, CStaffArrangement* only = nullptr);
    void SetPaperSize(CUndoManager* undo, int size, CStaffArrangement* only = nullptr);
    void SetPageSetup(CUndoManager* undo, const CPageSetup& page,
                      CStaffArrangement* only = nullptr);
    // No command uses these two.
    void SetPageUnitsInAll(CUndoManager* undo, bool inInches, CStaffArrangement* only = nullptr);
    void SetHiddenTypes(CUndoManager* undo, const CHideTypesOfObjects& types,
                        CStaffArrangement* only = nullptr);

    void OnUndoableDelete(CUndoManager* undo) override;
    void Serialize(CArchive& archive) override;

private:
    template <class Setter>
    void ForEach(CStaffArrangement* only, Setter set);

    CSong* m_song;
};
}
