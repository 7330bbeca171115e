#include "engine/model/tracks/TrackMeasureArray.h"

#include "Undo/src/UndoManager.h"
#include "engine/model/LoadedParts.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "platform/core/Archive.h"
#include "platform/core/Prefetch.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

namespace NE {
PERSISTENT_CLASS(CTrackMeasureArray, CUndoObj, 513)

const CRuntimeClass& CTrackMeasureArray::GetElementClass() const { return CTrackMeasure::Class; }

// ---- Starts -------------------------------------------------------------------------------------

void CMeasureStart::SetKeys(const CKeyDef& concert, const CKeyDef& written)
{
    concertFifths = static_cast<std::int8_t>(std::clamp(concert.GetFifths(), -7, 7));
    writtenFifths = static_cast<std::int8_t>(std::clamp(written.GetFifths(), -7, 7));
}

void CMeasureStart::SetKey(const CKeyDef& key, bool concert, int transposition)
{
    if (!concert)
        return SetKeys(GetConcertKey(), key);
    CKeyDef written = GetWrittenKey();
    if (!(key == GetConcertKey()) && !CKeyDef::AreEnharmonicKeys(key, GetConcertKey())) {
        written = key;
        written.Transpose(-transposition);
    }
    SetKeys(key, written);
}

// ---- Marks --------------------------------------------------------------------------------------

// The marks from the index on move; those that would come before it are gone.
void CMeasureMarks::Shift(int index, int delta)
{
    const int words = (m_size + delta + 63) / 64;
    m_size += delta;
    if (m_count && delta) {
        m_words.resize(std::max<std::size_t>(words, m_words.size()));
        const auto word = [this](int i) {
            return i >= 0 && i < static_cast<int>(m_words.size()) ? m_words[i] : 0;
        };
        const auto marksFrom = [&](int at) {
            const int bit = at & 63;
            return word(at >> 6) >> bit | (bit ? word((at >> 6) + 1) << (64 - bit) : 0);
        };
        const auto maskFrom = [](int bit) {
            return bit >= 64 ? 0 : ~std::uint64_t{ 0 } << std::max(bit, 0);
        };
        const auto shiftWord = [&](int i) {
            const int start = i * 64;
            m_words[i] = (m_words[i] & ~maskFrom(index - start)) |
                         (marksFrom(start - delta) & maskFrom(index + std::max(delta, 0) - start));
        };
        // Each word before the one that its marks go to, or behind it.
        const int first = std::max(index, 0) / 64;
        for (int i = 0; i < words - first; ++i)
            shiftWord(delta < 0 ? first + i : words - 1 - i);
    }
    m_words.resize(words);
    if (m_count && delta) {
        m_count = 0;
        for (std::uint64_t word : m_words)
            m_count += std::popcount(word);
    }
}

void CMeasureMarks::ResizeTo(int size)
{
    if (size > m_size)
        Insert(m_size, size - m_size);
    else
        Remove(size, m_size - size);
}

void CMeasureMarks::Set(int index)
{
    if (index < 0 || index >= m_size || IsSet(index))
        return;
    m_words[index / 64] |= std::uint64_t{ 1 } << (index % 64);
    ++m_count;
}

void CMeasureMarks::Clear(int index)
{
    if (!IsSet(index))
        return;
    m_words[index / 64] &= ~(std::uint64_t{ 1 } << (index % 64));
    --m_count;
}

void CMeasureMarks::SetRange(int first, int last)
{
    first = std::max(first, 0);
    last = std::min(last, m_size - 1);
    for (int i = first; i <= last;) {
        const int end = std::min(last, i | 63);
        const std::uint64_t bits = ~std::uint64_t{ 0 } >> (63 - (end - i)) << (i % 64);
        m_count += std::popcount(bits & ~m_words[i / 64]);
        m_words[i / 64] |= bits;
        i = end + 1;
    }
}

void CMeasureMarks::Add(const CMeasureMarks& other, int from)
{
    const int end = std::min(m_size, other.m_size);
    if (!other.m_count)
        return;
    for (int i = std::max(from, 0); i < end; i = (i | 63) + 1) {
        std::uint64_t bits = other.m_words[i / 64] >> (i % 64) << (i % 64);
        if ((i | 63) >= end)
            bits &= ~std::uint64_t{ 0 } >> (63 - (end - 1) % 64);
        m_count += std::popcount(bits & ~m_words[i / 64]);
        m_words[i / 64] |= bits;
    }
}

void CMeasureMarks::ClearAll()
{
    if (m_count)
        std::fill(m_words.begin(), m_words.end(), 0);
    m_count = 0;
}

int CMeasureMarks::FindFrom(int index) const
{
    index = std::max(index, 0);
    while (m_count && index < m_size) {
        if (const std::uint64_t rest = m_words[index / 64] >> (index % 64))
            return index + std::countr_zero(rest);
        index = (index | 63) + 1;
    }
    return -1;
}

int CMeasureMarks::FindEndFrom(int index) const
{
    while (index < m_size) {
        if (const std::uint64_t rest = ~m_words[index / 64] >> (index % 64))
            return std::min(index + std::countr_zero(rest), m_size);
        index = (index | 63) + 1;
    }
    return m_size;
}

// ---- Slots: an object, or its start packed into an odd number -----------------------------------

static_assert(sizeof(std::uintptr_t) == 8, "a measure's start needs 34 bits");

CTrackMeasureArray::Slot::Slot(const CMeasureStart& start)
    : m_bits(1 | std::uintptr_t{ start.showsKey } << 1 |
             std::uintptr_t{ static_cast<std::uint8_t>(start.concertFifths) } << 2 |
             std::uintptr_t{ static_cast<std::uint8_t>(start.writtenFifths) } << 10 |
             std::uintptr_t{ start.clef } << 18)
{
}

CMeasureStart CTrackMeasureArray::Slot::GetStart() const
{
    if (const CTrackMeasure* measure = GetMeasure())
        return measure->GetStart();
    return { .clef = static_cast<ClefCode>(m_bits >> 18),
             .concertFifths = static_cast<std::int8_t>(m_bits >> 2),
             .writtenFifths = static_cast<std::int8_t>(m_bits >> 10),
             .showsKey = (m_bits & 2) != 0 };
}

// ---- Undo ---------------------------------------------------------------------------------------

// Measures that came in or went out at one place. Those that are out belong to the step.
class CSpliceStep : public CUndoData
{
public:
    CSpliceStep(int index, int count, bool keepsMusic)
        : m_index(index), m_count(count), m_keepsMusic(keepsMusic)
    {
    }
    CSpliceStep(int index, std::vector<CTrackMeasureArray::Slot> taken, bool keepsMusic)
        : m_index(index), m_count(static_cast<int>(taken.size())), m_keepsMusic(keepsMusic),
          m_out(std::move(taken))
    {
    }
    ~CSpliceStep() override { CTrackMeasureArray::Destroy(m_out); }

