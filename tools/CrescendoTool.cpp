#include "engine/engrave/marks/EngraveCrescendo.h"
#include "engine/layout/Staff.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Crescendo.h"
#include "tools/SpanningObjectTool.h"

// The hairpin tool.

namespace {

using Engrave = NE::CEngraveCrescendo;

class CCrescendoTool : public CSpanningObjectTool
{
public:
    CCrescendoTool()
        : CSpanningObjectTool({ .add = "Add Hairpin",
                                .moved = "Cresc",
                                .noun = "crescendo",
                                .changeKind = "Change Cresc or Decresc" },
                              { .name = "&Hairpin",
                                .command = "Hairpins",
                                .palette = Palette::Hairpins,
                                .picks = { &NE::CCrescendo::Class },
                                .menu = { "Crescendo", "Decrescendo", "-", "CenterHairpin" } })
    {
    }

    bool OnChosen(const std::string&, char key) override
    {
        m_kind = key == '>' ? Engrave::Diminuendo : Engrave::Crescendo;
        return true;
    }
    void Center()
    {
        EditEach<NE::CCrescendo>("Center Hairpin Cresc", [](CUndoManager* undo, auto& hairpin) {
            hairpin.LevelEnds(undo);
        });
    }

private:
    static constexpr int BelowStaff = 96; // where a click on the notes puts it

    NE::CEngraveSpanningObject* Make(CUndoManager* undo, const CPlace& place) override
    {
        const int lowestLine =
            place.staff.GetBottom(place.view.GetScore()->GetMeasuringDC()) - place.staff.GetTop();
        const bool isOnLines = place.GetHeight() >= 0 && place.GetHeight() <= lowestLine;
        const int height = isOnLines ? lowestLine + BelowStaff : place.GetHeight();
        auto* hairpin = place.track.AddSpan<Engrave>(undo, place.location, height);
        if (hairpin) {
            hairpin->SetStartOffset(undo, place.GetOffset());
            hairpin->SetKind(undo, m_kind);
        }
        return hairpin;
    }
    // A hairpin's first handle is its point, wherever that is.
    int GetEndHandle() const override { return m_kind == Engrave::Crescendo; }
    int GetKind(const NE::CSpanningObject& object) const override
    {
        return static_cast<Engrave*>(object.GetSpan())->GetKind();
    }
    void SetKind(CUndoManager* undo, NE::CSpanningObject& object, int kind) override
    {
        static_cast<Engrave*>(object.GetSpan())->SetKind(undo, kind);
    }
};

const CToolEntry entry([] { return std::make_unique<CCrescendoTool>(); });

// clang-format off
const CCommands commands = {
    ToolChoice<CCrescendoTool>(Engrave::Crescendo,  "Crescendo",   "&Crescendo",   "<",
                             "-5,14.5,29,8 -5,14.5,29,21", "Crescendo (<)"),
    ToolChoice<CCrescendoTool>(Engrave::Diminuendo, "Decrescendo", "&Decrescendo", ">",
                             "-29,14.5,5,8 -29,14.5,5,21", "Decrescendo (>)"),
    { .name = "CenterHairpin",
      .text = "Center start and end &vertically",
      .letters = "c",
      .picture = "-5,14.5,29,9 -5,14.5,29,20 -2,14.5,6,14.5 -17,2,17,7 -17,22,17,27",
      .tip = "Vertically center the start and end of the hairpin mark in middle (c)",
      .run = &CCrescendoTool::Center,
      .enabled = [](CCrescendoTool& tool) { return !tool.GetSelection().IsEmpty(); } },
};

const CPalette palette(Palette::Hairpins, { "Crescendo", "Decrescendo", "CenterHairpin", "-",
    "StartToPreviousMeasure", "StartToNextMeasure", "EndToNextMeasure", "EndToPreviousMeasure" });
// clang-format on

}
