#pragma once
#include "Undo/src/UndoObj.h"

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace NE {
class CConductor;

// Repeats and endings in play order. A branch instruction says where playback continues at the end
// of a measure. A measure has one instruction for each time that playback gets there; once they are
// used up, playback goes on to the next measure. Each conductor measure holds two such lists: the
// computed list follows the repeat signs, and the list in effect is a copy of it unless the user
// has changed it. CConductor has the operations.
class CBranchInstruction : public CUndoObj
{
    OBJECT_CLASS(CBranchInstruction)

public:
    enum : int { GoOn = 16000, EndOfSong = 16001 }; // targets that are no measure

    CBranchInstruction() = default;
    CBranchInstruction(CUndoManager* undo, int target, std::string text)
        : CUndoObj(undo), target(target), text(std::move(text))
    {
    }

    CBranchInstruction* next = nullptr; // the list in the measure owns them all
    std::int32_t target = 0;            // index of the measure that follows, or a code above
    std::string text;                   // the reason, as shown to the user

    void Serialize(CArchive& archive) override;

private:
    UNDO_STATE(CBranchInstruction, CUndoObj, next, target, text)
};

enum class BranchList { InEffect, Computed };

// Counts how often one walk through the song has come to the end of each measure. A walker changes
// nothing in the song and points to nothing in it, so several can walk at once.
class CBranchWalker
{
public:
    explicit CBranchWalker(int startMeasure = 0, BranchList which = BranchList::InEffect)
        : m_startMeasure(startMeasure), m_which(which)
    {
    }

    // Returns where to go on at the end of the measure this time; null when its list is used up.
    const CBranchInstruction* NextBranchInstruction(CConductor& conductor, int measure);
    // Returns which instruction of the measure was taken last, from 1.
    int GetPass(int measure) const { return m_passes.at(measure); }

private:
    int m_startMeasure;
    BranchList m_which;
    std::map<int, int> m_passes; // by measure, for those that have instructions
};

// The song as it is played: segments of measures, each left by a jump.
struct CPlayOrder
{
    struct Jump
    {
        int segmentStart; // first measure of the segment
        int from;         // its last
        int pass;         // which instruction of that measure was taken, from 1
        int target;
        std::string text;
    };
    std::vector<Jump> jumps;
    int finalTarget = 0; // from here to the end of the song
};
}
