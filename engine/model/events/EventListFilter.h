#pragma once
#include <array>

class CArchive;

namespace NE {

// Which events the event list shows. A plain value.
class CEventListFilter
{
public:
    bool notes = true;
    bool programChanges = true;
    bool tempo = true;
    bool volume = true;
    bool pan = true;
    bool pitchBend = true;
    bool sustain = true;
    bool channelPressure = true;
    bool keyPressure = true;
    bool otherControllers = true; // and each of them by its own flag below
    bool modulation = true;
    bool rpn = true;
    bool nrpn = true;
    bool sysEx = true;
    std::array<bool, 128> controllers = AllShown();

    bool ShowsController(int controller) const;
    bool operator==(const CEventListFilter&) const = default;
    void Serialize(CArchive& archive);

private:
    static constexpr std::array<bool, 128> AllShown()
    {
        std::array<bool, 128> shown{};
        shown.fill(true);
        return shown;
    }
};
}
