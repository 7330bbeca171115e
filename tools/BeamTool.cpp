#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/notation/Beam.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/Score.h"
#include "tools/frame/Tool.h"
#include "tools/frame/ToolMgr.h"

// The beam tool: joins chords with their neighbours by beams, or gives them flags.

namespace {

using Group = NE::CEngraveBeamGroup;

enum Beams { Right, Left, Both, FewerLeft, FewerRight, Flags, Default };

class CBeamTool : public CTool
{
public:
    CBeamTool()
        : CTool({ .name = "&Beam",
                  .command = "Beams",
                  .palette = Palette::Beams,
                  .menu = { "BeamRight", "BeamLeft", "BeamBoth", "FewerBeamsLeft",
                            "FewerBeamsRight", "-", "BeamsToFlags", "DefaultBeams" } })
    {
    }

    std::vector<const CRuntimeClass*> GetSelectableClasses() const override;
    bool FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const override;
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
    ToolChoice<CBeamTool>(Right,      "BeamRight",       "Beam &right",         "r",  STEMS "-18,6,31,6,3",                            "Beam right (r)"),
    ToolChoice<CBeamTool>(Left,       "BeamLeft",        "Beam &left",          "l",  STEMS "-5,6,18,6,3",                             "Beam left (l)"),
    ToolChoice<CBeamTool>(Both,       "BeamBoth",        "Beam left &and right","==", STEMS "-5,6,31,6,3",                             "Beam left and right (==)"),
    ToolChoice<CBeamTool>(FewerLeft,  "FewerBeamsLeft",  "F&ewer beams on left, more on right",  "-=", STEMS "-5,6,31,6,3 -18,11,31,11,3", "Fewer beams on left, more on right (-=)"),
    ToolChoice<CBeamTool>(FewerRight, "FewerBeamsRight", "&More beams on left, fewer on right",  "=-", STEMS "-5,6,31,6,3 -5,11,18,11,3",  "More beams on left, fewer on right (=-)"),
    ToolChoice<CBeamTool>(Flags,      "BeamsToFlags",    "Change beams to &flags", "f", "#215,4,12 #215,19,12",                         "Change beams to flags (f)"),
    ToolChoice<CBeamTool>(Default,    "DefaultBeams",    "&Default beams",      "d",  "#71,5,25 #71,20,25 -11.4,6,11.4,23 -26.4,6,26.4,23 -11,7,27,7,3", "Default beams (d)"),
};
#undef STEMS
// clang-format on

const CPalette palette(Palette::Beams,
                       { "NoteValues", "-", "BeamRight", "BeamLeft", "BeamBoth", "FewerBeamsLeft",
                         "FewerBeamsRight", "BeamsToFlags", "DefaultBeams" });

// -- How a chord is beamed --------------------------------------------------------------------

// The number of beams to each side.
struct CSides
{
    explicit CSides(const NE::CChord& chord)
    {
        const NE::CBeamNode* node = chord.GetBeamNode();
        left = node && node->GetPrevious() ? node->joinedLeft : 0;
        right = node && node->GetNext() ? node->right : 0;
    }
    int left, right;
};

bool HasBeamState(const NE::CChord& chord, Beams beams)
{
    const auto [left, right] = CSides(chord);
    switch (beams) {
    case Right: return right && !left;
    case Left: return left && !right;
    case Both: return left && left == right;
    case FewerLeft: return left && left < right;
    case FewerRight: return right && right < left;
    case Flags: return !left && !right;
    case Default: return false;
    }
    return false;
}

NE::CTrackMeasureSliceVoice* VoiceOf(CUndoManager* undo, const NE::CChord& chord)
{
    return chord.GetTrack()
        ->MakeSlice(undo, chord.GetLocation())
        ->MakeVoice(undo, chord.GetVoice());
}

void Link(CUndoManager* undo, const NE::CChord& first, const NE::CChord& second, Group::Kind kind)
{
    const auto place = [](const NE::CChord& chord) {
        const NE::CLocation location = chord.GetLocation();
        return Group::Chord{ chord.GetTrack(), location.measure, location.slice, chord.GetVoice() };
    };
    Group* group = VoiceOf(undo, first)->MakeBeamGroup(undo);
    group->SetChords(undo, place(first), place(second));
    group->SetKind(undo, kind);
}

void Unlink(CUndoManager* undo, const NE::CChord& first)
{
    NE::CTrackMeasureSlice* slice = first.GetTrackSlice();
    const NE::CTrackMeasureSliceVoice* voice = slice ? slice->GetVoice(first.GetVoice()) : nullptr;
    if (voice && voice->GetBeamGroup())
        voice->GetBeamGroup()->Delete(undo);
}

enum class Side { None, Fewer, All };

// `beams`: how many the two have in common now.
void SetSide(CUndoManager* undo, const NE::CChord* first, const NE::CChord* second, int beams,
             Side wanted)
{
    if (!first || !second)
        return;
    const int most = std::min(first->durationClass, second->durationClass);
    if (wanted == Side::None && beams)
        Link(undo, *first, *second, Group::Break);
    else if (wanted == Side::Fewer && beams != 1)
        Link(undo, *first, *second, Group::TakeAway);
    else if (wanted == Side::All && beams < most)
        Link(undo, *first, *second, beams ? Group::Connect : Group::Join);
}

void ApplyBeamCommand(CUndoManager* undo, const NE::CChord& chord, Beams beams)
{
    const CSides sides(chord);
    const NE::CChord *left = FindBeamNeighbour(chord, false),
                     *right = FindBeamNeighbour(chord, true);
    if (beams == Default) {
        Unlink(undo, chord);
        if (left)
            Unlink(undo, *left);
        return;
    }
    SetSide(undo, &chord, right, sides.right,
            beams == Left || beams == Flags ? Side::None
            : beams == FewerRight           ? Side::Fewer
                                            : Side::All);
    SetSide(undo, left, &chord, sides.left,
            beams == Right || beams == Flags ? Side::None
            : beams == FewerLeft             ? Side::Fewer
                                             : Side::All);
}

// ---------------------------------------------------------------------------------------------

std::vector<const CRuntimeClass*> CBeamTool::GetSelectableClasses() const
{
    if (GetToolMgr().selectionMode == CToolMgr::Beams)
        return { &NE::CChord::Class };
    return {};
}

bool CBeamTool::FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const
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
    if (!chord || chord->IsRest()) {
        ShowStatus("Click a note that is to have the beams.");
        return false;
    }
    if (HasBeamState(*chord, m_beams)) {
        ShowStatus("The note has these beams already.");
        return true;
    }
    const NE::CNotationPtr handle(*chord);
    if (Edit("Change Beam", [&](CUndoManager* undo) { ApplyBeamCommand(undo, *chord, m_beams); }))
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
            if (!HasBeamState(*chord, beams))
                ApplyBeamCommand(undo, *chord, beams);
        }
    });
}

int CBeamTool::GetState(Beams beams) const
{
    if (IsAddMode())
        return beams == m_beams;
    return CheckStateOf(NE::GetSelectedChords(GetSelection()),
                        [beams](auto* chord) { return HasBeamState(*chord, beams); });
}

}
