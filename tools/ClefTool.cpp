#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/DrumPlaces.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Clef.h"
#include "engine/notation/Measure.h"
#include "engine/notation/Score.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/MessageBox.h"
#include "tools/frame/Tool.h"
#include "view/SongDocument.h"
#include "view/SongForm.h"

#include <QPainter>

#include <algorithm>

// The clef tool. A clef at the start of a measure holds as far as the one that stood there before; one
// in the middle holds to the end of its measure.

namespace {

const std::vector<NE::ClefCode> Clefs = { NE::ClefTreble,    NE::ClefBass,      NE::ClefAlto,
                                          NE::ClefTenor,     NE::ClefTreble8Up, NE::ClefTreble8Down,
                                          NE::ClefPercussion };
const CForm::Texts ClefNames = { "Treble",          "Bass",     "Alto", "Tenor", "Treble clef 8va",
                                 "Treble clef 8vb", "Drum clef" };

// Drums on one line can have any clef, which changes nothing but the sign. Those of a kit have their own
// places on five lines, and always the drum clef: then there is nothing to set.
bool TakesClef(const NE::CTrack& track, NE::ClefCode clef)
{
    if (HasDrumPlaces(track) && clef != NE::ClefPercussion)
        NE::Refuse("A drum kit on five lines keeps its own clef.");
    if (clef == NE::ClefPercussion && !track.IsPercussion())
        NE::Refuse("Only a staff of drums can have the drum clef.");
    return !HasDrumPlaces(track);
}

constexpr const char* SetClefEdit = "Set Clef";

class CClefTool : public CTool
{
public:
    CClefTool()
        : CTool({ .name = "&Clef",
                  .command = "Clefs",
                  .palette = Palette::Clefs,
                  .picks = { &NE::CClef::Class },
                  .menu = { "TrebleClef", "BassClef", "AltoClef", "TenorClef", "TrebleClef8va",
                            "TrebleClef8vb", "DrumClef", "-", "ChangeClef", "SetClefInRange", "-",
                            "DeleteSelection" } })
    {
    }

    bool Add(const CPlace& place) override;
    void EditSelection() override;
    void DeleteSelection() override;

    void Choose(NE::ClefCode clef);
    int GetState(NE::ClefCode clef) const;
    void AskForRange() const;

private:
    void Set(NE::ClefCode clef); // to what is selected

