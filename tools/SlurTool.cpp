#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Slur.h"
#include "tools/SpanningObjectTool.h"

// The slur tool. A click makes a slur to the next note, or a press one that leads to where the button
// is let go. Arrows move the selected slurs by small steps.

namespace {

enum Way { AcrossNotes, ToNextNote, AccentToNextNote };
enum Direction { Up, Down, Left, Right };

class CSlurTool : public CSpanningObjectTool
{
public:
    CSlurTool()
        : CSpanningObjectTool(
              { .add = "Add Slur", .moved = "Phrase Mark", .noun = "slur", .hint = "Slur" },
              { .name = "&Slur",
                .command = "Slurs",
                .palette = Palette::Slurs,
                .picks = { &NE::CSlur::Class },
                .menu = { "SlurAcrossNotes", "SlurToNextNote", "AccentAndSlur", "-", "FitSlurAbove",
                          "FitSlurBelow", "-", "MoveSlurUp", "MoveSlurDown", "MoveSlurLeft",
                          "MoveSlurRight", "-", "BowSlurOut", "BowSlurIn" } })
    {
    }

    bool OnKeyDown(const CKeyMessage& message) override;

    void ChooseWay(Way way) { m_way = way; }
    bool IsWay(Way way) const { return m_way == way; }
    void Fit(bool above);
    int GetStateOfSide(bool above) const;
    // While one draws over several notes, only those that are there have a side.
    bool HasSide() const { return ChoosesSide() || !GetSelection().IsEmpty(); }
    void Nudge(Direction direction);
    void Bow(bool out);

private:
    // For the next slur, which otherwise goes where the user points.
    bool ChoosesSide() const { return IsAddMode() && m_way != AcrossNotes; }
    NE::CEngraveSpanningObject* Make(CUndoManager* undo, const CPlace& place) override;
    int GetEndHandle() const override
    {
        constexpr int End = 3;
        return m_way == AcrossNotes ? End : NotDrawn;
    }
    Way m_way = AcrossNotes;
    bool m_above = true;
};

const CToolEntry entry([] { return std::make_unique<CSlurTool>(); });

bool HasSelection(CSlurTool& tool) { return !tool.GetSelection().IsEmpty(); }

const auto AddWay = ToolChoices<CSlurTool, Way>(&CSlurTool::ChooseWay, &CSlurTool::IsWay);

const auto FitTo =
    ToolChoices<CSlurTool, bool>(&CSlurTool::Fit, &CSlurTool::GetStateOfSide, &CSlurTool::HasSide);

CCommandRow Move(Direction direction, const char* name, const char* text, const char* gesture,
                 const char* picture)
{
    return { .name = name,
             .text = text,
             .gesture = gesture,
             .picture = picture,
             .run = [direction](CSlurTool& tool) { tool.Nudge(direction); },
             .enabled = HasSelection };
}

// clang-format off
const CCommands commands = {
    AddWay(AcrossNotes,      "SlurAcrossNotes", "Add slur across &multiple notes", "m", "#213,4,14 #213,13,14 #213,22,14 ~6,20,27,20,6"),
    AddWay(ToNextNote,       "SlurToNextNote",  "Add slur between &pair of notes", "p", "#213,6,14 #213,20,14 ~9,20,24,20,6"),
    AddWay(AccentToNextNote, "AccentAndSlur",   "Add accent and slur to next note", ">", "#169,9,4 #213,6,18 #213,20,18 ~9,23,24,23,5"),
    FitTo(true,  "FitSlurAbove", "Fit slur &above notes", "a", "~5,11,29,11,-7 #213,6,24 #213,20,24"),
    FitTo(false, "FitSlurBelow", "Fit slur &below notes", "b", "#213,6,14 #213,20,14 ~5,20,29,20,7"),
    Move(Up,    "MoveSlurUp",    "Move slur &up",    "Up Arrow",    "~4,25,30,25,-6 -17,15,17,4 -17,4,14,8 -17,4,20,8"),
    Move(Down,  "MoveSlurDown",  "Move slur &down",  "Down Arrow",  "~4,11,30,11,-6 -17,14,17,25 -17,25,14,21 -17,25,20,21"),
    Move(Left,  "MoveSlurLeft",  "Move slur &left",  "Left Arrow",  "~4,12,30,12,-6 -11,20,23,20 -11,20,15,17 -11,20,15,23"),
    Move(Right, "MoveSlurRight", "Move slur &right", "Right Arrow", "~4,12,30,12,-6 -11,20,23,20 -23,20,19,17 -23,20,19,23"),
    { .name = "BowSlurOut", .text = "Bow slur &out", .letters = "o",
      .picture = "~5,22,29,22,-4 ~5,22,29,22,-16",
      .run = [](CSlurTool& tool) { tool.Bow(true); },  .enabled = HasSelection },
    { .name = "BowSlurIn", .text = "Bow slur &in",  .letters = "i",
      .picture = "~5,18,29,18,-4 -17,3,17,11 -17,11,14,8 -17,11,20,8",
      .run = [](CSlurTool& tool) { tool.Bow(false); }, .enabled = HasSelection },
};

const CPalette palette(Palette::Slurs, { "SlurAcrossNotes", "SlurToNextNote", "AccentAndSlur", "-",
    "FitSlurAbove", "FitSlurBelow", "-", "MoveSlurUp", "MoveSlurDown", "MoveSlurLeft",
    "MoveSlurRight", "BowSlurOut", "BowSlurIn", "-",
    "StartToPreviousMeasure", "StartToNextMeasure", "EndToNextMeasure", "EndToPreviousMeasure" });
// clang-format on

// -- New slurs --------------------------------------------------------------------------------

NE::CEngraveSpanningObject* CSlurTool::Make(CUndoManager* undo, const CPlace& place)
{
    NE::CScore& score = *place.view.GetScore();
    if (m_way == AcrossNotes) {
        // On a note of two voices it goes on the side of that voice, else where the user points.
        constexpr int MiddleLine = 4;
        const int voice = place.noteHead ? place.noteHead->GetVoice() : NE::SingleVoice;
        const bool above =
            voice == NE::SingleVoice ? place.step < MiddleLine : voice == NE::UpperVoice;
        const NE::CSlur* slur =
            score.CreateSlur(undo, place.track, place.location, place.GetHeight(), above);
        return slur ? slur->GetEngraveSlur() : nullptr;
    }
    const NE::CChord* chord =
        score.FindNoteChordAt(&place.track, place.location.measure, place.location.slice,
                              m_above ? NE::UpperVoice : NE::LowerVoice);
    const NE::SlurSide side = m_above ? NE::SlurSide::Above : NE::SlurSide::Below;
    NE::CSlur* slur =
        chord && !chord->IsRest() ? score.AddSlurToNextAttack(undo, *chord, side) : nullptr;
    if (!slur)
        NE::Refuse("Click a note that is followed by another: the slur joins the two.");
    if (m_way == AccentToNextNote) {
        place.track.MakeSlice(undo, chord->GetLocation())
            ->MakeVoice(undo, chord->GetVoice())
            ->MakeArticulation(undo)
            ->AddKind(undo, NE::CEngraveArticulation::MediumAccent, m_above);
    }
    return slur->GetEngraveSlur();
}

// -- Changes ----------------------------------------------------------------------------------

bool CSlurTool::OnKeyDown(const CKeyMessage& message)
{
    if (CSpanningObjectTool::OnKeyDown(message))
        return true;
    if (message.shift || message.control || message.alt || !GetView() || GetSelected().empty())
        return false;
    switch (message.key) {
    case VK_UP: Nudge(Up); return true;
    case VK_DOWN: Nudge(Down); return true;
    case VK_LEFT: Nudge(Left); return true;
    case VK_RIGHT: Nudge(Right); return true;
    default: return false;
    }
}

void CSlurTool::Nudge(Direction direction)
{
    constexpr int Step = 8;
    static constexpr struct
    {
        const char* name;
        CSize distance;
    } Moves[] = { { "Up", { 0, -Step } },
                  { "Down", { 0, Step } },
                  { "Left", { -Step, 0 } },
                  { "Right", { Step, 0 } } };
    const auto slurs = GetSelected();
    if (slurs.empty())
        return;
    // Steps in one direction are undone together. Addresses are even enough to hold it.
    const auto subject = reinterpret_cast<std::uintptr_t>(slurs.front()->GetSpan()) + direction;
    EditEach<NE::CSlur>(
        std::string("Move Slur ") + Moves[direction].name,
        [&](CUndoManager* undo, auto& slur) { slur.Shift(undo, Moves[direction].distance); },
        subject);
}

void CSlurTool::Bow(bool out)
{
    constexpr int Step = 8;
    EditEach<NE::CSlur>(out ? "Bow Slur Out" : "Bow Slur End", [&](CUndoManager* undo, auto& slur) {
        slur.Bow(undo, out ? Step : -Step);
    });
}

void CSlurTool::Fit(bool above)
{
    if (IsAddMode())
        m_above = above;
    if (GetSelection().IsEmpty())
        return;
    EditEach<NE::CSlur>(above ? "Fit Slur Above Notes" : "Fit Slur Below Notes",
                        [&](CUndoManager* undo, auto& slur) {
                            slur.FitToNotes(undo,
                                            above ? NE::SlurSide::Above : NE::SlurSide::Below);
                        });
}

int CSlurTool::GetStateOfSide(bool above) const
{
    if (ChoosesSide())
        return m_above == above;
    return CheckStateOf(GetSelection().Collect<NE::CSlur>(),
                        [above](const auto* slur) { return slur->IsAbove() == above; });
}

}
