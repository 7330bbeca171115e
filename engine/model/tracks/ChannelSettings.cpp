#include "engine/model/tracks/ChannelSettings.h"

#include "engine/model/events/EventContinuous.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"

namespace NE {

std::vector<CTrack*> FindOthersOnChannel(const CTrack& track)
{
    std::vector<CTrack*> others;
    const int channel = track.GetMidiChannel();
    for (CTrack* other : *track.GetTrackList()) {
        if (other != &track && !other->IsConductor() && other->GetMidiChannel() == channel &&
            channel != InstrumentSettings::AutomaticChannel &&
            other->GetMidiDeviceName() == track.GetMidiDeviceName())
            others.push_back(other);
    }
    return others;
}

namespace {

// What the track itself sets at the same tick holds.
void CopySettings(CUndoManager* undo, const CTrack& from, const CTrack& to)
{
    CEventStream& stream = *to.GetEventStream();
    const auto isSet = [&](const CEvent& setting) {
        const CEvent* event = stream.FindAt(setting.GetTick());
        while (event && event->GetTick() == setting.GetTick() && !event->Supersedes(setting))
            event = event->GetNext();
        return event && event->GetTick() == setting.GetTick();
    };
    std::vector<const CEvent*> missing;
    for (const CEvent* event = from.GetEventStream()->GetFirst(); event; event = event->GetNext()) {
        if (As<CEventContinuous>(event) && !isSet(*event))
            missing.push_back(event);
    }
    for (const CEvent* event : missing)
        event->CopyTo(undo, &stream, 0);
}

}

void CopyChannelSettings(CUndoManager* undo, const CTrack& source, CTrack& copy)
{
    for (const CTrack* other : FindOthersOnChannel(source)) {
        if (other != &copy)
            CopySettings(undo, *other, copy);
    }
}

void TakeChannelSettingsAlong(CUndoManager* undo, CTrack& track)
{
    const std::vector<CTrack*> others = FindOthersOnChannel(track);
    if (others.empty())
        return;
    // First the track's own, or those that stay would get theirs back.
    CopySettings(undo, track, *others.front());
    for (const CTrack* other : others)
        CopySettings(undo, *other, track);
}

}
