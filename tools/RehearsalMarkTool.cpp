#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/RehearsalMark.h"
#include "platform/ui/MessageBox.h"
#include "tools/TextTool.h"

// The tool of rehearsal marks: letters or words in a box over the highest staff, for all players.

namespace {

constexpr int BoxMargin = 36;

class CRehearsalMarkTool : public CTextTool
{
public:
    CRehearsalMarkTool()
        : CTextTool({ .name = "&Rehearsal Mark",
                      .command = "RehearsalMarks",
                      .palette = Palette::RehearsalMarks,
                      .picks = { &NE::CRehearsalMark::Class },
                      .menu = { "FinishText", "DeleteSelection", "-", "TextFont", "LargerText",
                                "SmallerText", "BoldText", "ItalicText" },
                      .menuTitle = "&Rehearsal" },
                    { .object = &NE::CRehearsalMark::Class,
                      .fontRole = NE::FontRehearsalMarks,
                      .fontTitle = "Select Font for Rehearsal Mark",
                      .frame = BoxMargin,
                      .hidden = &NE::CHideTypesOfObjects::rehearsalMarks })
    {
    }

    void EditSelection() override;

protected:
    NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) override;
    NE::CNotation* FindTextObjectAt(const CPlace& place) const override;
    CPoint GetBaseline(const CNewText& made) const override;
    CPoint GetBaseline(const NE::CNotation& object) const override
    {
        return object.GetAbsolutePosition();
    }
};

const CToolEntry entry([] { return std::make_unique<CRehearsalMarkTool>(); });

const CPalette palette(Palette::RehearsalMarks,
                       { "ShowRehearsalMarks", "-", "TextFont", "LargerText", "SmallerText",
                         "BoldText", "ItalicText" });

void CRehearsalMarkTool::EditSelection()
{
    AfxMessageBox(IsAddMode()
                      ? "Click the mouse where you want the rehearsal mark to be added. But note, "
                        "the rehearsal mark is always moved above the top staff."
                      : "Use the keyboard to edit the rehearsal mark text, and the Right and Left "
                        "Arrow keys to change the editing position.");
}

NE::CEngrave* CRehearsalMarkTool::CreateTextObject(CUndoManager* undo, const CNewText& made)
{
    NE::CConductor* conductor = GetView()->GetSong()->GetConductor();
    return made.PutInto(undo, conductor->MakeMark<NE::CEngraveRehearsalMark>(undo, made.location));
}

NE::CNotation* CRehearsalMarkTool::FindTextObjectAt(const CPlace& place) const
{
    return FindShown<NE::CEngraveRehearsalMark>(*GetView()->GetSong()->GetConductor(),
                                                place.location);
}

CPoint CRehearsalMarkTool::GetBaseline(const CNewText& made) const
{
    const NE::CNotateDC& dc = GetView()->GetScore()->GetMeasuringDC();
    return GetPlaceInLayer(
        made.location, nullptr, NE::CCell::RehearsalMarks,
        NE::CRehearsalMark::GetBox(dc, made.text, GetFontIndex(made.font), made.font.size));
}

}
