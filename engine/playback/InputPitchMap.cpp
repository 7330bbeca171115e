#include "engine/playback/InputPitchMap.h"

#include "engine/model/tracks/Track.h"
#include "engine/playback/devices/MidiDevice.h"

#include <algorithm>

namespace NE {
namespace {

constexpr int MiddleC = 60;

// Returns the drum of a staff whose notes all have one pitch, or null for any other staff.
const CDrumNote* FindOnlyDrum(const CTrack& track)
{
    const CMidiDevice* device = track.GetAttachedDevice();
    if (!device || !track.IsPercussion() || track.KeepsPercussionPitches())
        return nullptr;
    const CMidiProgram* kit = device->FindProgram(track.GetBank(), track.GetProgram());
    return kit ? kit->FindDrumNote(track.GetPercussionDisplayPitch()) : nullptr;
}

}

void CInputPitchMap::BuildInputPitchMap(const std::vector<CTrack*>& tracks)
{
    ResetInputPitchMap();
    std::vector<CTrack*> others;
    for (CTrack* track : tracks) {
        const CDrumNote* drum = FindOnlyDrum(*track);
        if (drum && drum->recordingPitch < Keys && drum->playbackPitch < Keys) {
            m_pitches[drum->recordingPitch] = drum->playbackPitch;
            m_tracks[drum->playbackPitch] = track;
        } else {
            others.push_back(track);
        }
    }
    if (others.empty())
        return SpreadInputPitchMap();
    for (int pitch = 0; pitch < Keys; ++pitch) {
        if (!m_tracks[pitch])
            m_tracks[pitch] = others.size() > 1 && pitch < MiddleC ? others[1] : others[0];
    }
}

// Between the keys of two drums, the upper drum begins at the key in the middle.
void CInputPitchMap::SpreadInputPitchMap()
{
    std::optional<int> lower;
    for (int key = 0; key < Keys; ++key) {
        if (!m_pitches[key])
            continue;
        for (int gap = lower ? *lower + 1 : 0; gap < key; ++gap)
            m_pitches[gap] = m_pitches[lower && gap < (*lower + key) / 2 ? *lower : key];
        lower = key;
    }
    if (lower)
        std::fill(m_pitches.begin() + *lower + 1, m_pitches.end(), m_pitches[*lower]);
}

bool CInputPitchMap::HasDrumTrack() const
{
    return std::any_of(m_tracks.begin(), m_tracks.end(),
                       [](const CTrack* track) { return track && track->IsPercussion(); });
}

}
