#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "platform/ui/MessageBox.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <algorithm>
#include <array>
#include <cstdlib>

// Transposing: what sounds, or only how it is written for an instrument.

// -- Concert and instrument pitches -----------------------------------------------------------

// Asks whether the answer holds for all parts, where there are several. None: cancelled.
static std::optional<bool> AskForAllParts(const CBVView& view, const std::string& question)
{
    if (view.GetSong()->GetStaffArrangements().Size() <= 1)
        return true;
    const std::string& name = view.GetStaffArrangement()->GetName();
    const int answer = AfxMessageBox(
        question +
            "\n\nChoose 'Yes' to apply to all parts.\nChoose 'No' to apply to only to "
            "the current part" +
            (name.empty() ? "" : " (" + name + ")") + ".",
        MB_YESNOCANCEL);
    return answer == IDCANCEL ? std::nullopt : std::optional(answer == IDYES);
}

template <bool Transposed>
static void ShowPitches(CBVView& view)
{
    const auto all = AskForAllParts(
        view, Transposed ? "Do you wish to show instrument pitch transpositions for all parts?"
                         : "Do you wish to show concert pitches for all parts?");
    if (all)
        view.Edit(Transposed ? "Show Instrument Transposed Pitches" : "Show Concert Pitches",
                  [&](CUndoManager* undo) {
                      for (NE::CStaffArrangement* part : view.GetSong()->GetStaffArrangements()) {
                          if (*all || part == view.GetStaffArrangement())
                              part->SetShowTransposedPitches(undo, Transposed);
                      }
                  });
}

template <bool Transposed>
static int ShowsPitches(const CBVView& view)
{
    return view.GetStaffArrangement() &&
           view.GetStaffArrangement()->ShowsTransposedPitches() == Transposed;
}

// -- What sounds ------------------------------------------------------------------------------

static constexpr int Octave = 12;
static const CForm::Texts Intervals{ "Minor second",  "Major second",  "Minor third",
                                     "Major third",   "Fourth",        "Augmented fourth",
                                     "Fifth",         "Minor sixth",   "Major sixth",
                                     "Minor seventh", "Major seventh", "Octave" };

static bool HasPitches(const NE::CTrack& track) { return !track.IsPercussion(); }

static void TransposePitches(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    CSongForm form(song, "Transpose Actual Pitches");
    form.OfferHiddenStaves(); // who sings from a part wants its accompaniment in the same key
    const std::vector<NE::CTrack*> all = form.FindStaves(HasPitches);
    const CRangeSelection::Region region = view.GetRegion().Get();
    std::vector<NE::CTrack*> staves = region ? view.GetRegion().GetTracks() : all;
    enum { Up, Down } direction = Up;
    int interval = 1, octaves = 0;
    int first = region.from.measure, last = song.GetConductor()->GetMeasureCount() - 1;
    if (region)
        last = std::min(last, region.GetLastMeasure());
    const auto semitones = [&] {
        return (interval + 1 + Octave * octaves) * (direction == Up ? 1 : -1);
    };

    form.Staves("Staves", staves, HasPitches);
    form.Gap();
    form.Choice("Direction", direction, { "Up", "Down" });
    form.DropDown("Interval", interval, Intervals);
    form.Number("and octaves", octaves, { 0, 4 });
    // The keys go up by semitones from the present one. Who chooses one wants the shorter way there.
    CFormVariable<int> key(interval);
    key.get = [&] { return (semitones() % Octave + Octave) % Octave; };
    key.set = [&](int up) {
        direction = up <= Octave / 2 ? Up : Down;
        interval = (direction == Up ? up + Octave : Octave - up) - 1;
        interval %= Octave;
    };
    form.DropDownOf("New key", key, [&] {
        CForm::Texts names;
        const NE::CTrack& shown = staves.empty() ? *all.front() : *staves.front();
        for (int up = 0; up < Octave; ++up) {
            NE::CKeyDef next = shown.GetMeasureStart(first).GetConcertKey();
            next.Transpose(up);
            names.push_back(GetKeyName(next.GetFifths(), false) + " or " +
                            GetKeyName(next.GetFifths(), true));
        }
        return names;
    });
    form.Gap();
    form.Measures("Measures", first, last);
    if (!form.Ask())
        return;
    view.Edit("Transpose", [&](CUndoManager* undo) {
        for (NE::CTrack* track : staves)
            track->Transpose(undo, semitones(), first, last);
        if (staves.size() == all.size()) // the names of the chords too
            song.GetConductor()->Transpose(undo, semitones(), first, last);
    });
}

