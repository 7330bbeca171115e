#include "engine/notation/SelectedNotationList.h"

#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/model/EngineHost.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/StaffRow.h"

#include <algorithm>
#include <utility>

namespace NE {

CNotation* CSelectedNotationList::GetFirstSelected() const
{
    for (const CNotationPtr& handle : m_handles)
        if (CNotation* object = handle.GetNotation())
            return object;
    return nullptr;
}

int CSelectedNotationList::GetSelectedCount() const
{
    return static_cast<int>(
        std::count_if(m_handles.begin(), m_handles.end(),
                      [](const CNotationPtr& handle) { return handle.GetNotation(); }));
}

void CSelectedNotationList::MarkChanged()
{
    static int last = 0;
    m_revision = ++last;
    if (!m_indices.empty())
        m_indices.clear();
}

static void Report(const CNotationPtr& handle, bool selected)
{
    if (const CNotation* object = handle.GetNotation())
        GetEngineHost().NotifySelectionChanged(*object, selected);
}

bool CSelectedNotationList::AddNotation(CNotation& object) { return AddPtr(CNotationPtr(object)); }

bool CSelectedNotationList::AddPtr(const CNotationPtr& handle)
{
    if (handle.IsEmpty() || !m_keys.insert(handle.GetKey()).second)
        return false;
    MarkChanged();
    m_handles.push_back(handle);
    const CNotation* object = handle.GetNotation();
    m_engraves.push_back(object ? object->GetEngrave() : nullptr);
    m_ticks.push_back(0);
    NoteTick(m_ticks.size() - 1);
    Show(handle, true);
    Report(handle, true);
    return true;
}

bool CSelectedNotationList::Remove(const CNotation& object) { return Remove(CNotationPtr(object)); }

bool CSelectedNotationList::Remove(const CNotationPtr& handle)
{
    if (!m_keys.erase(handle.GetKey()))
        return false;
    MarkChanged();
    // What is deselected one by one was mostly selected last.
    auto found = std::find(m_handles.rbegin(), m_handles.rend(), handle);
    Show(*found, false);
    Report(*found, false);
    Erase(static_cast<std::size_t>(m_handles.rend() - found) - 1);
    return true;
}

void CSelectedNotationList::Erase(std::size_t index)
{
    const auto place = static_cast<std::ptrdiff_t>(index);
    m_handles.erase(m_handles.begin() + place);
    m_engraves.erase(m_engraves.begin() + place);
    m_ticks.erase(m_ticks.begin() + place);
}

void CSelectedNotationList::RemoveAll()
{
    Replace({});
    chosenHeads.clear();
}

void CSelectedNotationList::Replace(const std::vector<CNotationPtr>& handles)
{
    MarkChanged();
    m_keys.clear();
    HideHighlights();
    for (const CNotationPtr& handle : m_handles)
        Report(handle, false);
    m_handles.clear();
    m_engraves.clear();
    m_ticks.clear();
    for (const CNotationPtr& handle : handles)
        AddPtr(handle);
}

// ---- After edits --------------------------------------------------------------------------------

void CSelectedNotationList::RefreshHighlights()
{
    MarkChanged();
    EraseEmptyHandles();
    for (std::size_t i = 0; i < m_handles.size(); ++i) {
        const CScore* score = m_handles[i].GetScore();
        if (score && score->due.IsSet(m_handles[i].GetKey().measure))
            continue; // nobody sees it yet
        const CNotation* object = m_handles[i].GetNotation();
        if (object || FindMoved(i)) {
            m_engraves[i] = m_handles[i].GetNotation()->GetEngrave();
            Show(m_handles[i], true);
        }
    }
}

void CSelectedNotationList::HideHighlights()
{
    for (const CNotationPtr& handle : m_handles)
        Show(handle, false);
}

static CNotation* FindShowing(CNotation& root, const CRuntimeClass& ofClass,
                              const CEngrave* engrave)
{
    CNotation* found = nullptr;
    ForEachDescendent<CNotation>(
        root,
        [&](CNotation& object) {
            const bool shows = object.IsExactly(ofClass) && object.GetEngrave() == engrave;
            found = shows ? &object : FindShowing(object, ofClass, engrave);
            return !found;
        },
        false);
    return found;
}

// An object that is no longer where it was may stand near by: with another pitch, in another voice, at
// another time. The engraved object behind it is the same.
bool CSelectedNotationList::FindMoved(std::size_t index)
{
    const CNotationKey& lost = m_handles[index].GetKey();
    const CScore* score = m_handles[index].GetScore();
    const CStaffRow* row = score && m_engraves[index] ? score->FindRow(lost.track) : nullptr;
    for (int n = lost.measure - 1; row && n <= lost.measure + 1; ++n) {
        CMeasure* measure = row->FindMeasure(n);
        if (!measure)
            continue;
        CNotation* found = FindShowing(*measure, *lost.notationClass, m_engraves[index]);
        CNotationKey key;
        if (found && found->GetKey(key) && !m_keys.contains(key)) {
            Rename(index, key);
            return true;
        }
    }
    // A note that is written in another voice has new pieces behind its ties.
    const bool isNote = score && lost.notationClass == &CNoteHead::Class;
    const CNoteHead* piece =
        isNote ? score->FindNoteHead(lost.track, lost.measure, lost.slice, lost.pitch, AnyVoice)
               : nullptr;
    CNotationKey key;
    if (!piece || !piece->GetKey(key) || m_keys.contains(key))
        return false;
    Rename(index, key);
    return true;
}

void CSelectedNotationList::Rename(std::size_t index, const CNotationKey& key)
{
    m_keys.erase(m_handles[index].GetKey());
    m_handles[index].SetKey(key);
    m_keys.insert(key);
    NoteTick(index);
}

// What stands at the end of a measure stays there.
static int TickOf(const CConductor& conductor, const CNotationKey& key)
{
    if (key.slice.IsAfterAll())
        return conductor.LocationToTicks(CLocation(key.measure + 1)) - 1;
    return conductor.LocationToTicks(
        CLocation(key.measure, key.slice.IsRealPosition() ? key.slice.ToUnits() : 0));
}

void CSelectedNotationList::NoteTick(std::size_t index)
{
    const CNotationKey& key = m_handles[index].GetKey();
    const CScore* score = m_handles[index].GetScore();
    const CConductor* conductor = score ? score->GetConductor() : nullptr;
    if (!conductor || key.measure == CNotationKey::NoMeasure)
        return;
    m_ticks[index] = TickOf(*conductor, key);
    m_songEnd = conductor->GetEndTick();
}

void CSelectedNotationList::FollowMusic(const CConductor& conductor)
{
    m_keys.clear();
    HideHighlights();
    MarkChanged();
    const int from = conductor.GetConductorMeasures().GetFirstShiftedTick();
    const int added = conductor.GetEndTick() - std::exchange(m_songEnd, conductor.GetEndTick());
    for (std::size_t i = 0; i < m_handles.size(); ++i) {
        CNotationPtr handle = std::exchange(m_handles[i], CNotationPtr());
        CNotationKey key = handle.GetKey();
        int tick = m_ticks[i];
        if (key.measure != CNotationKey::NoMeasure) {
            if (tick >= from) {
                tick += added;
                if (tick < from)
                    continue; // it went with its measure
            }
            const CLocation place = conductor.TicksToLocation(tick);
            key.measure = place.measure;
            if (key.slice.IsRealPosition() && key.slice.ToUnits() != place.slice.ToUnits())
                key.slice = CSlice(place.slice.numerator, CSlice::Whole, key.slice.offset);
        }
        if (handle.IsEmpty() || !m_keys.insert(key).second)
            continue;
        handle.SetKey(key);
        m_handles[i] = handle;
        m_ticks[i] = tick;
    }
    EraseEmptyHandles();
}

std::vector<std::size_t> CSelectedNotationList::TakeIndicesOf(const CEngrave* engrave)
{
    if (m_indices.empty())
        for (std::size_t i = 0; i < m_engraves.size(); ++i)
            m_indices[m_engraves[i]].push_back(i);
    const auto found = m_indices.find(engrave);
    return found == m_indices.end() ? std::vector<std::size_t>() : std::exchange(found->second, {});
}

void CSelectedNotationList::Follow(const CEngrave* old, const CEngrave* now,
                                   const CNotationKey& key)
{
    if (!old)
        return;
    for (const std::size_t i : TakeIndicesOf(old)) {
        std::vector<std::size_t>& ofNew = m_indices[now];
        if (!(m_handles[i].GetKey() == key) && m_keys.contains(key) &&
            (old == now || !ofNew.empty())) {
            // Another tied head stands for the note already. The handle is only emptied, so that
            // the indices of the others hold.
            m_keys.erase(m_handles[i].GetKey());
            Show(m_handles[i], false);
            m_handles[i] = CNotationPtr();
            m_engraves[i] = nullptr;
        } else {
            Rename(i, key);
            m_engraves[i] = now;
            ofNew.push_back(i);
        }
    }
}

void CSelectedNotationList::EraseEmptyHandles()
{
    std::size_t kept = 0;
    for (std::size_t i = 0; i < m_handles.size(); ++i) {
        if (m_handles[i].IsEmpty())
            continue;
        m_handles[kept] = m_handles[i];
        m_engraves[kept] = m_engraves[i];
        m_ticks[kept++] = m_ticks[i];
    }
    m_handles.resize(kept);
    m_engraves.resize(kept);
    m_ticks.resize(kept);
}

void CSelectedNotationList::Show(const CNotationPtr& handle, bool selected) const
{
    CNotation* object = handle.GetNotation();
    if (!object)
        return;
    if (object->IsKindOf(CSystem::Class) || object->IsKindOf(CStaff::Class))
        object->GetSystem()->MakeImpliedRests(); // blank measures, too, show that they are selected
    Highlight(*object, CNotation::Selected, selected);
    if (auto* head = As<CNoteHead>(object))
        ShowTieChain(*head, selected);
    else if (const auto* chord = As<CChord>(object))
        for (CNoteHead* each : CChain(chord->GetFirstNoteHead()))
            ShowTieChain(*each, selected);
}

// Edits work on the whole of a tied note, so all its heads are highlighted while one is selected.
void CSelectedNotationList::ShowTieChain(CNoteHead& head, bool selected) const
{
    if (!head.GetIncomingTie() && !head.GetOutgoingTie())
        return;
    CNoteHead* const first = head.GetFirstTiedNoteHead();
    for (CNoteHead* each = first; each && !selected; each = each->GetNextTiedNoteHead())
        selected = IsSelected(*each) || IsSelected(each->GetChord());
    for (CNoteHead* each = first; each; each = each->GetNextTiedNoteHead())
        each->ModifyStateFlags(CNotation::Selected, selected);
}
}
