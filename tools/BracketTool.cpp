#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/layout/Bracket.h"
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/Score.h"
#include "tools/frame/Tool.h"

// The tool of brackets and braces, which join staves at the left of every system. A press on a staff
// makes one, and drawing on takes in the staves below.

namespace {

using Kind = NE::CEngraveBracket::Kind;

class CBracketTool : public CTool
{
public:
    CBracketTool()
        : CTool({ .name = "&Bracket",
                  .command = "Brackets",
                  .palette = Palette::Brackets,
                  .picks = { &NE::CBracket::Class },
                  .menu = { "Bracket", "Brace", "-", "ShowBrackets", "-", "DeleteSelection" } })
    {
    }

    bool Add(const CPlace& place) override;
    bool AddAtPoint(CBVView& view, CPoint point) override;
    bool OnChosen(const std::string&, char key) override
    {
        if (key == '{')
            m_kind = Kind::Brace;
        return true;
    }

    void Choose(int kind)
    {
        if (IsAddMode()) {
            m_kind = kind;
            return;
        }
        Edit("Change Bracket Type", [&](CUndoManager* undo) {
            if (GetState(kind) == 1)
                return;
            for (NE::CBracket* bracket : GetSelection().Collect<NE::CBracket>())
                bracket->GetEngraveBracket()->SetKind(undo, kind);
        });
    }
    int GetState(int kind) const
    {
        if (IsAddMode())
            return m_kind == kind;
        return CheckStateOf(GetSelection().Collect<NE::CBracket>(), [kind](const auto* bracket) {
            return bracket->GetEngraveBracket()->GetKind() == kind;
        });
    }

private:
    int m_kind = Kind::Square;
};

const CToolEntry entry([] { return std::make_unique<CBracketTool>(); });

const CCommands commands = {
    ToolChoice<CBracketTool>(Kind::Square, "Bracket", "Brac&ket", "[",
                             "-14,5,14,25,3 -14,4,20,2 -14,26,20,28", "Bracket ( [ )"),
    ToolChoice<CBracketTool>(Kind::Brace, "Brace", "Bra&ce", "{", "'{'", "Brace ( { )"),
};

const CPalette palette(Palette::Brackets, { "Brace", "Bracket" });

// Where one points: also left of the staves, where brackets stand.
bool CBracketTool::AddAtPoint(CBVView& view, CPoint point)
{
    if (const auto place = CPlace::At(view, point))
        return Add(*place);
    if (!view.GetCurrentPage() || view.GetCurrentPage()->GetSystems().empty())
        return false;
    const NE::CSystem& system = *view.GetCurrentPage()->GetSystems().front();
    const auto place =
        CPlace::At(view, { system.GetAbsolutePosition().x + system.width / 2, point.y });
    return place && Add(*place);
}

bool CBracketTool::Add(const CPlace& place)
{
    NE::CSystem& system = *place.staff.GetSystem();
    NE::CStaff* top =
        place.staff.IsConductor() ? system.GetNextVisibleStaff(place.staff) : &place.staff;
    if (!top) {
        ShowRefusal("There is no staff below this one.");
        return false;
    }
    NE::CConductor& conductor = *place.view.GetScore()->GetConductor();
    const int measure = system.GetFirstMeasureNumber();
    const NE::CEngraveBracket* made = nullptr;
    const bool done = Edit("Add bracket or brace", [&](CUndoManager* undo) {
        made = conductor.AddEngraveBracket(undo, top->GetTrack(), top->GetTrack(), m_kind);
    });
    NE::CSystem* shown = done ? place.view.GetScore()->FindSystemOfMeasure(measure) : nullptr;
    if (!shown)
        return done;
    for (NE::CBracket* bracket : shown->GetBrackets()) {
        if (bracket->GetEngrave() == made) {
            Select({ bracket });
            BeginHandleDrag(*bracket, 1);
        }
    }
    return true;
}

}
