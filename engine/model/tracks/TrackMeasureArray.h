#pragma once
#include "Undo/src/UndoObj.h"
#include "engine/model/values/MusicDefinitions.h"

#include <cstdint>
#include <vector>

namespace NE {
class CLoadedParts;
class CTrack;
class CTrackMeasure;

// The clef and the keys in force at the start of a measure.
struct CMeasureStart
{
    ClefCode clef = ClefTreble;
    std::int8_t concertFifths = 0; // keys as CKeyDef::FromFifths takes them
    std::int8_t writtenFifths = 0; // as the instrument reads it
    bool showsKey = true;

    CKeyDef GetConcertKey() const { return CKeyDef::FromFifths(concertFifths); }
    CKeyDef GetWrittenKey() const { return CKeyDef::FromFifths(writtenFifths); }
    void SetKeys(const CKeyDef& concert, const CKeyDef& written);
    // Setting the concert key also sets the written key, unless the new key is only another
    // spelling of the same scale. Setting the written key changes nothing else.
    void SetKey(const CKeyDef& key, bool concert, int transposition);
    friend bool operator==(const CMeasureStart&, const CMeasureStart&) = default;
};

// One dirty flag for each measure of a track, as a bit set. Setting all flags and Any() are cheap.
class CMeasureMarks
{
public:
    void Insert(int index, int count) { Shift(index, count); } // the new flags are clear
    void Remove(int index, int count) { Shift(index, -count); }
    void ResizeTo(int size);
    void Set(int index);
    void Clear(int index);
    void SetRange(int first, int last);                 // clipped to the existing measures
    void Add(const CMeasureMarks& other, int from = 0); // clipped as well
    void ClearAll();
    bool IsSet(int index) const
    {
        return index >= 0 && index < m_size && (m_words[index / 64] >> (index % 64) & 1);
    }
    bool Any() const { return m_count > 0; }
    int FindFrom(int index) const;    // the first marked measure from `index` on, or -1
    int FindEndFrom(int index) const; // the first unmarked measure from `index` on, or the size

private:
    void Shift(int index, int delta);

    std::vector<std::uint64_t> m_words;
    int m_size = 0;
    int m_count = 0;
};

// Measures were inserted or removed at `index`, so the measures after them have new numbers.
struct CMeasureMove
{
    int index;
    int count;       // negative for a removal
    bool keepsMusic; // the later measures are unchanged, so their notation can be renumbered
    bool operator==(const CMeasureMove&) const = default;
};

// The measures of one track. A measure in which nothing was ever written is "blank": it has no
// object, and its clef and keys are packed into the slot of the pointer. GetAt creates the object.
//
//     for (int i = 0; i < measures.Size(); ++i)
//         if (CTrackMeasure* measure = measures.Find(i)) ...       what holds something
//     measures.GetAt(i)->GetSliceAt(...)                           to write there
class CTrackMeasureArray : public CUndoObj
{
    OBJECT_CLASS(CTrackMeasureArray)

public:
    CTrackMeasureArray() = default;
    explicit CTrackMeasureArray(CTrack* track) : m_track(track) {}
    void Serialize(CArchive& archive) override;

    CTrack* GetTrack() const { return m_track; }
    int Size() const { return static_cast<int>(m_slots.size()); }
    bool IsBlank(int index) const { return m_slots[index].IsBlank(); }
    // Null for a blank measure and outside the array.
    CTrackMeasure* Find(int index) const
    {
        return index >= 0 && index < Size() ? m_slots[index].GetMeasure() : nullptr;
    }
    // Null outside the array only.
    CTrackMeasure* GetAt(int index);
    CMeasureStart GetStart(int index) const;
    // Returns the clef and keys for a new measure after that one.
    CMeasureStart GetStartAfter(int index) const;

    // Applies `change` to the clef and keys of each measure in the range. Returns the first measure
    // that changed, or -1. Blank measures stay blank. `change` must give equal results for equal
    // starts, because its last result is reused.
    template <class Change>
    int ChangeStarts(CUndoManager* undo, int first, int last, Change change)
    {
        CMeasureStart from, to;
        change(to);
        const auto changed = [&](const CMeasureStart& start) -> const CMeasureStart& {
            if (!(start == from)) {
                from = to = start;
                change(to);
            }
            return to;
        };
        for (; first <= last; ++first)
            if (const CMeasureStart start = m_slots[first].GetStart(); !(changed(start) == start))
                break;
        if (first > last)
            return -1;
        const std::vector<CMeasureStart> former = BeginStartChange(undo, first, last);
        for (int i = first; i <= last; ++i)
            SetStart(i, changed(former[i - first]));
        return first;
    }

