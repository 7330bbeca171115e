#include "engine/model/conductor/PlayOrder.h"

#include "engine/model/conductor/Conductor.h"
#include "platform/core/Archive.h"

#include <utility>

namespace NE {

PERSISTENT_CLASS(CBranchInstruction, CUndoObj, 513)

void CBranchInstruction::Serialize(CArchive& ar)
{
    ar.Ref(next);
    ar.Int16(target);
    ar.Text(text);
}

namespace {

constexpr int MaximumPasses = 16;

int Index(BranchList which) { return which == BranchList::Computed ? 1 : 0; }

CBranchInstruction** LastLink(CBranchInstruction*& first)
{
    CBranchInstruction** link = &first;
    while (*link)
        link = &(*link)->next;
    return link;
}

// What ends a list without saying more than that the music goes on is left out. The owner of the
// list has been recorded.
void RemoveTrailingGoOn(CUndoManager* undo, CBranchInstruction*& first, int nextMeasure)
{
    CBranchInstruction** keepUpTo = &first;
    CBranchInstruction* holder = nullptr; // of that link
    for (CBranchInstruction* each = first; each; each = each->next) {
        if (each->target != nextMeasure) {
            keepUpTo = &each->next;
            holder = each;
        }
    }
    CBranchInstruction* dropped = *keepUpTo;
    if (!dropped)
        return;
    if (holder)
        holder->RecordChange(undo);
    *keepUpTo = nullptr;
    while (dropped)
        std::exchange(dropped, dropped->next)->DeleteUndoable(undo);
}

void DeleteList(CUndoManager* undo, CBranchInstruction*& first)
{
    while (first)
        std::exchange(first, first->next)->DeleteUndoable(undo);
}

bool SameTargets(const CBranchInstruction* a, const CBranchInstruction* b)
{
    for (; a && b; a = a->next, b = b->next) {
        if (a->target != b->target)
            return false;
    }
    return a == b;
}

// "go to ending #2"
std::string WithNumber(const char* text, int number) { return text + std::to_string(number); }

}

// Follows the repeat signs from the first measure to the last.
void CConductor::BuildBranchInstructions(CUndoManager* undo)
{
    ClearBranchInstructions(undo, BranchList::Computed);
    int repeatStart = 0;
    int firstEnding = -1;
    int passes = 0; // of the ending that we are in
    for (int i = 0; i < GetMeasureCount(); ++i) {
        const CConductorMeasure& measure = *GetConductorMeasure(i);
        if (measure.IsRepeatStart()) {
            repeatStart = i;
            passes = 0;
            firstEnding = -1;
        }
        if (const int mask = measure.GetEndingPasses()) {
            passes = mask;
            if (firstEnding < 0)
                firstEnding = i; // follows on directly
            else if (firstEnding > 0) {
                for (int pass = 1; pass <= MaximumPasses; ++pass) {
                    if (mask >> (pass - 1) & 1)
                        SetBranchInstruction(undo, BranchList::Computed, firstEnding - 1, pass, i,
                                             WithNumber("go to ending #", pass));
                }
            }
        }
        if (measure.IsRepeatEnd()) {
            if (!passes)
                AppendBranchInstruction(undo, BranchList::Computed, i, repeatStart,
                                        "single repeat");
            for (int pass = 1; pass <= MaximumPasses; ++pass) {
                if (passes >> (pass - 1) & 1)
                    AppendBranchInstruction(undo, BranchList::Computed, i, repeatStart,
                                            WithNumber("repeat at end of ending #", pass));
            }
            passes = 0;
        }
    }
    ResetBranchInstructions(undo, true);
}

void CConductor::SetBranchInstruction(CUndoManager* undo, BranchList which, int measure, int pass,
                                      int target, std::string text)
{
    CConductorMeasure& owner = *GetConductorMeasure(measure, undo, true);
    CBranchInstruction*& first = owner.m_branches[Index(which)];
    const int goOn = measure + 1;
    while (owner.GetBranchInstructionCount(which) < pass)
        AppendBranchInstruction(undo, which, measure, goOn, {});

    CBranchInstruction* instruction = first;
    for (int i = 1; i < pass; ++i)
        instruction = instruction->next;
    instruction->RecordChange(undo);
    instruction->target = target;
    instruction->text = std::move(text);

    if (which == BranchList::InEffect) {
        owner.RecordChange(undo);
        if (target == goOn && !instruction->next)
            RemoveTrailingGoOn(undo, first, goOn);
        owner.m_branchesEdited = !SameTargets(owner.m_branches[0], owner.m_branches[1]);
    }
}

void CConductor::AppendBranchInstruction(CUndoManager* undo, BranchList which, int measure,
                                         int target, std::string text)
{
    if (target < 0)
        return;
    CConductorMeasure& owner = *GetConductorMeasure(measure, undo, true);
    owner.RecordChange(undo);
    CBranchInstruction*& first = owner.m_branches[Index(which)];
    for (CBranchInstruction* each = first; each; each = each->next) {
        if (!each->next)
            each->RecordChange(undo);
    }
    *LastLink(first) = new CBranchInstruction(undo, target, std::move(text));
}

void CConductor::ClearBranchInstructions(CUndoManager* undo, BranchList which)
{
    for (int i = 0; i < GetMeasureCount(); ++i) {
        CConductorMeasure& measure = *GetConductorMeasure(i);
        CBranchInstruction*& first = measure.m_branches[Index(which)];
        if (first) {
            measure.RecordChange(undo);
            DeleteList(undo, first);
        }
    }
}

void CConductor::ResetBranchInstructions(CUndoManager* undo, bool skipEdited, int measure)
{
    const int first = measure < 0 ? 0 : measure;
    const int end = measure < 0 ? GetMeasureCount() : measure + 1;
    for (int i = first; i < end; ++i) {
        CConductorMeasure& owner = *GetConductorMeasure(i);
        if ((skipEdited && owner.m_branchesEdited) ||
            (!owner.m_branches[0] && !owner.m_branches[1]))
            continue;
        owner.RecordChange(undo);
        DeleteList(undo, owner.m_branches[0]);
        CBranchInstruction** link = &owner.m_branches[0];
        for (const CBranchInstruction* from = owner.m_branches[1]; from; from = from->next) {
            *link = new CBranchInstruction(undo, from->target, from->text);
            link = &(*link)->next;
        }
        owner.m_branchesEdited = false;
    }
}

const CBranchInstruction* CBranchWalker::NextBranchInstruction(CConductor& conductor, int measure)
{
    const CConductorMeasure& owner = *conductor.GetConductorMeasure(measure);
    const int count = owner.GetBranchInstructionCount(m_which);
    if (count == 0)
        return nullptr;
    const auto [passes, isFirstVisit] = m_passes.try_emplace(measure, 0);
    // The music went on from the measures before the start, or it would not have got there.
    for (int pass = 1; isFirstVisit && measure < m_startMeasure && pass <= count; ++pass) {
        if (owner.GetBranchInstruction(m_which, pass)->target == measure + 1)
            passes->second = pass;
    }
    return owner.GetBranchInstruction(m_which, ++passes->second);
}

const CBranchInstruction* CConductorMeasure::GetBranchInstruction(BranchList which, int pass) const
{
    const CBranchInstruction* instruction = m_branches[Index(which)];
    for (; instruction && pass > 1; --pass)
        instruction = instruction->next;
    return instruction;
}

int CConductorMeasure::GetBranchInstructionCount(BranchList which) const
{
    int count = 0;
    for (const CBranchInstruction* each = m_branches[Index(which)]; each; each = each->next)
        ++count;
    return count;
}

CPlayOrder CConductor::ListPlayOrder(BranchList which)
{
    CBranchWalker walker(0, which);
    CPlayOrder order;
    int segment = 0;
    for (int i = 0; i < GetMeasureCount();) {
        const CBranchInstruction* taken = walker.NextBranchInstruction(*this, i);
        if (!taken || taken->target == i + 1 || taken->target == CBranchInstruction::GoOn) {
            ++i;
            continue;
        }
        order.jumps.push_back({ segment, i, walker.GetPass(i), taken->target, taken->text });
        segment = i = order.finalTarget = taken->target;
    }
    return order;
}

void CConductor::RenumberBranchTargets(CUndoManager* undo, bool inserted, int first, int last)
{
    const int count = last - first + 1;
    for (int i = 0; i < GetMeasureCount(); ++i) {
        CConductorMeasure& owner = *GetConductorMeasure(i);
        bool changed = false;
        for (CBranchInstruction* each = owner.m_branches[0]; each; each = each->next) {
            if (each->target < first || each->target >= CBranchInstruction::GoOn - 1)
                continue;
            each->RecordChange(undo);
            if (inserted)
                each->target += count;
            else
                each->target = each->target > last ? each->target - count : i + 1;
            changed = true;
        }
        if (changed) {
            owner.RecordChange(undo);
            RemoveTrailingGoOn(undo, owner.m_branches[0], i + 1);
        }
    }
}

}
