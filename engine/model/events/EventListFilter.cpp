#include "engine/model/events/EventListFilter.h"

#include "platform/core/Archive.h"

namespace NE {

bool CEventListFilter::ShowsController(int controller) const
{
    switch (controller) {
    case 1: return modulation;
    case 7: return volume;
    case 10: return pan;
    case 64: return sustain;
    case 98:
    case 99: return nrpn;
    case 100:
    case 101: return rpn;
    default: return otherControllers && controllers.at(controller);
    }
}

void CEventListFilter::Serialize(CArchive& ar)
{
    for (bool* flag : { &notes, &programChanges, &tempo, &volume, &pan, &pitchBend, &sustain,
                        &otherControllers, &modulation, &rpn, &nrpn })
        ar.Int32(*flag);
    if (ar.From(507))
        ar.Int32(sysEx);
    if (ar.From(511)) {
        ar.Int32(channelPressure);
        ar.Int32(keyPressure);
    }
    for (bool& flag : controllers)
        ar.Int32(flag);
}

}
