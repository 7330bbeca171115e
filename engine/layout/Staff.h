#pragma once
#include "engine/layout/BlockRegion.h"
#include "engine/notation/Cell.h"
#include "engine/notation/Notation.h"

#include <array>
#include <functional>
#include <memory>

namespace NE {
class CEvent;
class CAnnouncement;
class CEnding;
class CStaffDescription;
class CStaffRow;

// A staff in a system: the piece of a row of measures that the system shows, with its place on the
// page and the skylines that keep it clear of its neighbours.
class CStaff : public CNotation
{
    OBJECT_CLASS(CStaff)

public:
    CStaff(CSystem& system, CStaffRow& row);
    ~CStaff() override;

    CSystem& GetParentSystem() const { return m_system; }
    CStaffRow& GetRow() const { return m_row; }
    CStaffDescription& GetStaffDescription() const;
    bool IsConductor() const;
    bool IsShown() const { return !IsHidden(); }
    int GetLineCount() const;
    int GetFirstMeasureNumber() const; // of the system
    int GetLastMeasureNumber() const;
    using CNotation::GetMeasure;
    CMeasure* FindMeasure(int number) const; // null when blank or not in this system
    CMeasure* GetMeasure(int number) const;  // null only outside the system
    bool HasNotes() const;
    bool HasLyrics() const;
    CChildList<CEnding>& GetEndings() { return m_endings; }
    CChildList<CAnnouncement>& GetAnnouncements() { return m_announcements; }

    // ---- Geometry: y of the top line, in the system ---------------------------------------------
    int top = 0;
    int GetTop() const { return top; }
    int GetBottom(CNotateDC& dc) const; // the lowest line
    int GetBarlineBottom(CNotateDC& dc) const;

    // The events of one kind (a controller by its number, pitch bend, pressure, or the conductor's
    // tempo) as a step line over the staff, in the coordinates of the page. Commands show only the tempo.
    void DrawContinuousGraph(CNotateDC& dc, const CRuntimeClass& eventClass, int subtype = 0,
                             const std::function<bool(const CEvent&)>& isSelected = {}) const;

    // ---- Set by layout --------------------------------------------------------------------------
    std::array<int, CCell::Layers> layerOffset{}; // from the staff body
    int topExtent = 0, bottomExtent = 0;          // of all that it shows, from the top line
    // How much of the distance to the staff above can be given up if the system is too high.
    int spareAbove = 0;
    int betweenStaffOffset = 0; // for what hangs in the middle between two staves
    // A barline runs from a group's first staff to its last.
    bool startsBarlineGroup = true, endsBarlineGroup = true;
    // How far everything reaches above the top line, and below it. Kept only while its page is
    // being laid out.
    struct Outline
    {
        std::array<CBlockRegion, CCell::Layers> layerTop, layerBottom;
        CBlockRegion top, bottom;
        std::vector<CRect> freeTexts; // beyond words or other layers
        // Layers that the user wants further from the staff than they need to be.
        std::array<int, CCell::Layers> leastOffset{};
    };
    std::unique_ptr<Outline> outline;

    // ---- Moved by the user (in the song, for the current part) ----------------------------------
    int GetStoredOffset() const;
    void SetStoredOffset(CUndoManager* undo, int offset);
    bool HasDefaultOffset() const;
    void ResetStoredOffset(CUndoManager* undo);
    int GetSpacingAdjustment() const;
    void AddSpacingAdjustment(CUndoManager* undo, int delta); // No command uses this.

    std::string GetTypeName() const override { return "Staff"; }
    CNotation* GetParent() const override;
    CScore* GetScore() const override;
    CTrack* GetTrack() const override;
    int GetMeasureNumber() const override { return GetFirstMeasureNumber(); }
    CPoint GetOffset() const override { return { 0, top }; }
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    bool ContainsDescendents() const override { return false; }
    void AccumulateSide(CAccumulateSide&) const override {}
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override;
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

    // While layout handles are shown, staves are moved, all but the first.
    bool IsMovable() const override;
    CPoint GetHandlePosition(CNotateDC& dc, int handle) const override;
    void MoveBy(CUndoManager* undo, CNotateDC& dc, CSize distance, int handle) override;

    static constexpr int NameGap = 64; // right of the names

private:
    CSystem& m_system;
    CStaffRow& m_row;
    CChildList<CEnding> m_endings;
    CChildList<CAnnouncement> m_announcements;
};
}
