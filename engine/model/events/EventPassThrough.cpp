#include "engine/model/events/EventPassThrough.h"

#include "engine/model/Song.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/MusicDefinitions.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <cstring>

namespace NE {

PERSISTENT_CLASS(CEventPassThrough, CEvent, 513)

namespace {

constexpr std::size_t LongestInFiles = 65535; // the record counts the bytes in 16 bits

enum MetaType { Text = 1, Marker = 6, SequencerSpecific = 127 };

// A chord of the XF format: its root stands in the fourth byte, the letter from 1 to 7 in the low
// half, the accidental in the high half.
constexpr std::uint8_t XFChord[] = { 0x43, 0x7B, 0x01 };
constexpr std::size_t XFChordLength = 7, XFRoot = 3;
enum XFAccidental { XFFlat = 2, XFNatural = 3, XFSharp = 4 };

}

CEventPassThrough::CEventPassThrough(CUndoManager* undo, CEventStream* stream, int tick, int type,
                                     Data data, InsertHint hint)
    : CEvent(undo, tick), m_type(static_cast<std::uint8_t>(type)), m_data(std::move(data))
{
    Insert(undo, stream, hint);
}

// What does not fit is left out here, and stands behind the song.
void CEventPassThrough::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    ar.UInt8(m_type);
    std::size_t length = m_data.size() > LongestInFiles ? 0 : m_data.size();
    ar.UInt16(length);
    ar.Bytes(m_data, length);
}

// Each by the number of its track and its number among the pass-through events there.
void SerializeLongEvents(CArchive& ar, CSong& song)
{
    std::vector<std::vector<CEventPassThrough*>> events;
    for (const CTrack* track : song.GetTracks()) {
        events.emplace_back();
        for (auto* event = track->GetEventStream()->GetFirstOf<CEventPassThrough>(); event;
             event = event->GetNextOf<CEventPassThrough>())
            events.back().push_back(event);
    }
    const auto serialize = [&ar](std::size_t& track, std::size_t& number,
                                 CEventPassThrough::Data& data) {
        std::size_t size = data.size();
        ar.UInt32(track);
        ar.UInt32(number);
        ar.UInt32(size);
        ar.Bytes(data, size);
    };
    if (ar.IsStoring()) {
        for (std::size_t i = 0; i < events.size(); ++i) {
            for (std::size_t k = 0; k < events[i].size(); ++k) {
                CEventPassThrough::Data& data = events[i][k]->m_data;
                if (data.size() > LongestInFiles)
                    serialize(i, k, data);
            }
        }
        return;
    }
    while (ar.BytesLeft()) {
        std::size_t track = 0, number = 0;
        CEventPassThrough::Data data;
        serialize(track, number, data);
        if (track < events.size() && number < events[track].size())
            events[track][number]->m_data = std::move(data);
    }
}

CEvent* CEventPassThrough::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventPassThrough(undo, stream, GetTick() + offset, m_type, m_data);
}

bool CEventPassThrough::IsDuplicateOf(const CEvent& other) const
{
    if (!other.IsExactly(Class))
        return false;
    const auto& event = static_cast<const CEventPassThrough&>(other);
    return event.m_type == m_type && event.m_data == m_data;
}

bool CEventPassThrough::BeginsWith(const char* text) const
{
    const std::size_t length = std::strlen(text);
    return m_data.size() >= length && std::memcmp(m_data.data(), text, length) == 0;
}

bool CEventPassThrough::Supersedes(const CEvent& other) const
{
    if (!other.IsExactly(Class))
        return false;
    const auto& event = static_cast<const CEventPassThrough&>(other);
    if (m_type != event.m_type)
        return false;
    return m_type == Marker ||
           (m_type == SequencerSpecific && ((BeginsWith("XFhd") && event.BeginsWith("XFhd")) ||
                                            (BeginsWith("XFln") && event.BeginsWith("XFln"))));
}

void CEventPassThrough::WriteToMidiFile(CMidiFile& file, int)
{
    if (m_type >= Text && m_type <= Marker)
        return file.WriteKeptText(GetTick(), m_type, { m_data.begin(), m_data.end() });
    if (!IsPassThrough())
        return file.WriteMetaEvent(GetTick(), m_type, m_data.data(), m_data.size());
    Data message = m_data;
    if (message.empty() || message.front() != RawSysEx)
        message.insert(message.begin(), RawSysEx);
    file.WriteSysEx(GetTick(), message);
}

bool CEventPassThrough::IsXFChord() const
{
    return m_type == SequencerSpecific && m_data.size() == XFChordLength &&
           std::equal(std::begin(XFChord), std::end(XFChord), m_data.begin());
}

void CEventPassThrough::TransposeXFChordRoot(CUndoManager* undo, int semitones, const CKeyDef& key)
{
    constexpr int semitonesOfLetter[8] = { 0, 0, 2, 4, 5, 7, 9, 11 };
    const std::uint8_t root = m_data[XFRoot];
    const int accidental = (root >> 4) - XFNatural;
    const int pitchClass = semitonesOfLetter[root & 7] + accidental + semitones;

    const CKeyDef::Spelling spelling = key.SpellChordRoot(pitchClass);
    const int letter = (spelling.letter - 'C' + 7) % 7 + 1;
    const int high = spelling.accidental == AccidentalSharp  ? XFSharp
                     : spelling.accidental == AccidentalFlat ? XFFlat
                                                             : XFNatural;
    RecordChange(undo);
    m_data[XFRoot] = static_cast<std::uint8_t>(high << 4 | letter);
}

}
