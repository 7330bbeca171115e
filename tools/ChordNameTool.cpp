#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/values/ChordSymbol.h"
#include "engine/notation/Score.h"
#include "engine/notation/VerticalMeasure.h"
#include "engine/notation/marks/ChordName.h"
#include "tools/TextDialogs.h"
#include "tools/TextTool.h"

// The tool of chord names. They stand over the highest staff, for all players; Tab leads from one to
// the next, or to the next beat.

namespace {

class CChordNameTool : public CTextTool
{
public:
    CChordNameTool()
        : CTextTool({ .name = "&Chord Name",
                      .command = "ChordNames",
                      .palette = Palette::ChordNames,
                      .picks = { &NE::CChordName::Class },
                      .menu = { "ChordNameDialog", "-", "NextChordName", "PreviousChordName",
                                "ShiftChordNameRight", "ShiftChordNameLeft", "-", "TextFont",
                                "LargerText", "SmallerText", "BoldText", "ItalicText", "-",
                                "ShowChordNames", "TranscribeChordNames", "RemoveChordNames",
                                "ChordNameStyles", "-", "DeleteSelection" },
                      .menuTitle = "&Chord" },
                    { .object = &NE::CChordName::Class,
                      .fontRole = NE::FontChordNames,
                      .fontTitle = "Select Font for Chord Name",
                      .isCentred = true,
                      .hidden = &NE::CHideTypesOfObjects::chordNames })
    {
    }

    void EditSelection() override;
    bool OnKeyDown(const CKeyMessage& message) override;
    // A selected name gives way to the letters of the palettes.
    bool TakesLettersOf(const CCommandRow&) const override { return IsAddMode(); }

    enum Way { Forward, Back };
    void Advance(Way way);
    void Shift(Way way);

protected:
    NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) override;
    NE::CNotation* FindTextObjectAt(const CPlace& place) const override
    {
        return FindShown<NE::CEngraveChordName>(GetConductor(), place.location);
    }
    CPoint GetBaseline(const CNewText& made) const override;
    using CTextTool::GetBaseline;
    bool OnTypedKey(const CKeyMessage& message) override;
    std::string GetHint() const override { return "Tab leads to the next beat, Enter finishes."; }

private:
    NE::CConductor& GetConductor() const { return *GetView()->GetSong()->GetConductor(); }
    NE::CChordName* GetSelected() const
    {
        const auto names = GetSelection().Collect<NE::CChordName>();
        return names.empty() ? nullptr : names.front();
    }
};

const CToolEntry entry([] { return std::make_unique<CChordNameTool>(); });

// -- Commands ---------------------------------------------------------------------------------

constexpr auto HasNames = &CChordNameTool::HasTexts;

const CCommands commands = {
    { .name = "ChordNameDialog",
      .text = "Enter chord name using dialog box",
      .gesture = "Shift + Enter",
      .picture = "@document-edit",
      .tip = "Enter chord name using dialog box (Shift + Enter)",
      .run = &CChordNameTool::EditSelection,
      .enabled = HasNames },
    { .name = "NextChordName",
      .text = "&Next chord name position",
      .gesture = "Tab",
      .picture = "@go-next",
      .tip = "Next chord name position (Tab)",
      .run = [](CChordNameTool& tool) { tool.Advance(CChordNameTool::Forward); },
      .enabled = HasNames },
    { .name = "PreviousChordName",
      .text = "&Previous chord name position",
      .gesture = "Shift + Tab",
      .picture = "@go-previous",
      .tip = "Previous chord name position (Shift + Tab)",
      .run = [](CChordNameTool& tool) { tool.Advance(CChordNameTool::Back); },
      .enabled = HasNames },
    { .name = "ShiftChordNameRight",
      .text = "Shift position &right",
      .keys = "Shift+Right",
      .picture = "'C7',1,19 -20,14,30,14,2 -25,9,31,14.5,2 -25,19,31,13.5,2",
      .tip = "Shift position right (Shift + Right Arrow)",
      .run = [](CChordNameTool& tool) { tool.Shift(CChordNameTool::Forward); },
      .enabled = HasNames },
    { .name = "ShiftChordNameLeft",
      .text = "Shift position &left",
      .keys = "Shift+Left",
      .picture = "'C7',16,19 -4,14,14,14,2 -9,9,3,14.5,2 -9,19,3,13.5,2",
      .tip = "Shift position left (Shift + Left Arrow)",
      .run = [](CChordNameTool& tool) { tool.Shift(CChordNameTool::Back); },
      .enabled = HasNames },
};