    void Apply(CUndoObj& object) override
    {
        auto& measures = static_cast<CTrackMeasureArray&>(object);
        if (m_out.empty())
            m_out = measures.TakeSlots(m_index, m_count);
        else
            measures.InsertSlots(m_index, std::exchange(m_out, {}));
        measures.NoteMove({ m_index, m_out.empty() ? m_count : -m_count, m_keepsMusic });
    }

private:
    int m_index;
    int m_count;
    bool m_keepsMusic;
    std::vector<CTrackMeasureArray::Slot> m_out;
};

// Measures that came in for others. The others keep their numbers and the slices that hung in them, so that
// these need only get their places back.
class CReplaceStep : public CUndoData
{
public:
    CReplaceStep(int index, int count, std::vector<CTrackMeasureArray::Slot> slots)
        : m_index(index), m_count(count), m_others(std::move(slots)),
          m_mayShare(std::any_of(m_others.begin(), m_others.end(),
                                 [](auto slot) { return !slot.IsBlank(); }))
    {
    }
    ~CReplaceStep() override
    {
        const auto& out = m_mayShare ? m_out : m_others;
        for (CTrackMeasureArray::Slot slot : out)
            if (CTrackMeasure* measure = slot.GetMeasure()) {
                measure->m_array = nullptr;
                measure->m_firstSlice = measure->m_lastSlice = nullptr;
            }
        CTrackMeasureArray::Destroy(out);
    }

