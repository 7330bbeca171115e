#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureSliceVoice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/Tool.h"
#include "view/Program.h"

#include <algorithm>

// The rest tool: rests are given to one voice or two, hidden, and given to the note before them by
// deleting them.

namespace {

using Rests = std::vector<NE::CRest*>;

class CRestTool : public CTool
{
public:
    CRestTool()
        : CTool({ .name = "&Rest",
                  .command = "Rests",
                  .palette = Palette::Rests,
                  .picks = { &NE::CRest::Class },
                  .menu = { "RestSingleVoice", "RestSplitVoices", "CollapseRests", "-", "HideRest",
                            "ShowHiddenRests", "-", "DivideTuplet", "JoinTuplets", "-",
                            "DeleteSelection" } })
    {
    }
    bool FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const override
    {
        return !selection.Collect<NE::CRest>().empty() && NE::GetSelectedChords(selection).empty();
    }
    bool CanAdd() const override { return false; }
    bool Add(const CPlace&) override
    {
        GetFrame().GetMouseModeMgr().SetMode(CMouseModeMgr::Select);
        ShowRefusal("Rests cannot be added. Select one to change it.");
        return true;
    }
    // Hidden rests cannot be selected, so the command that shows them has to work without.
    bool WantsActivationWithoutSelection() const override
    {
        return GetFrame().GetPaletteMgr().GetCurrentPalette() == Palette::Rests;
    }
    // From rest to rest, and to notes.
    bool OnKeyDown(const CKeyMessage& message) override { return OfferKeyToNotes(message); }

