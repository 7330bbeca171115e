#pragma once
#include "engine/engrave/marks/Engrave.h"

#include <cstdint>

namespace NE {
class CConductorMeasure;

// The barline at the end of a measure. Repeat dots are kept by the conductor measure.
class CEngraveBarline : public CEngrave
{
    OBJECT_CLASS(CEngraveBarline)

public:
    enum Style : std::uint16_t {
        Single,
        Double,
        End,
        Start,
        EndAndStart,
        Dotted,
        Dashed,
        Invisible
    };

    explicit CEngraveBarline(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    CEngraveBarline(CUndoManager* undo, CConductorMeasure* measure);
    CEngraveBarline(CUndoManager* undo, const CEngraveBarline& source, CConductorMeasure* measure);

    int GetBarlineStyle() const { return m_style; }
    void SetBarlineStyle(CUndoManager* undo, int style);
    // The next measure begins a new system.
    bool GetSystemBreakFlag() const { return m_systemBreak; }
    void SetSystemBreakFlag(CUndoManager* undo, bool on); // No command uses this.
    int GetSecondFlag() const { return m_secondFlag; }    // saved, but not used
    void SetSecondFlag(CUndoManager* undo, int value);    // No command uses this.

    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_style = Single;
    std::uint8_t m_systemBreak = 0;
    std::uint8_t m_secondFlag = 0;

    UNDO_STATE(CEngraveBarline, CEngrave, m_style, m_systemBreak, m_secondFlag)
};
}