    void Apply(CUndoObj& object) override
    {
        auto& measures = static_cast<CTrackMeasureArray&>(object);
        const int count = static_cast<int>(m_others.size());
        measures.SwapSlots(m_index, m_count, m_others, m_withSpans);
        if (m_mayShare) {
            for (CTrackMeasureArray::Slot slot : m_others)
                slot.GetMeasure()->m_array = nullptr;
            measures.Renumber(m_index);
            m_out.clear();
            std::copy_if(m_others.begin(), m_others.end(), std::back_inserter(m_out),
                         [](auto slot) { return !slot.GetMeasure()->GetArray(); });
        } else if (count != m_count) {
            measures.Renumber(m_index + count);
        }
        measures.NoteMove({ m_index, count - m_count, false });
        m_count = count;
    }

private:
    int m_index;
    int m_count;
    std::vector<CTrackMeasureArray::Slot> m_others;
    CMeasureMarks m_withSpans;                   // of the others
    bool m_mayShare;                             // some measures are among both
    std::vector<CTrackMeasureArray::Slot> m_out; // then: those that belong to the step
};

// What the measures of a range began with.
class CStartStep : public CUndoData
{
public:
    CStartStep(int first, std::vector<CMeasureStart> former)
        : m_first(first), m_former(std::move(former))
    {
    }