const CPalette palette(Palette::ChordNames,
                       { "ShowChordNames", "-", "ChordNameDialog", "-", "TextFont", "LargerText",
                         "SmallerText", "BoldText", "ItalicText", "-", "NextChordName",
                         "PreviousChordName", "-", "ShiftChordNameRight", "ShiftChordNameLeft" });

// -- Typing -----------------------------------------------------------------------------------

// The user has chosen sharps and flats, so they stay.
NE::CEngrave* CChordNameTool::CreateTextObject(CUndoManager* undo, const CNewText& made)
{
    auto* name = GetConductor().MakeMark<NE::CEngraveChordName>(undo, made.location);
    name->SetAdjusted(undo, true);
    made.PutInto(undo, name);
    name->SetText(undo,
                  NE::ReadTypedChordName(*GetView()->GetScore(), made.location.measure, made.text));
    return name;
}

CPoint CChordNameTool::GetBaseline(const CNewText& made) const
{
    const int ascent = GetAscent(made.font);
    const CPoint top = GetPlaceInLayer(made.location, nullptr, NE::CCell::ChordNames,
                                       CRect{ 0, 0, 2 * ascent, ascent });
    return { top.x, top.y + ascent };
}

// The nearest name up to the next beat, or else a new one on that beat.
void CChordNameTool::Advance(Way way)
{
    NE::CLocation from = m_new.location;
    if (const NE::CChordName* name = GetSelected())
        from = name->GetLocation();
    FinishTyping();
    NE::CConductor& conductor = GetConductor();
    const bool back = way == Back;
    NE::CLocation next = conductor.StepBeat(from, back);
    if (next == from || next >= conductor.GetEndLocation()) {
        ShowStatus(back ? "This is the first beat." : "This was the last beat.");
        return;
    }
    const NE::CTrackMeasureSlice* slice =
        back ? conductor.GetSliceAtOrBefore(from) : conductor.GetSliceAtOrAfter(from);
    for (; slice; slice = back ? conductor.GetPrevSlice(slice) : conductor.GetNextSlice(slice)) {
        const NE::CLocation there = slice->GetLocation();
        if (back ? there < next : there > next)
            break;
        if (there != from && slice->FindMark<NE::CEngraveChordName>()) {
            next = there;
            break;
        }
    }
    if (NE::CNotation* name = FindShown<NE::CEngraveChordName>(conductor, next))
        Type(*name);
    else
        TypeNew({ .track = &conductor, .location = next });
}

bool CChordNameTool::OnTypedKey(const CKeyMessage& message)
{
    if (message.key != VK_TAB)
        return false;
    Advance(message.shift ? Back : Forward);
    return true;
}

// -- Selected names ---------------------------------------------------------------------------

bool CChordNameTool::OnKeyDown(const CKeyMessage& message)
{
    if (message.key != VK_TAB || !GetView() || !GetSelected() || !NotWhilePlaying())
        return CTextTool::OnKeyDown(message);
    Advance(message.shift ? Back : Forward);
    return true;
}

// To the next place where anything stands, in whatever staff.
void CChordNameTool::Shift(Way way)
{
    FinishTyping();
    const NE::CChordName* name = GetSelected();
    if (!name)
        return;
    const NE::CLocation from = name->GetLocation();
    const NE::CVerticalMeasure& column = *GetView()->GetScore()->GetVerticalMeasure(from.measure);
    const NE::CVerticalSlice* slice = way == Back ? column.FindSliceBefore(from.slice, true, true)
                                                  : column.FindSliceAfter(from.slice, true, true);
    NE::CConductor& conductor = GetConductor();
    if (!slice || FindShown<NE::CEngraveChordName>(conductor, slice->GetLocation())) {
        ShowStatus(slice ? "Another chord name stands there." : "The music ends here.");
        return;
    }
    const NE::CLocation to = slice->GetLocation();
    const bool done = Edit("Shift Chord Name Position", [&](CUndoManager* undo) {
        name->GetEngraveChordName()->SetParent(undo, conductor.MakeSlice(undo, to));
    });
    if (NE::CNotation* moved = done ? FindShown<NE::CEngraveChordName>(conductor, to) : nullptr)
        Select({ moved });
}

void CChordNameTool::EditSelection()
{
    EditInDialog("Change Chord Name",
                 [this](const std::string& text, const NE::CFontDescription& font) {
                     return AskForChordName(*GetView(), text, font);
                 });
}

}
