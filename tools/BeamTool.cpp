#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/model/Track.h"
#include "engine/model/TrackAttacks.h"
#include "engine/model/TrackMeasureSlice.h"
#include "engine/model/TrackMeasureSliceVoice.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/Score.h"
#include "tools/Tool.h"
#include "tools/ToolMgr.h"

// The beam tool: joins chords with their neighbours by beams, or gives them flags.

namespace {

using Group = NE::CEngraveBeamGroup;

enum Beams { Right, Left, Both, FewerLeft, FewerRight, Flags, Default };

class CBeamTool : public CTool
{
public:
    CBeamTool()
        : CTool({ .place = 3,
                  .name = "&Beam",
                  .command = "Beams",
                  .palette = 1606,
                  .menu = { "BeamRight", "BeamLeft", "BeamBoth", "FewerBeamsLeft",
                            "FewerBeamsRight", "-", "BeamsToFlags", "DefaultBeams" } })
    {
    }

    std::vector<const CRuntimeClass*> GetSelectableClasses() const override;
    bool Edits(const NE::CSelectedNotationList& selection) const override;
    void Deactivate() override;
    bool Add(const CPlace& place) override;
    void DeleteSelection() override { Choose(Flags); }
    bool OnKeyDown(const CKeyMessage& message) override { return OfferKeyToNotes(message); }

