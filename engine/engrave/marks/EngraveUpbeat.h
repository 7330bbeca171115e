#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/model/values/Slice.h"

namespace NE {

// A record that some song files hold. It is kept as it is; nothing reads it.
class CEngraveUpbeat : public CEngrave
{
    OBJECT_CLASS(CEngraveUpbeat)

public:
    explicit CEngraveUpbeat(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    void Serialize(CArchive& archive) override;

private:
    std::uint16_t m_firstValue = 0;
    CSlice m_firstPosition = CSlice::Unset();
    std::uint16_t m_secondValue = 0;
    CSlice m_secondPosition = CSlice::Unset();
};
}
