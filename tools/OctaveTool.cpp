#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/marks/Octave.h"
#include "tools/SpanningObjectTool.h"

// The tool of octave lines. What stands under one sounds as before, and is written in a better place.

namespace {

using Engrave = NE::CEngraveOctave;

class COctaveTool : public CSpanningObjectTool
{
public:
    COctaveTool()
        : CSpanningObjectTool({ .add = "Add 8va",
                                .moved = "8va",
                                .noun = "octave mark",
                                .changeKind = "Change 8va Type",
                                .hint = "Octave" },
                              { .name = "&Octave",
                                .command = "Octaves",
                                .palette = Palette::Octaves,
                                .picks = { &NE::COctave::Class },
                                .menu = { "Octave8va", "Octave8vb", "Octave15ma" } })
    {
    }

private:
    NE::CEngraveSpanningObject* Make(CUndoManager* undo, const CPlace& place) override
    {
        auto* line = place.track.AddSpan<Engrave>(undo, place.location);
        if (line) {
            line->SetStartOffset(undo, place.GetOffset());
            line->SetOctaveKind(undo, m_kind);
        }
        return line;
    }
    int GetKind(const NE::CSpanningObject& object) const override
    {
        return static_cast<Engrave*>(object.GetSpan())->GetOctaveKind();
    }
    void SetKind(CUndoManager* undo, NE::CSpanningObject& object, int kind) override
    {
        static_cast<Engrave*>(object.GetSpan())->SetOctaveKind(undo, kind);
    }
};

const CToolEntry entry([] { return std::make_unique<COctaveTool>(); });

// clang-format off
const CCommands commands = {
    ToolChoice<COctaveTool>(Engrave::Up8,   "Octave8va",  "8va",       "8va",  "'8va'",
                          "8va (8va)"),
    ToolChoice<COctaveTool>(Engrave::Down8, "Octave8vb",  "8va basso", "8vb",  "'8vb'",
                          "8va basso (8vb)"),
    ToolChoice<COctaveTool>(Engrave::Up15,  "Octave15ma", "Play two octaves higher", "15ma",
                          "'15ma'", "Play two octaves higher (15ma)"),
};

const CPalette palette(Palette::Octaves, { "NoteValues", "-", "Octave8va", "Octave8vb", "Octave15ma", "-",
    "StartToPreviousMeasure", "StartToNextMeasure", "EndToNextMeasure", "EndToPreviousMeasure" });
// clang-format on

}
