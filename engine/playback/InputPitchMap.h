#pragma once
#include <array>
#include <optional>
#include <vector>

namespace NE {
class CTrack;

// Says for each key of the user's keyboard which pitch it plays, and which of several recorded tracks
// gets that pitch. A staff of one drum is played by the key that the device's drum map names as
// "Recorded as". No command builds a map, so every key plays its own pitch.
//
//     CInputPitchMap map;
//     map.BuildInputPitchMap({ snare, piano });       the tracks are attached to their devices
//     CTrack* track = map.GetTrack(map.GetPitch(key));
class CInputPitchMap
{
public:
    // Every key plays its own pitch, for no track.
    void ResetInputPitchMap() { *this = {}; }
    // Where all the tracks are single drums, every key plays the drum whose key is nearest. Otherwise
    // the keys that no drum takes go to the first other track; a second one gets those below middle C.
    void BuildInputPitchMap(const std::vector<CTrack*>& tracks);

    int GetPitch(int key) const { return m_pitches.at(key).value_or(key); }
    CTrack* GetTrack(int pitch) const { return m_tracks.at(pitch); } // null: none was given for it
    bool HasDrumTrack() const;

private:
    static constexpr int Keys = 128;

    void SpreadInputPitchMap();

    std::array<std::optional<int>, Keys> m_pitches; // by key; none: the key's own
    std::array<CTrack*, Keys> m_tracks{};           // by pitch
};
}
