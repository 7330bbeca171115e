#pragma once
#include "engine/layout/BlockRegion.h"
#include "engine/notation/Notation.h"

#include <cstdint>
#include <optional>

namespace NE {
class CChordCell;
class CNoteHead;

// The arc between two heads of one sounding note. It belongs to the measure of the first head; a
// tie over a barline has a second piece in the other measure, which draws its half when a system
// ends between them. Deleting either piece, or either head, deletes both pieces.
class CTie : public CNotation
{
    OBJECT_CLASS(CTie)

public:
    CTie(CNoteHead& from, CNoteHead& to);
    ~CTie() override;

    CNoteHead& GetFrom() const { return *m_from; }
    CNoteHead& GetTo() const { return *m_to; }
    bool IsContinuation() const { return m_main != nullptr; }
    CTie* GetContinuation() const { return m_continuation; }
    CTie* GetMain() { return m_main ? m_main : this; }

    // ---- The shape of the piece -----------------------------------------------------------------
    std::int16_t startX = 0, endX = 0; // from the slices of the heads
    std::int16_t yOffset = 0;          // from the baseline of its first head
    std::int16_t curvature = 0;        // height of the arc; positive: below the notes

    // Engraving chooses the side of both pieces, by the sign; layout gives each the shape, once measures
    // have their x.
    void SetCurvature(int curvature);
    bool IsBelow() const { return curvature > 0; }
    // A cache of the chords at both ends and of what stands in the tie's way there. The ties of one
    // chord are laid out one after the other, so it is measured again only when the chords differ.
    struct Room
    {
        const CChordCell *from = nullptr, *to = nullptr;
        CBlockRegion right, left;
    };
    void Layout(CNotateDC& dc, Room& room);
    void ForgetShape(); // keeps the side
    // Replaces this tie, which is deleted, by two ties that meet at the head. Returns the first.
    CTie* SplitAt(CNoteHead& head);
    bool IsSplitAcrossSystems() const;
    static constexpr int LengthIntoSystem = 96; // of the second piece

    std::string GetTypeName() const override { return "Tie"; }
    CNotation* GetParent() const override; // the measure
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    bool HitTest(CNotateDC& dc, CPoint point, CSize tolerance, CPoint position) const override;
    bool IntersectsRect(CNotateDC& dc, const CRect& rect, bool hit, CPoint position) const override;
    void Draw(CNotateDC& dc) override;
    CRect GetInvalidateRect(CNotateDC& dc) const override;       // of both pieces
    void ModifyStateFlags(std::uint32_t bits, bool on) override; // for both pieces
    void DeleteModelObject() override;                           // splits the note in two
    bool GetKey(CNotationKey& key) const override;               // of the note that it leads into

private:
    explicit CTie(CTie& main); // the continuation

    struct Ends // in the measure of the piece
    {
        int left, right;
    };
    int GetStep() const;
    std::optional<Ends> GetEnds() const; // none for a piece that is not drawn
    template <class Hits>
    bool IsHit(CNotateDC& dc, CPoint position, Hits hits) const;

    CNoteHead* m_from;
    CNoteHead* m_to;
    CTie* m_main = nullptr;
    CTie* m_continuation = nullptr;
};
}