    void Apply(CUndoObj& object) override
    {
        auto& measures = static_cast<CTrackMeasureArray&>(object);
        const int last = m_first + static_cast<int>(m_former.size()) - 1;
        std::vector<CMeasureStart> present = measures.GetStarts(m_first, last);
        for (int i = m_first; i <= last; ++i)
            measures.SetStart(i, m_former[i - m_first]);
        m_former = std::move(present);
        measures.m_needEngraving.SetRange(m_first, last);
    }

private:
    int m_first;
    std::vector<CMeasureStart> m_former;
};

// Marks the measures again that a change elsewhere concerns.
class CMarkStep : public CUndoData
{
public:
    CMarkStep(int first, int last) : m_first(first), m_last(last) {}
    void Apply(CUndoObj& object) override
    {
        static_cast<CTrackMeasureArray&>(object).m_needEngraving.SetRange(m_first, m_last);
    }

private:
    int m_first, m_last;
};

// ---- The array ----------------------------------------------------------------------------------

CTrackMeasure* CTrackMeasureArray::GetAt(int index)
{
    if (index < 0 || index >= Size())
        return nullptr;
    if (IsBlank(index))
        // Not recorded: the measure was there already, and undo of the caller's edit empties it.
        m_slots[index] = Slot(new CTrackMeasure(this, index, GetStart(index)));
    return m_slots[index].GetMeasure();
}

CMeasureStart CTrackMeasureArray::GetStart(int index) const
{
    return index >= 0 && index < Size() ? m_slots[index].GetStart() : CMeasureStart();
}

CMeasureStart CTrackMeasureArray::GetStartAfter(int index) const
{
    CMeasureStart start = GetStart(index);
    if (const CTrackMeasure* measure = Find(index))
        start.clef = measure->GetClefAtEnd();
    if (index < 0 && m_track) {
        CKeyDef written;
        written.Transpose(-m_track->GetTransposition());
        start.SetKeys(CKeyDef(), written);
    }
    start.showsKey = true;
    return start;
}

void CTrackMeasureArray::InsertBlank(CUndoManager* undo, int index, int count,
                                     const CMeasureStart& start, bool keepsMusic)
{
    if (count <= 0)
        return;
    InsertSlots(index, std::vector<Slot>(count, Slot(start)));
    NoteInsertion(undo, index, count, keepsMusic);
}

void CTrackMeasureArray::NoteInsertion(CUndoManager* undo, int index, int count, bool keepsMusic)
{
    NoteMove({ index, count, keepsMusic });
    if (undo && undo->IsOpen())
        RecordStep(undo, std::make_unique<CSpliceStep>(index, count, keepsMusic));
}

void CTrackMeasureArray::Remove(CUndoManager* undo, int index, int count, bool keepsMusic)
{
    count = std::min(count, Size() - index);
    if (count <= 0)
        return;
    std::vector<Slot> taken = TakeSlots(index, count);
    NoteMove({ index, -count, keepsMusic });
    RecordStep(undo, std::make_unique<CSpliceStep>(index, std::move(taken), keepsMusic));
}

void CTrackMeasureArray::ReplaceByBlank(CUndoManager* undo, int index, int count,
                                        const std::vector<CMeasureStart>& starts)
{
    ReplaceSlots(undo, index, count, std::vector<Slot>(starts.begin(), starts.end()));
}

void CTrackMeasureArray::ReplaceSlots(CUndoManager* undo, int index, int count,
                                      std::vector<Slot> slots)
{
    auto step = std::make_unique<CReplaceStep>(index, count, std::move(slots));
    step->Apply(*this);
    RecordStep(undo, std::move(step));
}

void CTrackMeasureArray::InsertSlots(int index, std::vector<Slot> slots)
{
    const int count = static_cast<int>(slots.size());
    m_slots.insert(m_slots.begin() + index, slots.begin(), slots.end());
    m_needEngraving.Insert(index, count);
    m_changed.Insert(index, count);
    m_withSpans.Insert(index, count);
    for (int i = index; i < index + count; ++i)
        if (const CTrackMeasure* measure = Find(i); measure && measure->m_mayHaveSpans)
            m_withSpans.Set(i);
    Renumber(index);
}

std::vector<CTrackMeasureArray::Slot> CTrackMeasureArray::TakeSlots(int index, int count)
{
    const auto first = m_slots.begin() + index;
    std::vector<Slot> taken(first, first + count);
    m_slots.erase(first, first + count);
    m_needEngraving.Remove(index, count);
    m_changed.Remove(index, count);
    m_withSpans.Remove(index, count);
    for (Slot slot : taken)
        if (CTrackMeasure* measure = slot.GetMeasure())
            measure->m_array = nullptr;
    Renumber(index);
    return taken;
}

// The marks are those of the others.
void CTrackMeasureArray::SwapSlots(int index, int count, std::vector<Slot>& others,
                                   CMeasureMarks& withSpans)
{
    const auto first = m_slots.begin() + index;
    const int otherCount = static_cast<int>(others.size());
    const int common = std::min(count, otherCount);
    std::swap_ranges(first, first + common, others.begin());
    if (common < count) {
        others.insert(others.end(), first + common, first + count);
        m_slots.erase(first + common, first + count);
    } else {
        m_slots.insert(first + common, others.begin() + common, others.end());
        others.resize(common);
    }

    CMeasureMarks spans;
    if (m_withSpans.Any()) {
        spans = m_withSpans;
        spans.ResizeTo(index + count);
        spans.Remove(0, index);
    }
    for (CMeasureMarks* marks : { &m_needEngraving, &m_changed, &m_withSpans }) {
        marks->Remove(index, count);
        marks->Insert(index, otherCount);
    }
    if (withSpans.Any()) {
        withSpans.Insert(0, index);
        m_withSpans.Add(withSpans);
    }
    withSpans = std::move(spans);
}

void CTrackMeasureArray::NoteMove(const CMeasureMove& move)
{
    m_moves.push_back(move);
    ++m_moveCount;
    int first = move.index - 1, last = move.index + std::max(move.count, 0);
    if (!m_moves.front().keepsMusic || !move.keepsMusic) {
        first = GetFirstMoved();
        last = Size() - 1;
        m_moves.assign(1, { first, 0, false });
    }
    m_needEngraving.SetRange(first, last);
    OnMeasuresMoved(move, first, last);
}

int CTrackMeasureArray::GetFirstMoved() const
{
    int first = Size();
    for (const CMeasureMove& move : m_moves)
        first = std::min(first, move.index);
    return first;
}

void CTrackMeasureArray::ClearEngravingMarks()
{
    m_needEngraving.ClearAll();
    m_moves.clear();
}

void CTrackMeasureArray::Renumber(int from)
{
    constexpr int Ahead = 32;
    for (int i = from; i < Size(); ++i) {
        if (const CTrackMeasure* later = Find(i + Ahead))
            Prefetch(later, 40);
        if (CTrackMeasure* measure = m_slots[i].GetMeasure()) {
            measure->m_array = this;
            measure->m_index = i;
        }
    }
}

void CTrackMeasureArray::Destroy(const std::vector<Slot>& slots)
{
    for (Slot slot : slots)
        if (CTrackMeasure* measure = slot.GetMeasure()) {
            measure->DeleteContents(nullptr);
            delete measure;
        }
}

// Measures have no history of their own: they live as long as their array, or the step that took
// them out.
void CTrackMeasureArray::DeleteThis()
{
    Destroy(std::exchange(m_slots, {}));
    delete this;
}

std::vector<CMeasureStart> CTrackMeasureArray::GetStarts(int first, int last) const
{
    std::vector<CMeasureStart> starts;
    starts.reserve(last - first + 1);
    constexpr int Ahead = 16; // fetches memory meanwhile
    for (int i = first; i <= last; ++i) {
        if (const CTrackMeasure* next = Find(i + Ahead))
            Prefetch(&next->GetStart(), sizeof(CMeasureStart));
        starts.push_back(m_slots[i].GetStart());
    }
    return starts;
}

std::vector<CMeasureStart> CTrackMeasureArray::BeginStartChange(CUndoManager* undo, int first,
                                                                int last)
{
    std::vector<CMeasureStart> former = GetStarts(first, last);
    m_needEngraving.SetRange(first, last);
    if (undo && undo->IsOpen())
        RecordStep(undo, std::make_unique<CStartStep>(first, former));
    return former;
}

void CTrackMeasureArray::SetStart(int index, const CMeasureStart& start)
{
    if (CTrackMeasure* measure = m_slots[index].GetMeasure())
        measure->m_start = start;
    else
        m_slots[index] = Slot(start);
}

void CTrackMeasureArray::MarkForEngraving(CUndoManager* undo, int first, int last)
{
    m_needEngraving.SetRange(first, last);
    if (undo && undo->IsOpen())
        RecordStep(undo, std::make_unique<CMarkStep>(first, last));
}

// ---- Files --------------------------------------------------------------------------------------

// A file holds every measure as an object; nothing else in it refers to a blank one.
void CTrackMeasureArray::StoreBlank(CArchive& archive, int index)
{
    CTrackMeasure measure(this, index, GetStart(index));
    archive.WriteObject(&measure);
    archive.Forget(&measure);
    archive.Forget(measure.GetFirstZone());
    measure.DeleteContents(nullptr);
}

void CTrackMeasureArray::Serialize(CArchive& archive)
{
    const std::size_t count = archive.Count(m_slots.size());
    if (archive.IsStoring()) {
        for (int i = 0; i < Size(); ++i)
            // What became empty is stored as what never held anything.
            IsBlank(i) || (CanBeBlank() && Find(i)->IsBlank()) ? StoreBlank(archive, i)
                                                               : archive.WriteObject(GetAt(i));
    } else {
        m_slots.clear();
        for (std::size_t i = 0; i < count; ++i) {
            auto* measure = static_cast<CTrackMeasure*>(archive.ReadObject(GetElementClass()));
            if (measure && measure->m_array)
                throw CArchiveException(CArchiveException::BadData, "a measure is in two places");
            if (measure)
                measure->m_array = this;
            m_slots.push_back(measure ? Slot(measure) : Slot(CMeasureStart()));
        }
        for (CMeasureMarks* marks : { &m_needEngraving, &m_changed, &m_withSpans }) {
            *marks = {};
            marks->Insert(0, Size());
        }
        m_withSpans.SetRange(0, Size() - 1); // PackAfterLoad finds out
        Renumber(0);
        NoteMove({ 0, Size(), false });
    }
    archive.Ref(m_track);
}

void CTrackMeasureArray::CheckLoaded(CLoadedParts& parts)
{
    for (int i = 0; i < Size(); ++i) {
        if (CTrackMeasure* measure = Find(i))
            measure->CheckLoaded(parts);
        else if (!CanBeBlank())
            throw CArchiveException(CArchiveException::BadData, "a measure is missing");
    }
}

void CTrackMeasureArray::PackAfterLoad()
{
    m_withSpans.ClearAll();
    for (int i = 0; i < Size(); ++i) {
        CTrackMeasure* measure = Find(i);
        if (!measure)
            continue;
        measure->NoteOrnaments();
        if (measure->GetFirstSpanningEngrave())
            measure->NoteSpans();
        if (CanBeBlank() && measure->IsBlank()) {
            m_slots[i] = Slot(measure->GetStart());
            Destroy({ Slot(measure) });
        }
    }
}
}