    void SelectRests(const std::vector<NE::CNotation*>& rests) const { Select(rests); }
    Rests GetRests() const { return GetView() ? GetSelection().Collect<NE::CRest>() : Rests(); }
};

const CToolEntry entry([] { return std::make_unique<CRestTool>(); });

// -- Voices -----------------------------------------------------------------------------------

template <bool Split>
void SetVoices(CRestTool& tool)
{
    constexpr int MiddleC = 60;
    std::vector<std::pair<NE::CTrack*, NE::CLocation>> places;
    const bool done = tool.GetView()->Edit("Change Voice", [&](CUndoManager* undo) {
        for (const NE::CRest* rest : tool.GetRests()) {
            const NE::CLocation start = rest->GetLocation(), end = rest->GetEndLocation();
            places.emplace_back(rest->GetTrack(), start);
            SetVoiceOfRange(*rest->GetTrack(), undo, start, end, MiddleC, Split, false);
            rest->GetTrack()->MarkMeasuresChanged(start.measure, start.measure);
        }
    });
    if (!done)
        return;
    // The same rests, which have others' names now.
    std::vector<NE::CNotation*> rests;
    for (const auto& [track, start] : places) {
        for (const int voice : NE::AllVoices) {
            NE::CChord* chord =
                tool.GetView()->GetScore()->FindChord(track, start.measure, start.slice, voice);
            if (chord && chord->IsRest())
                rests.push_back(chord);
        }
    }
    tool.SelectRests(rests);
}

template <bool Split>
int HasVoices(CRestTool& tool)
{
    return CheckStateOf(tool.GetRests(), [](const NE::CRest* rest) {
        return (rest->GetVoice() != NE::SingleVoice) == Split;
    });
}

// -- Hidden rests -----------------------------------------------------------------------------

NE::CTrackMeasureSliceVoice* GetRecord(const NE::CRest& rest)
{
    return rest.GetTrack()->GetSliceVoice(rest.GetLocation(), rest.GetVoice());
}

NE::CTrackMeasureSliceVoice* MakeRecord(CUndoManager* undo, const NE::CRest& rest)
{
    return rest.GetTrack()->MakeSliceVoice(undo, rest.GetLocation(), rest.GetVoice());
}

bool IsHidden(const NE::CRest* rest)
{
    const NE::CTrackMeasureSliceVoice* record = GetRecord(*rest);
    return record && record->GetRestPlacement();
}

// Some that are hidden are shown again first.
void HideOrShow(CRestTool& tool)
{
    const Rests rests = tool.GetRests();
    const bool hide = CheckStateOf(rests, IsHidden) == 0;
    tool.GetView()->Edit(hide ? "Hide Rest" : "Unhide Rest", [&](CUndoManager* undo) {
        for (const NE::CRest* rest : rests) {
            if (auto* record = hide ? MakeRecord(undo, *rest) : GetRecord(*rest))
                record->SetRestPlacement(undo, hide);
            rest->GetTrack()->GetTrackMeasure(rest->GetMeasureNumber())->SetNeedsEngraving(undo);
        }
    });
    if (hide)
        ShowStatus("Type r to see hidden rests, in grey.");
}

bool AreHiddenRestsShown(const CBVView& view)
{
    return view.GetStaffArrangement() &&
           view.GetStaffArrangement()->GetHiddenTypes().revealHiddenRests;
}

void ShowHiddenRests(CBVView& view)
{
    const bool show = !AreHiddenRestsShown(view);
    view.Edit(show ? "Reveal Hidden Rests" : "Hide Hidden Rests", [&](CUndoManager* undo) {
        auto types = view.GetStaffArrangement()->GetHiddenTypes();
        types.revealHiddenRests = show;
        view.GetStaffArrangement()->SetHiddenTypes(undo, types);
    });
}

// -- Tuplets ----------------------------------------------------------------------------------

NE::CTrackMeasureZone* GetTuplet(CRestTool& tool)
{
    const Rests rests = tool.GetRests();
    const NE::CRest* rest = rests.empty() ? nullptr : rests.front();
    const NE::CTrackMeasure* measure =
        rest ? rest->GetTrack()->FindTrackMeasure(rest->GetMeasureNumber()) : nullptr;
    NE::CTrackMeasureZone* zone =
        measure ? measure->FindZone(rest->GetVoice(), rest->GetSlice()) : nullptr;
    return zone && zone->IsTuplet() ? zone : nullptr;
}

bool IsInTuplet(CRestTool& tool) { return GetTuplet(tool) != nullptr; }

// -- Commands ---------------------------------------------------------------------------------

bool HasRests(CRestTool& tool) { return !tool.GetRests().empty(); }

const CCommands commands = {
    { .name = "RestSingleVoice",
      .text = "&One single voice",
      .letters = "1v sv",
      .picture = "#90",
      .run = SetVoices<false>,
      .enabled = HasRests,
      .checked = HasVoices<false> },
    { .name = "RestSplitVoices",
      .text = "&Two split voices",
      .letters = "2v uv lv",
      .picture = "#90,9,9 #90,22,18",
      .run = SetVoices<true>,
      .enabled = HasRests,
      .checked = HasVoices<true> },
    { .name = "HideRest",
      .text = "&Hide rest",
      .letters = "h",
      .picture = "#90 -6,26,28,4,1.4",
      .run = [](CAlsoWhilePlaying<CRestTool>& rests) { HideOrShow(rests.target); },
      .enabled = HasRests,
      .checked = [](CRestTool& tool) { return CheckStateOf(tool.GetRests(), IsHidden); } },
    { .name = "ShowHiddenRests",
      .text = "&Show hidden rests",
      .letters = "r",
      .picture = "@view-visible",
      .run = [](CAlsoWhilePlaying<CRestTool>& rests) { ShowHiddenRests(*rests.target.GetView()); },
      .checked =
          [](CRestTool& tool) {
              return int(tool.GetView() && AreHiddenRestsShown(*tool.GetView()));
          } },
    { .name = "DivideTuplet",
      .letters = "dt",
      .run =
          [](CRestTool& tool) {
              NE::CTrackMeasureZone* zone = GetTuplet(tool);
              tool.GetView()->Edit("Divide Tuplet in Two",
                                   [zone](CUndoManager* undo) { zone->DivideTuplet(undo); });
          },
      .enabled = IsInTuplet },
    { .name = "JoinTuplets",
      .letters = "jt",
      .run =
          [](CRestTool& tool) {
              NE::CTrackMeasureZone* zone = GetTuplet(tool);
              tool.GetView()->Edit("Combine Two Tuplets into One", [zone](CUndoManager* undo) {
                  zone->GetTrackMeasure()->CombineTuplets(undo, zone,
                                                          zone->GetNextOfSameKind(true));
              });
          },
      .enabled = IsInTuplet },
};

const CPalette palette(Palette::Rests, { "RestSingleVoice", "RestSplitVoices", "CollapseRests", "-",
                                         "HideRest", "ShowHiddenRests" });

}