    // These renumber the measures from `index` on; the caller must correct the locations that their
    // notes hold. Pass `keepsMusic` if nothing else happens to those measures: they are then not
    // engraved again.
    void InsertBlank(CUndoManager* undo, int index, int count, const CMeasureStart& start,
                     bool keepsMusic = false);
    void Remove(CUndoManager* undo, int index, int count, bool keepsMusic = false);
    // Replaces `count` measures, whose slices have been moved elsewhere, by blank measures with
    // these starts.
    void ReplaceByBlank(CUndoManager* undo, int index, int count,
                        const std::vector<CMeasureStart>& starts);

    // While a CFilling exists, putting slices into the new measures `first` to `last` is not
    // recorded for undo. That is safe because undo removes these measures and restores the slices
    // anyway. Everything else that is put into them is recorded.
    class CFilling
    {
    public:
        CFilling(CTrackMeasureArray& array, int first, int last) : m_array(array)
        {
            array.m_fillFirst = first;
            array.m_fillLast = last;
        }
        ~CFilling() { m_array.m_fillLast = -1; }
        CFilling(const CFilling&) = delete;
        CFilling& operator=(const CFilling&) = delete;

    private:
        CTrackMeasureArray& m_array;
    };
    bool IsBeingFilled(int index) const { return index <= m_fillLast && index >= m_fillFirst; }

    // ---- Dirty flags ----------------------------------------------------------------------------
    // Undo does not restore these flags; it sets them for the measures that it changes.
    CMeasureMarks& NeedEngraving() { return m_needEngraving; }
    const CMeasureMarks& NeedEngraving() const { return m_needEngraving; }
    CMeasureMarks& Changed() { return m_changed; }                  // to be validated by the commit
    void MarkForEngraving(CUndoManager* undo, int first, int last); // undo and redo mark them again
    virtual void ClearEngravingMarks();
    // Returns the moves since ClearEngravingMarks. Once a move does not keep the music, the list is
    // reduced to one entry, and all measures from there on are marked for engraving.
    const std::vector<CMeasureMove>& GetMoves() const { return m_moves; }
    int GetFirstMoved() const;                       // Size() if no measure has moved
    int GetMoveCount() const { return m_moveCount; } // all moves so far; never reset

    // The measures in which spans begin, or once did.
    CMeasureMarks& WithSpans() { return m_withSpans; }

    // ---- Files ----------------------------------------------------------------------------------
    // After loading, measures that hold nothing become blank.
    void CheckLoaded(CLoadedParts& parts); // throws when the measures do not fit together
    void PackAfterLoad();

protected:
    void DeleteThis() override;

    // One measure: a pointer to its object or, if it is blank, its packed CMeasureStart.
    class Slot
    {
    public:
        explicit Slot(CTrackMeasure* measure = nullptr)
            : m_bits(reinterpret_cast<std::uintptr_t>(measure))
        {
        }
        explicit Slot(const CMeasureStart& start);
        bool IsBlank() const { return m_bits & 1; }
        CTrackMeasure* GetMeasure() const
        {
            // NOLINTNEXTLINE(performance-no-int-to-ptr): the slot is a tagged pointer.
            return IsBlank() ? nullptr : reinterpret_cast<CTrackMeasure*>(m_bits);
        }
        CMeasureStart GetStart() const;

    private:
        std::uintptr_t m_bits;
    };
    friend class CSpliceStep;
    friend class CReplaceStep;
    friend class CStartStep;
    friend class CMarkStep;

    virtual const CRuntimeClass& GetElementClass() const; // in files
    virtual bool CanBeBlank() const { return true; }
    void InsertSlots(int index, std::vector<Slot> slots); // call NoteMove after these two
    std::vector<Slot> TakeSlots(int index, int count);
    void SwapSlots(int index, int count, std::vector<Slot>& others, CMeasureMarks& withSpans);
    void NoteMove(const CMeasureMove& move);
    void ReplaceSlots(CUndoManager* undo, int index, int count, std::vector<Slot> slots);
    void NoteInsertion(CUndoManager* undo, int index, int count, bool keepsMusic);
    static void Destroy(const std::vector<Slot>& slots);
    std::vector<CMeasureStart> GetStarts(int first, int last) const;
    std::vector<CMeasureStart> BeginStartChange(CUndoManager* undo, int first, int last);
    void SetStart(int index, const CMeasureStart& start);
    void Renumber(int from);
    // Called after each move. The measures `firstChanged` to `lastChanged` have changed in more
    // than their numbers.
    virtual void OnMeasuresMoved(const CMeasureMove& /*move*/, int /*firstChanged*/,
                                 int /*lastChanged*/)
    {
    }

    CTrack* m_track = nullptr;
    std::vector<Slot> m_slots;
    CMeasureMarks m_needEngraving;
    CMeasureMarks m_changed;
    std::vector<CMeasureMove> m_moves;
    int m_moveCount = 0;
    CMeasureMarks m_withSpans;
    int m_fillFirst = 0;
    int m_fillLast = -1;

private:
    void StoreBlank(CArchive& archive, int index);
};
}
