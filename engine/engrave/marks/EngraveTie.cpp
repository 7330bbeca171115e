#include "engine/engrave/marks/EngraveTie.h"

#include "platform/core/Archive.h"

#include <array>

namespace NE {
PERSISTENT_CLASS(CEngraveTie, CTrackMeasureSliceEngrave, 513)

CEngraveTie::CEngraveTie(CUndoManager* undo, CTrackMeasureSlice* slice)
    : CTrackMeasureSliceEngrave(undo)
{
    JoinSlice(undo, slice);
}

std::optional<CEngraveTie::Direction> CEngraveTie::GetTieDirection(int pitch) const
{
    if (m_up.test(pitch))
        return Direction::Up;
    if (m_down.test(pitch))
        return Direction::Down;
    return {};
}

void CEngraveTie::SetTieDirection(CUndoManager* undo, int pitch, Direction direction)
{
    PrepareToModify(undo);
    m_up.set(pitch, direction == Direction::Up);
    m_down.set(pitch, direction == Direction::Down);
}

void CEngraveTie::ClearTieDirection(CUndoManager* undo, int pitch, bool deleteWhenEmpty)
{
    PrepareToModify(undo);
    m_up.reset(pitch);
    m_down.reset(pitch);
    if (deleteWhenEmpty && m_up.none() && m_down.none())
        Delete(undo);
}

namespace {

void SerializePitches(CArchive& ar, std::bitset<128>& pitches)
{
    std::array<std::uint8_t, 16> bytes{};
    for (int pitch = 0; pitch < 128; ++pitch)
        bytes[pitch / 8] |= pitches[pitch] << pitch % 8;
    ar.Bytes(bytes.data(), bytes.size());
    for (int pitch = 0; pitch < 128; ++pitch)
        pitches[pitch] = bytes[pitch / 8] >> pitch % 8 & 1;
}
}

void CEngraveTie::Serialize(CArchive& ar)
{
    CTrackMeasureSliceEngrave::Serialize(ar);
    if (ar.From(447)) {
        SerializePitches(ar, m_up);
        SerializePitches(ar, m_down);
    } else
        SerializeEntries(ar);
    m_down &= ~m_up;
}

// Old files list the pitches: the low byte, and in the next one whether its tie bows up.
void CEngraveTie::SerializeEntries(CArchive& ar)
{
    std::uint16_t count = (m_up | m_down).count();
    ar.UInt16(count);
    int pitch = -1;
    for (int i = 0; i < count; ++i) {
        if (ar.IsStoring())
            while (!(m_up | m_down)[++pitch]) {
            }
        std::uint32_t entry = ar.IsStoring() ? pitch | m_up[pitch] << 8 : 0;
        ar.UInt32(entry);
        if (const std::uint32_t read = entry & 0xFF; read < 128)
            (entry & 0xFF00 ? m_up : m_down).set(read);
    }
}
}
