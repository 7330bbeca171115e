#pragma once
#include "engine/notation/NotationPtr.h"
#include "platform/graphics/Geometry.h"

#include <optional>
#include <string>
#include <vector>

namespace NE {

// Dragging a notation object by one of its handles: the small squares that are drawn on selected
// objects. From the button's press to its release:
//
//     CNotationDrag drag;
//     if (drag.BeginMoveAtPoint(*object, dc, point, *page))     it hit a handle
//         drag.MoveTo(dc, point);                        as often as the pointer moves
//     if (const auto refusal = drag.EndMove(dc, point))  one step of undo: "Move Free Text"
//         ShowMessage(*refusal);
//
// An edit of the song is open during the drag: nobody else may edit it, and the object shows its
// new place at once. Cancelling rolls the edit back, and so does destroying a drag that was not
// ended.
//
// The object says whether and by which handles it can be dragged: see IsMovable and the functions
// after it in Notation.h.
class CNotationDrag
{
public:
    CNotationDrag() = default;
    ~CNotationDrag() { Cancel(); }
    CNotationDrag(const CNotationDrag&) = delete;
    CNotationDrag& operator=(const CNotationDrag&) = delete;

    // Points are absolute, in logical units. An object that goes on in other systems is taken by the
    // handles that it has on this page.
    bool BeginMoveAtPoint(CNotation& object, CNotateDC& dc, CPoint point, const CPage& page);
    // Drags an object that the last edit created, on the same mouse press. Its handle jumps to the
    // pointer, and creating and dragging are one undo step. The object stays level while the
    // pointer does.
    void BeginMoveOfNew(CNotation& object, CNotateDC& dc, int handle, CPoint point);
    // After BeginMoveAtPoint: these keep their distance from the object.
    void TakeAlong(std::vector<CNotationPtr> others) { m_others = std::move(others); }
    void MoveTo(CNotateDC& dc, CPoint point, bool straight = false);
    std::optional<std::string> EndMove(CNotateDC& dc, CPoint point); // why the song refused, if so
    void Cancel();

    bool IsActive() const { return m_active; }
    CNotation* GetNotation() const { return m_object.GetNotation(); }
    bool MovesSeveral() const { return m_active && !m_others.empty(); }
    int GetHandle() const { return m_handle; }
    CPoint GetHandlePosition() const { return m_current; } // absolute, top left

private:
    void Begin(const CNotationPtr& object, int handle, CPoint position, CPoint grab);

    bool m_active = false;
    CNotationPtr m_object;
    std::vector<CNotationPtr> m_others;
    int m_handle = 0;
    bool m_straight = false;
    CPoint m_grab;              // from the handle to the pointer
    CPoint m_current;           // the handle now
    std::optional<int> m_level; // of the pointer, for new objects
};

// Returns the distance by which an object dropped outside the sheet must be moved back onto it.
CSize GetWayOntoSheet(const CNotation& object, CNotateDC& dc);

CSize GetHandleSize(const CNotateDC& dc);
// The handle's square, absolute.
CRect GetHandleRect(const CNotation& object, CNotateDC& dc, int handle);
// Over everything else; what is selected has its handles filled.
void DrawHandle(const CNotation& object, CNotateDC& dc, int handle, bool filled);
}
