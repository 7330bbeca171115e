#pragma once
#include "engine/notation/NotationPtr.h"

#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace NE {
class CChord;
class CConductor;
class CNoteHead;

// The selected objects of a score, in the order in which they were selected. It keeps handles, so
// the selection outlives engraving, and a copy of the list is all that an undo step needs. A note that
// an edit moves or gives another pitch stays selected, and so does a mark that is moved.
class CSelectedNotationList
{
public:
    const std::vector<CNotationPtr>& GetPtrs() const { return m_handles; }
    int GetSelectedCount() const; // of those that still exist
    bool IsEmpty() const { return !GetFirstSelected(); }
    CNotation* GetFirstSelected() const; // that still exists
    template <class T>
    std::vector<T*> Collect() const
    {
        std::vector<T*> found;
        for (const CNotationPtr& handle : m_handles)
            if (T* object = handle.Get<T>())
                found.push_back(object);
        return found;
    }

    // Returns a number that changes whenever the selection, or the objects that it refers to,
    // change: for callers that cache results. No two lists have the same number, unless they are
    // new.
    int GetRevision() const { return m_revision; }

    bool IsSelected(const CNotation& object) const { return IsSelected(CNotationPtr(object)); }
    bool IsSelected(const CNotationPtr& handle) const { return m_keys.count(handle.GetKey()) != 0; }
    // Objects without a key cannot be selected. False when nothing changed.
    bool AddNotation(CNotation& object);
    bool AddPtr(const CNotationPtr& handle);
    bool Remove(const CNotation& object);
    bool Remove(const CNotationPtr& handle);
    void RemoveAll();
    // The same selection in another form, as chords in place of their notes: chosenHeads stays.
    void Replace(const std::vector<CNotationPtr>& handles);

    // The heads that were selected before the selection was converted to their chords.
    std::unordered_set<CNotationKey> chosenHeads;
    // After engraving: the new objects are drawn as selected. Each layout does it.
    void RefreshHighlights();
    // After measures were inserted or removed, or barlines moved: moves the selection along with
    // its music. Call it while the notation still has the former measure numbers.
    void FollowMusic(const CConductor& conductor);
    // For edits that write a note or mark anew: the new one is selected in place of the old one.
    void Follow(const CEngrave* old, const CEngrave* now, const CNotationKey& key);

private:
    friend std::vector<CChord*> GetSelectedChords(const CSelectedNotationList&, bool);

    void MarkChanged();
    void Show(const CNotationPtr& handle, bool selected) const;
    void ShowTieChain(CNoteHead& head, bool selected) const;
    void Erase(std::size_t index);
    void HideHighlights();
    bool FindMoved(std::size_t index);
    void Rename(std::size_t index, const CNotationKey& key);
    void NoteTick(std::size_t index);
    std::vector<std::size_t> TakeIndicesOf(const CEngrave* engrave);
    void EraseEmptyHandles();

    int m_revision = 0;
    std::vector<CNotationPtr> m_handles;
    // The engraved object that each selected object showed when last seen. Only compared: it may
    // have been deleted.
    std::vector<const CEngrave*> m_engraves;
    // The indices in m_engraves, for an edit that follows many notes. Made by the first Follow
    // after each change of the selection.
    std::unordered_map<const CEngrave*, std::vector<std::size_t>> m_indices;
    std::vector<int> m_ticks; // where each stands in a song of that length
    int m_songEnd = 0;
    std::unordered_set<CNotationKey> m_keys;

    // The chords are cached, with and without rests, since some thirty buttons ask for them.
    struct CKnownChords
    {
        int revision = -1;
        std::uint64_t deletions = 0;
        std::vector<CChord*> chords;
    };
    mutable CKnownChords m_known[2];
};
}
