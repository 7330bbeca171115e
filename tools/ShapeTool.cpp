#include "engine/engrave/marks/EngraveShape.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Cell.h"
#include "engine/notation/marks/Shape.h"
#include "tools/SpanningObjectTool.h"

// The tool of free lines: straight, dotted, dashed and wavy ones, also between two dynamic marks.

namespace {

using Engrave = NE::CEngraveShape;

class CShapeTool : public CSpanningObjectTool
{
public:
    CShapeTool()
        : CSpanningObjectTool(
              { .add = "Add Line",
                .moved = "Line",
                .noun = "line",
                .changeKind = "Change Line Type",
                .hint = "Shape" },
              { .name = "&Line",
                .command = "Lines",
                .palette = Palette::Lines,
                .picks = { &NE::CShape::Class },
                .menu = { "SolidLine", "DottedLine", "DashedLine", "WaveLine", "PortamentoLine",
                          "GlissandoLine", "-", "LineInDynamicsAbove", "LineInDynamicsBelow",
                          "LineInDynamicsBetween", "-", "LevelLine", "UprightLine",
                          "StraightenLine" } })
    {
    }

    void Straighten(bool vertical)
    {
        EditEach<NE::CShape>(
            vertical ? "Center Shape Vertically" : "Center Shape Horizontally",
            [&](CUndoManager* undo, auto& line) { line.AlignEnds(undo, vertical); });
    }
    void StraightenAsItLies()
    {
        if (const auto lines = GetSelected(); !lines.empty())
            Straighten(!lines.front()->IsMoreHorizontal());
    }

    // On the level of the dynamic marks there.
    void ChooseLayer(int layer)
    {
        if (IsAddMode()) {
            m_layer = m_layer == layer ? 0 : layer;
            return;
        }
        const bool isSet = GetStateOfLayer(layer) == 1;
        EditEach<NE::CShape>(isSet ? "Unset Line Between Dynamic Marks"
                                   : "Set Line Between Dynamic Marks",
                             [&](CUndoManager* undo, auto& line) {
                                 line.GetEngraveShape()->SetVerticalAnchor(undo, isSet ? 0 : layer);
                             });
    }
    int GetStateOfLayer(int layer) const
    {
        if (IsAddMode())
            return m_layer == layer;
        return CheckStateOf(GetSelection().Collect<NE::CShape>(), [layer](const auto* line) {
            return line->GetEngraveShape()->GetVerticalAnchor() == layer;
        });
    }

private:
    NE::CEngraveSpanningObject* Make(CUndoManager* undo, const CPlace& place) override
    {
        auto* line = place.track.AddSpan<Engrave>(undo, place.location, place.GetHeight());
        if (line) {
            line->SetStartOffset(undo, place.GetOffset());
            line->SetShapeKind(undo, m_kind);
            line->SetVerticalAnchor(undo, m_layer);
        }
        return line;
    }
    int GetKind(const NE::CSpanningObject& object) const override
    {
        return static_cast<Engrave*>(object.GetSpan())->GetShapeKind();
    }
    void SetKind(CUndoManager* undo, NE::CSpanningObject& object, int kind) override
    {
        static_cast<Engrave*>(object.GetSpan())->SetShapeKind(undo, kind);
    }

    int m_layer = 0;
};

const CToolEntry entry([] { return std::make_unique<CShapeTool>(); });

bool HasSelection(CShapeTool& tool) { return !tool.GetSelection().IsEmpty(); }

CCommandRow InDynamics(int layer, const char* name, const char* text, const char* letters,
                       const char* picture)
{
    return { .name = name,
             .text = text,
             .letters = letters,
             .picture = picture,
             .run =
                 [layer](CAlsoWhilePlaying<CShapeTool>& lines) { lines.target.ChooseLayer(layer); },
             .checked = [layer](CShapeTool& tool) { return tool.GetStateOfLayer(layer); } };
}

// clang-format off
const CCommands commands = {
    ToolChoice<CShapeTool>(Engrave::Solid,      "SolidLine",      "Solid line",  "l", "-5,14,29,14,1.6", "Solid line (l)"),
    ToolChoice<CShapeTool>(Engrave::Dotted,     "DottedLine",     "Dotted line", ".", "-5,14,7,14,2 -11,14,13,14,2 -17,14,19,14,2 -23,14,25,14,2", "Dotted line (dot . )"),
    ToolChoice<CShapeTool>(Engrave::Dashed,     "DashedLine",     "Dashed line", "-", "-4,14,11,14,1.6 -14,14,21,14,1.6 -24,14,31,14,1.6", "Dashed line (dash - )"),
    ToolChoice<CShapeTool>(Engrave::Wavy,       "WaveLine",       "Wave line",   "~", "~4,14,10,14,-4 ~10,14,16,14,4 ~16,14,22,14,-4 ~22,14,28,14,4", "Wave line (tilde ~ )"),
    ToolChoice<CShapeTool>(Engrave::Portamento, "PortamentoLine", "Wave line with portamento text", "p", "'po.',9,13 ~4,20,10,20,-4 ~10,20,16,20,4 ~16,20,22,20,-4 ~22,20,28,20,4", "Wave line with portamento text (p)"),
    ToolChoice<CShapeTool>(Engrave::Glissando,  "GlissandoLine",  "Wave line with glissando text",  "g", "'gl.',9,13 ~4,20,10,20,-4 ~10,20,16,20,4 ~16,20,22,20,-4 ~22,20,28,20,4", "Wave line with glissando text (g)"),
    InDynamics(NE::CCell::DynamicsAbove,  "LineInDynamicsAbove",   "Draw line between dynamic marks above staff", "da", "'f',7,9 -12,6,28,6 -4,15,30,15 -4,20,30,20 -4,25,30,25"),
    InDynamics(NE::CCell::DynamicsBelow,  "LineInDynamicsBelow",   "Draw line between dynamic marks below staff", "db", "-4,4,30,4 -4,9,30,9 -4,14,30,14 'f',7,26 -12,23,28,23"),
    InDynamics(NE::CCell::DynamicsLowest, "LineInDynamicsBetween", "Draw line between dynamic marks centered between staves", "dc", "-4,3,30,3 -4,7,30,7 'f',7,18 -12,15,28,15 -4,23,30,23 -4,27,30,27"),
    { .name = "LevelLine", .text = "Center horizontally", .letters = "h",
      .picture = "-5,21,29,8,0.8 -5,14.5,29,14.5,2",
      .run = [](CShapeTool& tool) { tool.Straighten(false); }, .enabled = HasSelection },
    { .name = "UprightLine", .text = "Center vertically", .letters = "v",
      .picture = "-11,26,23,3,0.8 -17,3,17,26,2",
      .run = [](CShapeTool& tool) { tool.Straighten(true); }, .enabled = HasSelection },
    { .name = "StraightenLine", .text = "Center horizontally or vertically", .letters = "c",
      .run = &CShapeTool::StraightenAsItLies, .enabled = HasSelection },
};

const CPalette palette(Palette::Lines, { "NoteValues", "-", "SolidLine", "DottedLine", "DashedLine", "WaveLine", "GlissandoLine",
    "PortamentoLine", "-", "LineInDynamicsAbove", "LineInDynamicsBelow", "LineInDynamicsBetween", "-",
    "LevelLine", "UprightLine", "-",
    "StartToPreviousMeasure", "StartToNextMeasure", "EndToNextMeasure", "EndToPreviousMeasure" });
// clang-format on

}