    // In add mode, what a click does; in select mode, at once.
    void Choose(Beams beams);
    int GetState(Beams beams) const;

private:
    Beams m_beams = Both;
};

const CToolEntry entry([] { return std::make_unique<CBeamTool>(); });

// clang-format off
// A note in the middle with its beams; the stems beside it are its neighbours.
#define STEMS "#71,12,25 -18,5,18,23,1.2 "
const CCommands commands = {
    ToolChoice<CBeamTool>(Right,      "BeamRight", 35600,       "Beam &right",         "r",  STEMS "-18,6,31,6,3",                            "Beam right (r)"),
    ToolChoice<CBeamTool>(Left,       "BeamLeft", 35601,        "Beam &left",          "l",  STEMS "-5,6,18,6,3",                             "Beam left (l)"),
    ToolChoice<CBeamTool>(Both,       "BeamBoth", 35602,        "Beam left &and right","==", STEMS "-5,6,31,6,3",                             "Beam left and right (==)"),
    ToolChoice<CBeamTool>(FewerLeft,  "FewerBeamsLeft", 35603,  "F&ewer beams on left, more on right",  "-=", STEMS "-5,6,31,6,3 -18,11,31,11,3", "Fewer beams on left, more on right (-=)"),
    ToolChoice<CBeamTool>(FewerRight, "FewerBeamsRight", 35604, "&More beams on left, fewer on right",  "=-", STEMS "-5,6,31,6,3 -5,11,18,11,3",  "More beams on left, fewer on right (=-)"),
    ToolChoice<CBeamTool>(Flags,      "BeamsToFlags", 35605,    "Change beams to &flags", "f", "#215,4,12 #215,19,12",                         "Change beams to flags (f)"),
    ToolChoice<CBeamTool>(Default,    "DefaultBeams", 35606,    "&Default beams",      "d",  "#71,5,25 #71,20,25 -11.4,6,11.4,23 -26.4,6,26.4,23 -11,7,27,7,3", "Default beams (d)"),
};
#undef STEMS
// clang-format on

const CPalette palette(1606,
                       { "NoteValues", "-", "BeamRight", "BeamLeft", "BeamBoth", "FewerBeamsLeft",
                         "FewerBeamsRight", "BeamsToFlags", "DefaultBeams" });

// -- How a chord is beamed --------------------------------------------------------------------

// To each side fully, or with fewer beams than to the other.
struct CSides
{
    explicit CSides(const NE::CChord& chord)
    {
        const NE::CBeamNode* node = chord.GetBeamNode();
        const int left = node && node->GetPrevious() ? node->joinedLeft : 0;
        const int right = node && node->GetNext() ? node->right : 0;
        fewerRight = left && right && right < left;
        fewerLeft = left && right && left < right;
        toRight = right;
        toLeft = left;
    }
    bool toLeft, toRight, fewerLeft, fewerRight;
};

bool HasBeams(const NE::CChord& chord, Beams beams)
{
    const CSides sides(chord);
    switch (beams) {
    case Right: return sides.toRight && !sides.toLeft;
    case Left: return sides.toLeft && !sides.toRight;
    case Both: return sides.toLeft && sides.toRight && !sides.fewerLeft && !sides.fewerRight;
    case FewerLeft: return sides.fewerLeft;
    case FewerRight: return sides.fewerRight;
    case Flags: return !sides.toLeft && !sides.toRight;
    case Default: return false;
    }
    return false;
}

NE::CChord* FindNeighbour(const NE::CChord& chord, bool right)
{
    const NE::CTrack& track = *chord.GetTrack();
    const NE::CLocation here = chord.GetLocation();
    const NE::CLocation next =
        right ? FindNextAttackInVoice(track, here, false, NE::CLocation(here.measure + 1),
                                      chord.GetVoice())
              : FindPrevAttackInVoice(track, here, false, NE::CLocation(here.measure - 1),
                                      chord.GetVoice());
    return next.measure == here.measure
               ? chord.GetScore()->FindChord(&track, next.measure, next.slice, chord.GetVoice())
               : nullptr;
}

NE::CTrackMeasureSliceVoice* VoiceOf(CUndoManager* undo, const NE::CChord& chord)
{
    return chord.GetTrack()
        ->GetSliceAtLocation(chord.GetLocation(), undo, true)
        ->GetVoice(chord.GetVoice(), undo, true);
}

void Link(CUndoManager* undo, const NE::CChord* first, const NE::CChord* second, Group::Kind kind)
{
    if (!first || !second)
        return;
    const auto place = [](const NE::CChord& chord) {
        const NE::CLocation location = chord.GetLocation();
        return Group::Chord{ chord.GetTrack(), location.measure, location.slice, chord.GetVoice() };
    };
    Group* group = VoiceOf(undo, *first)->MakeBeamGroup(undo);
    group->SetChords(undo, place(*first), place(*second));
    group->SetKind(undo, kind);
}

void Unlink(CUndoManager* undo, const NE::CChord* first)
{
    if (Group* group = first ? VoiceOf(undo, *first)->GetBeamGroup() : nullptr)
        group->Delete(undo);
}

void SetBeams(CUndoManager* undo, const NE::CChord& chord, Beams beams)
{
    const CSides sides(chord);
    const NE::CChord *left = FindNeighbour(chord, false), *right = FindNeighbour(chord, true);
    if (beams == Default) {
        Unlink(undo, left);
        Unlink(undo, &chord);
        return;
    }
    const bool wantsRight = beams != Left && beams != Flags;
    const bool wantsLeft = beams != Right && beams != Flags;
    if (wantsRight != sides.toRight)
        Link(undo, &chord, right, wantsRight ? Group::Join : Group::Break);
    else if (sides.fewerRight && (beams == Right || beams == Both))
        Link(undo, &chord, right, Group::Connect);
    else if (!sides.fewerRight && beams == FewerRight)
        Link(undo, &chord, right, Group::TakeAway);
    if (wantsLeft != sides.toLeft)
        Link(undo, left, &chord, wantsLeft ? Group::Join : Group::Break);
    else if (sides.fewerLeft && (beams == Left || beams == Both))
        Link(undo, left, &chord, Group::Connect);
    else if (!sides.fewerLeft && beams == FewerLeft)
        Link(undo, left, &chord, Group::TakeAway);
}

// ---------------------------------------------------------------------------------------------

std::vector<const CRuntimeClass*> CBeamTool::GetSelectableClasses() const
{
    if (GetToolMgr().selectionMode == CToolMgr::Beams)
        return { &NE::CChord::Class };
    return {};
}

bool CBeamTool::Edits(const NE::CSelectedNotationList& selection) const
{
    return GetToolMgr().selectionMode == CToolMgr::Beams &&
           !NE::GetSelectedChords(selection).empty();
}

// Clicks mean notes again.
void CBeamTool::Deactivate()
{
    if (GetToolMgr().selectionMode == CToolMgr::Beams)
        GetToolMgr().selectionMode = CToolMgr::Notes;
}

bool CBeamTool::Add(const CPlace& place)
{
    const NE::CChord* chord = place.FindChord();
    if (!chord || chord->IsRest())
        return false;
    if (HasBeams(*chord, m_beams)) {
        ShowStatus("The note has these beams already.");
        return true;
    }
    const NE::CNotationPtr handle(*chord);
    if (Edit("Change Beam", [&](CUndoManager* undo) { SetBeams(undo, *chord, m_beams); }))
        Select({ handle.GetNotation() });
    return true;
}

void CBeamTool::Choose(Beams beams)
{
    if (IsAddMode()) {
        m_beams = beams;
        return;
    }
    Edit("Change Beams", [&](CUndoManager* undo) {
        for (const NE::CChord* chord : NE::GetSelectedChords(GetSelection())) {
            if (!HasBeams(*chord, beams))
                SetBeams(undo, *chord, beams);
        }
    });
}

int CBeamTool::GetState(Beams beams) const
{
    if (IsAddMode())
        return beams == m_beams;
    return CheckStateOf(NE::GetSelectedChords(GetSelection()),
                        [beams](auto* chord) { return HasBeams(*chord, beams); });
}

}
