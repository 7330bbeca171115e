#pragma once
#include "Undo/src/UndoObj.h"
#include "engine/model/values/MusicDefinitions.h"

#include <cstdint>
#include <vector>

namespace NE {
class CLoadedParts;
class CTrack;
class CTrackMeasure;

// What every measure of a track begins with.
struct CMeasureStart
{
    ClefCode clef = ClefTreble;
    std::int8_t concertFifths = 0; // keys as CKeyDef::FromFifths takes them
    std::int8_t writtenFifths = 0; // as the instrument reads it
    bool showsKey = true;

    CKeyDef GetConcertKey() const { return CKeyDef::FromFifths(concertFifths); }
    CKeyDef GetWrittenKey() const { return CKeyDef::FromFifths(writtenFifths); }
    void SetKeys(const CKeyDef& concert, const CKeyDef& written);
    // A new concert key brings the written one with it, unless it only spells the same scale anew.
    // A written key changes nothing else.
    void SetKey(const CKeyDef& key, bool concert, int transposition);
    friend bool operator==(const CMeasureStart&, const CMeasureStart&) = default;
};

// One mark for each measure of a track. Marking all and asking for any cost next to nothing.
class CMeasureMarks
{
public:
    void Insert(int index, int count) { Shift(index, count); } // unmarked
    void Remove(int index, int count) { Shift(index, -count); }
    void ResizeTo(int size);
    void Set(int index);
    void Clear(int index);
    void SetRange(int first, int last);                 // cut to the measures there are
    void Add(const CMeasureMarks& other, int from = 0); // cut as well
    void ClearAll();
    bool IsSet(int index) const
    {
        return index >= 0 && index < m_size && (m_words[index / 64] >> (index % 64) & 1);
    }
    bool Any() const { return m_count > 0; }
    int FindFrom(int index) const;    // the first marked measure from there on, or -1
    int FindEndFrom(int index) const; // the first that is not, or the end

private:
    void Shift(int index, int delta);

    std::vector<std::uint64_t> m_words;
    int m_size = 0;
    int m_count = 0;
};

// Measures came in at one place, or went: those from there on have other numbers.
struct CMeasureMove
{
    int index;
    int count;       // negative: they went
    bool keepsMusic; // of the others: their notation only moves
    bool operator==(const CMeasureMove&) const = default;
};

// The measures of one track. A measure in which nothing was ever written is no object: only its
// clef and keys are kept, in the room of a pointer. It becomes an object when somebody asks for it.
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
    // What a new measure behind that one starts with.
    CMeasureStart GetStartAfter(int index) const;

    // Changes what the measures of a range begin with; answers the first that was changed, or -1. Blank ones
    // stay blank. Measures that began alike do so afterwards.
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

    // The measures from there on get new indexes; positions that their notes hold are the caller's. Where that is
    // all that happens to them, they need not be engraved anew.
    void InsertBlank(CUndoManager* undo, int index, int count, const CMeasureStart& start,
                     bool keepsMusic = false);
    void Remove(CUndoManager* undo, int index, int count, bool keepsMusic = false);
    // Blank measures with these starts come in for others, whose slices have been given other places.
    void ReplaceByBlank(CUndoManager* undo, int index, int count,
                        const std::vector<CMeasureStart>& starts);

    // While the new ones are filled, nothing is recorded about their slices: the steps that take the measures out
    // and give the slices their former state back know all. Whatever else comes into them is recorded.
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

    // ---- What is to be done ---------------------------------------------------------------------
    // Marks are not recorded: undo sets them anew for what it changes.
    CMeasureMarks& NeedEngraving() { return m_needEngraving; }
    const CMeasureMarks& NeedEngraving() const { return m_needEngraving; }
    CMeasureMarks& Changed() { return m_changed; }                  // to be validated by the commit
    void MarkForEngraving(CUndoManager* undo, int first, int last); // also when undone
    virtual void ClearEngravingMarks();
    // Since then. One that does not keep the music stands for all, and the measures are marked.
    const std::vector<CMeasureMove>& GetMoves() const { return m_moves; }
    int GetFirstMoved() const;                       // the end when none was
    int GetMoveCount() const { return m_moveCount; } // ever

    // The measures in which spans begin, or once did.
    CMeasureMarks& WithSpans() { return m_withSpans; }

    // ---- Files ----------------------------------------------------------------------------------
    // After loading, measures that hold nothing become blank.
    void CheckLoaded(CLoadedParts& parts); // throws when the measures do not fit together
    void PackAfterLoad();

protected:
    void DeleteThis() override;

    // One measure: a pointer to its object, or its start.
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
    // Their places, that is; of these measures more is no longer what it was.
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