// -- How it is written ------------------------------------------------------------------------

// From written to sounding, in semitones.
static constexpr struct
{
    int semitones;
    const char* name;
    std::array<int, 4> programs = {}; // their sounds; 0 is a piano
} Instruments[] = {
    { 0, "C (sounds as written)" },
    { -2, "B flat: trumpet, clarinet, soprano saxophone", { 56, 59, 64, 71 } },
    { -3, "A: clarinet" },
    { -5, "G: alto flute" },
    { -7, "F: horn, English horn", { 60, 69 } },
    { -9, "E flat: alto saxophone", { 65 } },
    { -12, "C, an octave lower: guitar, double bass" },
    { -14, "B flat, an octave lower: tenor saxophone, bass clarinet", { 66 } },
    { -21, "E flat, an octave lower: baritone saxophone", { 67 } },
    { 3, "E flat, higher: small clarinet" },
    { 12, "C, an octave higher: piccolo" },
};

// What the user chose, else what players of that sound read.
static int ProposeTransposition(const NE::CTrack& track)
{
    const int program = track.GetProgram();
    if (!track.GetTransposition() && program)
        for (const auto& instrument : Instruments)
            if (std::count(instrument.programs.begin(), instrument.programs.end(), program))
                return instrument.semitones;
    return track.GetTransposition();
}

static void TransposeInstrument(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    CSongForm form(song, "Transpose Instrument Key");
    std::vector<NE::CTrack*> staves;
    for (const auto& [track, from, to] : CStretchesEdit::Collect(view))
        if (HasPitches(*track) && !std::count(staves.begin(), staves.end(), track))
            staves.push_back(track);
    if (staves.empty())
        staves = { form.FindStaves(HasPitches).front() };
    int semitones = ProposeTransposition(*staves.front());
    std::vector<int> values;
    CForm::Texts names;
    for (const auto& instrument : Instruments) {
        values.push_back(instrument.semitones);
        names.emplace_back(instrument.name);
    }
    if (!std::count(values.begin(), values.end(), semitones)) {
        values.push_back(semitones);
        names.push_back(std::to_string(std::abs(semitones)) + " semitones " +
                        (semitones < 0 ? "lower" : "higher"));
    }
    form.Staves("Staves", staves, HasPitches);
    form.DropDown("Instrument in", PlaceIn(values, semitones), names);
    form.Note(
        [] { return std::string("The music sounds as before; only what is written changes."); });
    if (!form.Ask())
        return;
    view.Edit("Transpose Instrument Key", [&](CUndoManager* undo) {
        for (NE::CTrack* track : staves)
            track->SetTransposition(undo, semitones);
        view.GetStaffArrangement()->SetShowTransposedPitches(undo, true);
    });
}

static bool HasStavesWithPitches(CBVView& view)
{
    if (!NeedsPages(view))
        return false;
    const auto& staves = view.GetStaffArrangement()->GetStaves();
    return std::any_of(staves.begin(), staves.end(), [](const NE::CStaffDescription* staff) {
        return !staff->IsHidden() && !staff->IsConductor() && HasPitches(*staff->GetTrack());
    });
}

static const CCommands commands = {
    { .name = "TransposePitches",
      .text = "&Transpose actual pitches...",
      .letters = "qtp",
      .status = "Let staves sound higher or lower",
      .run = TransposePitches,
      .enabled = HasStavesWithPitches },
    { .name = "TransposeInstrumentKey",
      .text = "Transpose &instrument key...",
      .letters = "qti",
      .status = "Write staves for an instrument that sounds higher or lower than written",
      .run = TransposeInstrument,
      .enabled = HasStavesWithPitches },
    { .name = "ShowConcertPitches",
      .text = "Show co&ncert pitches",
      .letters = "qscp",
      .picture = "'C'",
      .status = "Write all staves as they sound",
      .run = ShowPitches<false>,
      .enabled = NeedsPages,
      .checked = ShowsPitches<false> },
    { .name = "ShowTransposedPitches",
      .text = "Show instrument transp&osed pitches",
      .letters = "qsip",
      .picture = "'Bb'",
      .status = "Write each staff as its player reads it",
      .run = ShowPitches<true>,
      .enabled = NeedsPages,
      .checked = ShowsPitches<true> },
};
