#include "engine/engrave/marks/EngravePedal.h"
#include "engine/layout/System.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "engine/notation/marks/Pedal.h"
#include "tools/SpanningObjectTool.h"

// The tool of pedal marks. A staff has one pedal, so its marks do not overlap.

namespace {

using Engrave = NE::CEngravePedal;

class CPedalTool : public CSpanningObjectTool
{
public:
    CPedalTool()
        : CSpanningObjectTool({ .add = "Add Pedal",
                                .moved = "Pedal",
                                .noun = "pedal mark",
                                .changeKind = "Change Pedal Mark Style",
                                .hint = "pedal" },
                              { .name = "&Pedal",
                                .command = "PedalMarks",
                                .palette = Palette::PedalMarks,
                                .picks = { &NE::CPedal::Class },
                                .menu = { "PedalLine", "PedalSigns", "-", "PedalHandles" } })
    {
    }

private:
    static bool IsPedalDown(const CPlace& place)
    {
        for (const NE::CSpanningObject* span : place.staff.GetSystem()->GetSpanningObjects()) {
            if (span->IsKindOf(NE::CPedal::Class) && span->GetTrack() == &place.track &&
                span->GetSpan()->GetStartLocation() <= place.location &&
                span->GetSpan()->GetEndLocation() > place.location)
                return true;
        }
        return false;
    }
    NE::CEngraveSpanningObject* Make(CUndoManager* undo, const CPlace& place) override
    {
        if (IsPedalDown(place))
            NE::Refuse("There is a pedal mark already.");
        auto* pedal = place.track.AddSpan<Engrave>(undo, place.location);
        if (pedal) {
            pedal->SetStartOffset(undo, place.GetOffset());
            pedal->SetPedalStyle(undo, m_kind);
        }
        return pedal;
    }
    int GetKind(const NE::CSpanningObject& object) const override
    {
        return static_cast<Engrave*>(object.GetSpan())->GetPedalStyle();
    }
    void SetKind(CUndoManager* undo, NE::CSpanningObject& object, int kind) override
    {
        static_cast<Engrave*>(object.GetSpan())->SetPedalStyle(undo, kind);
    }
};

const CToolEntry entry([] { return std::make_unique<CPedalTool>(); });

// clang-format off
const CCommands commands = {
    ToolChoice<CPedalTool>(Engrave::Line,  "PedalLine",  "&Line",      "",
                         "-5,19,29,19 -5,11,5,19 -29,11,29,19", "Pedal marks as lines"),
    ToolChoice<CPedalTool>(Engrave::Signs, "PedalSigns", "&Ped. and *", "",
                         "#113", "Pedal marks as \"Ped.\" and a star"),
    { .name = "PedalHandles",
      .text = "Change start or end of pedal mark by dragging &handles",
      .run = &CPedalTool::EditSelection },
};

const CPalette palette(Palette::PedalMarks, { "PedalLine", "PedalSigns", "-",
    "StartToPreviousMeasure", "StartToNextMeasure", "EndToNextMeasure", "EndToPreviousMeasure" });
// clang-format on

}
