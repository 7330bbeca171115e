#include "tools/SpanningObjectTool.h"

#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "platform/ui/MessageBox.h"

// -- Moving by measures -----------------------------------------------------------------------

static CCommandRow Move(bool end, bool backwards, const char* name, const char* keys,
                        const char* gesture, const char* text, const char* picture)
{
    return { .name = name,
             .text = text,
             .keys = keys,
             .gesture = gesture,
             .picture = picture,
             .run = [=](CSpanningObjectTool& tool) { tool.MoveByMeasure(end, backwards); },
             .enabled = [](CSpanningObjectTool& tool) { return !tool.GetSelection().IsEmpty(); },
             .label =
                 [text = std::string(text)](CSpanningObjectTool& tool) {
                     const std::size_t at = text.find(" of ") + 4;
                     return text.substr(0, at) + tool.GetTexts().noun +
                            text.substr(text.find(' ', at));
                 } };
}

// clang-format off
#define SPAN "-5,21,21,21 -5,15,5,21 -21,15,21,21 "
static const CCommands commands = {
    Move(false, true,  "StartToPreviousMeasure", "s+Left",  "s + Left Arrow",
         "Extend start of mark to previous measure", SPAN "-2,8,12,8 -2,8,6,4.5 -2,8,6,11.5"),
    Move(false, false, "StartToNextMeasure",     "s+Right", "s + Right Arrow",
         "Move start of mark to next measure",       SPAN "-2,8,12,8 -12,8,8,4.5 -12,8,8,11.5"),
    Move(true,  false, "EndToNextMeasure",       "e+Right", "e + Right Arrow",
         "Extend end of mark to next measure",       SPAN "-20,8,30,8 -30,8,26,4.5 -30,8,26,11.5"),
    Move(true,  true,  "EndToPreviousMeasure",   "e+Left",  "e + Left Arrow",
         "Move end of mark to previous measure",     SPAN "-20,8,30,8 -20,8,24,4.5 -20,8,24,11.5"),
};
#undef SPAN
// clang-format on

void CSpanningObjectTool::MoveByMeasure(bool end, bool backwards)
{
    const auto spans = GetSelected();
    if (spans.empty())
        return;
    bool moved = true;
    Edit(std::string("Move ") + m_texts.moved + (end ? " End" : " Start") + " to " +
             (backwards ? "Prev" : "Next") + " Measure",
         [&](CUndoManager* undo) { moved = spans.front()->ExtendByMeasure(undo, end, backwards); });
    if (!moved)
        ShowStatus(backwards ? "There is no measure before." : "There is no measure after.");
}

// ---------------------------------------------------------------------------------------------

static CToolDescription WithCommonCommands(CToolDescription description)
{
    for (const char* name : { "-", "StartToPreviousMeasure", "StartToNextMeasure",
                              "EndToNextMeasure", "EndToPreviousMeasure", "-", "DeleteSelection" })
        description.menu.push_back(name);
    return description;
}

CSpanningObjectTool::CSpanningObjectTool(const CTexts& texts, CToolDescription description)
    : CTool(WithCommonCommands(std::move(description))), m_texts(texts)
{
}

std::vector<NE::CSpanningObject*> CSpanningObjectTool::GetSelected() const
{
    auto spans = GetSelection().Collect<NE::CSpanningObject>();
    std::erase_if(spans, [&](const NE::CSpanningObject* span) {
        return !span->IsKindOf(*GetDescription().picks.front());
    });
    return spans;
}

// Notes that are selected already do not say where it goes, as they do for accents.
void CSpanningObjectTool::Activate()
{
    if (IsAddMode() && GetEndHandle() != NotDrawn)
        ShowStatus("Press the mouse where the " + std::string(m_texts.noun) +
                   " is to begin, and let go where it is to end.");
}

bool CSpanningObjectTool::Add(const CPlace& place)
{
    NE::CEngraveSpanningObject* made = nullptr;
    const bool done =
        Edit(m_texts.add, [&](CUndoManager* undo) { made = Make(undo, place); }) && made;
    NE::CNotation* shown = done ? FindNotationOf(*made, *GetView()->GetScore()) : nullptr;
    if (shown) {
        shown = shown->GetFirstSegment();
        Select({ shown });
        if (GetEndHandle() != NotDrawn)
            BeginHandleDrag(*shown, GetEndHandle());
    }
    return done;
}

void CSpanningObjectTool::EditSelection()
{
    if (!*m_texts.hint)
        return CTool::EditSelection();
    AfxMessageBox("Drag the start or end handle of the " + std::string(m_texts.hint) +
                  " mark to change its length.");
}

// While marks are added, Esc only lets go of the last one; Enter or a right click leaves add mode.
bool CSpanningObjectTool::OnKeyDown(const CKeyMessage& message)
{
    const bool leaves =
        message.key == VK_ESCAPE || (message.key == VK_RETURN && !message.shift && !IsAddMode());
    if (!leaves || !GetView() || (GetSelected().empty() && !IsAddMode()))
        return false;
    GetView()->DeselectAll();
    return true;
}

// -- Kinds ------------------------------------------------------------------------------------

void CSpanningObjectTool::Choose(int kind)
{
    if (IsAddMode()) {
        m_kind = kind;
        return;
    }
    Edit(m_texts.changeKind, [&](CUndoManager* undo) {
        for (NE::CSpanningObject* span : GetSelected())
            SetKind(undo, *span, kind);
    });
}

int CSpanningObjectTool::GetState(int kind) const
{
    if (IsAddMode())
        return kind == m_kind;
    return CheckStateOf(GetSelected(), [&](const auto* span) { return GetKind(*span) == kind; });
}