    NE::ClefCode m_clef = NE::ClefTreble;
};

const CToolEntry entry([] { return std::make_unique<CClefTool>(); });

// clang-format off
const CCommands commands = {
    ToolChoice<CClefTool>(NE::ClefTreble,      "TrebleClef",    "&Treble",          "t",   "#97",  "Treble clef (t)"),
    ToolChoice<CClefTool>(NE::ClefBass,        "BassClef",      "&Bass",            "b",   "#98",  "Bass clef (b)"),
    ToolChoice<CClefTool>(NE::ClefAlto,        "AltoClef",      "&Alto",            "a",   "#99,12,14 -6,6,28,6,0.7 -6,10,28,10,0.7 -6,14,28,14,0.7 -6,18,28,18,0.7 -6,22,28,22,0.7",  "Alto clef (a)"),
    ToolChoice<CClefTool>(NE::ClefTenor,       "TenorClef",     "Te&nor",           "n",   "#99,12,10 -6,6,28,6,0.7 -6,10,28,10,0.7 -6,14,28,14,0.7 -6,18,28,18,0.7 -6,22,28,22,0.7",  "Tenor clef (n)"),
    ToolChoice<CClefTool>(NE::ClefTreble8Up,   "TrebleClef8va", "Treble clef 8&va", "8va", "#100", "Treble clef 8va (8va)"),
    ToolChoice<CClefTool>(NE::ClefTreble8Down, "TrebleClef8vb", "Treble clef 8vb",  "8vb", "#101", "Treble clef 8vb (8vb)"),
    ToolChoice<CClefTool>(NE::ClefPercussion,  "DrumClef",      "&Drum clef",       "d",   "#96",  "Drum clef (d)"),
    { .name = "ChangeClef",
      .text = "&Change clef using dialog",
      .gesture = "Shift+Enter",
      .picture = "@document-edit",
      .tip = "Change clef using dialog (Shift + Enter)",
      .run = &CClefTool::EditSelection },
    { .name = "SetClefInRange",
      .text = "Set clef in &range of measures...",
      .run = &CClefTool::AskForRange },
};

const CPalette palette(Palette::Clefs, { "ChangeClef", "-", "TrebleClef", "BassClef", "AltoClef",
    "TenorClef", "TrebleClef8va", "TrebleClef8vb" });
// clang-format on

// ---------------------------------------------------------------------------------------------

void AddClefField(CForm& form, NE::ClefCode& clef, bool drums)
{
    constexpr int Height = 80, FontSize = 240;
    form.Picture(Height, [&](QPainter& painter, const QRect& room) {
        const auto dc = PaintingDC(painter, painter.device()->logicalDpiY());
        NE::DrawClefInRect(*dc, clef, FontSize, FromQt(room));
    });
    form.DropDown("Clef", PlaceIn(Clefs, clef),
                  CForm::Texts(ClefNames.begin(), ClefNames.end() - !drums)); // theirs is the last
}

bool AskForClef(NE::ClefCode& clef, const NE::CTrack& track)
{
    CForm form("Clef");
    AddClefField(form, clef, track.IsPercussion());
    return form.Ask();
}

// Where a change at the start of a measure is shown: at the end of the one before, unless a new line
// begins.
NE::CNotation* FindStartClef(const NE::CScore& score, const NE::CTrack& track, int measure)
{
    const auto find = [&](int number) { return score.FindMeasure(&track, number); };
    if (const NE::CMeasure* found = find(measure); found && found->FindStartClefCell())
        return found->FindStartClefCell();
    const NE::CMeasure* before = measure > 0 ? find(measure - 1) : nullptr;
    return before ? before->FindEndClefCell() : nullptr;
}

bool CClefTool::Add(const CPlace& place)
{
    const int measure = place.location.measure;
    const NE::CTrackMeasure* written = place.track.FindTrackMeasure(measure);
    // Where the staff rests, the whole measure is meant.
    const NE::CSlice slice =
        written && written->GetFirstSlice() ? place.location.slice : NE::CSlice();
    const NE::ClefCode now =
        written ? written->GetClefAt(slice) : place.track.GetMeasureStart(measure).clef;
    NE::ClefCode clef = m_clef;
    if (now == clef && !HasDrumPlaces(place.track) &&
        (!AskForClef(clef, place.track) || clef == now))
        return false;
    const bool atStart = slice.IsZero();
    const bool done = Edit(SetClefEdit, [&](CUndoManager* undo) {
        if (!TakesClef(place.track, clef))
            return;
        if (atStart)
            NE::SetStartClef(undo, place.track, measure, clef);
        else
            place.track.GetTrackMeasure(measure, undo, true)->SetMidMeasureClef(undo, slice, clef);
    });
    const NE::CScore& score = *GetView()->GetScore();
    const NE::CSlice inside{ slice.numerator, slice.denominator, NE::CSlice::MidMeasureClefOffset };
    NE::CNotation* shown =
        !done     ? nullptr
        : atStart ? FindStartClef(score, place.track, measure)
                  : NE::CNotationPtr(score, NE::CClef::MakeKey(&place.track, measure, inside))
                        .GetNotation();
    if (shown)
        Select({ shown });
    return done;
}

void CClefTool::Choose(NE::ClefCode clef)
{
    if (IsAddMode()) {
        m_clef = clef;
        return;
    }
    Set(clef);
}

void CClefTool::Set(NE::ClefCode clef)
{
    Edit(SetClefEdit, [&](CUndoManager* undo) {
        for (NE::CClef* present : GetSelection().Collect<NE::CClef>()) {
            if (TakesClef(*present->GetTrack(), clef))
                present->SetClef(undo, clef);
        }
    });
}

int CClefTool::GetState(NE::ClefCode clef) const
{
    if (IsAddMode())
        return m_clef == clef;
    return CheckStateOf(GetSelection().Collect<NE::CClef>(),
                        [clef](const auto* present) { return present->GetSign() == clef; });
}

void CClefTool::EditSelection()
{
    const auto clefs = GetSelection().Collect<NE::CClef>();
    if (clefs.empty()) {
        AfxMessageBox(IsAddMode() ? "Click location in score where you wish to add currently "
                                    "selected type of clef."
                                  : "Select clef in score to change it.");
        return;
    }
    NE::ClefCode clef = clefs.front()->GetSign();
    if (AskForClef(clef, *clefs.front()->GetTrack()))
        Set(clef);
}

void CClefTool::DeleteSelection()
{
    const auto isFirst = [](const NE::CClef* clef) {
        return clef->IsStartClef() && clef->GetMeasureNumber() == 0;
    };
    if (std::ranges::all_of(GetSelection().Collect<NE::CClef>(), isFirst))
        return ShowRefusal("The first clef can be changed, but not deleted.");
    DeleteFromFirstToLast();
}

void CClefTool::AskForRange() const
{
    const CRangeSelection& selected = GetView()->GetRegion();
    const auto& region = selected.Get();
    NE::CSong& song = *GetView()->GetSong();
    const auto staves = selected.GetTracks();
    NE::CTrack* track = staves.empty() ? nullptr : staves.front();
    if (const auto* chosen = As<NE::CClef>(GetSelection().GetFirstSelected()); chosen && !track)
        track = chosen->GetTrack();
    if (!track) {
        const auto& rows = GetView()->GetScore()->GetRows();
        const auto row = std::find_if(rows.begin(), rows.end(),
                                      [](const auto& one) { return !one->IsConductor(); });
        track = row == rows.end() ? nullptr : &(*row)->GetTrack();
    }
    int first = region ? region.from.measure : 0;
    int last = region ? region.GetLastMeasure() : song.GetConductor()->GetMeasureCount() - 1;
    NE::ClefCode clef = NE::ClefNone;
    CSongForm form(song, "Set Clef in Range");
    AddClefField(form, clef, true);
    clef = m_clef;
    form.Staff("Staff", track, [](const NE::CTrack& staff) { return !HasDrumPlaces(staff); });
    form.Measures("Measures", first, last);
    form.Edit([&](CUndoManager* undo) {
        if (TakesClef(*track, clef))
            track->SetClefForMeasures(undo, first, last, clef);
    });
}

}
