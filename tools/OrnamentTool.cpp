#include "engine/engrave/NoteEdits.h"
#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveTrill.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Ornament.h"
#include "platform/ui/Form.h"
#include "tools/NotesTool.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/ScoreEdit.h"

#include <algorithm>
#include <set>

// The ornament tool: trills, turns, mordents, arpeggios and tremolos. A plain note gets the sign, and what
// it then plays is written out behind it; notes that are such an ornament, written out, become one.

namespace {

using Ornament = NE::CEngraveOrnament;
using Notes = std::vector<NE::CEngraveNote*>;

struct Kind
{
    int type;
    const char* title; // in the undo list
};

class COrnamentTool : public CNotesTool
{
public:
    COrnamentTool()
        : CNotesTool({ .name = "&Ornament",
                       .command = "Ornaments",
                       .palette = Palette::Ornaments,
                       .picks = { &NE::COrnament::Class },
                       .menu = { "ShowOrnaments",
                                 "GraceLeft",
                                 "GraceRight",
                                 "-",
                                 "Trill",
                                 "TrillWithLine",
                                 "MordentUp",
                                 "MordentDown",
                                 "TurnAtNote",
                                 "TurnAfterNote",
                                 "ArpeggioUp",
                                 "ArpeggioDown",
                                 "Tremolo",
                                 "TremoloBetweenChords",
                                 "-",
                                 "OrnamentToNotes",
                                 ">&Accidental",
                                 "NoOrnamentAccidental",
                                 "OrnamentDoubleFlat",
                                 "OrnamentFlat",
                                 "OrnamentNatural",
                                 "OrnamentSharp",
                                 "OrnamentDoubleSharp",
                                 "-",
                                 "OrnamentAccidentals",
                                 "<",
                                 "-",
                                 "TranscribeGraceNotes",
                                 ">&Voice",
                                 "SingleVoice",
                                 "UpperVoice",
                                 "LowerVoice",
                                 "<",
                                 "-",
                                 "DeleteSelection" } })
    {
    }

    bool Edits(const NE::CSelectedNotationList& selection) const override;
    std::vector<const CRuntimeClass*> GetSelectableClasses() const override;
    bool Add(const CPlace& place) override;
    void Deactivate() override;
    void DeleteSelection() override;
    bool ChooseVoice(int voice) override;

    Kind kind{ Ornament::Trill, "Trill (tr)" }; // that a click adds

private:
    int m_voice = 0; // that a click means
};

const CToolEntry entry([] { return std::make_unique<COrnamentTool>(); });

// -- What is picked ---------------------------------------------------------------------------

// With the ornaments in the palette, notes are there to get one.
bool COrnamentTool::Edits(const NE::CSelectedNotationList& selection) const
{
    return CTool::Edits(selection) || (GetToolMgr().selectionMode == CToolMgr::Ornaments &&
                                       !selection.Collect<NE::CNoteHead>().empty());
}

std::vector<const CRuntimeClass*> COrnamentTool::GetSelectableClasses() const
{
    return { &NE::COrnament::Class };
}

void COrnamentTool::Deactivate()
{
    m_voice = 0;
    if (GetToolMgr().selectionMode == CToolMgr::Ornaments)
        GetToolMgr().selectionMode = CToolMgr::Notes;
}

// Of notes that are selected, the notes.
void COrnamentTool::DeleteSelection()
{
    if (GetSelection().Collect<NE::COrnament>().empty())
        return CNotesTool::DeleteSelection();
    CTool::DeleteSelection();
}

// -- Adding -----------------------------------------------------------------------------------

std::string WhyNot()
{
    const std::string reason = NE::GetLastWarning().text;
    return reason.empty() ? "There is no note that can have this ornament." : reason;
}

constexpr int Lower = 2;

bool COrnamentTool::ChooseVoice(int voice)
{
    m_voice = voice;
    ShowStatus(!voice           ? "A click adds the ornament to the nearest note."
               : voice == Lower ? "Where there are two voices, a click adds to the lower one."
                                : "Where there are two voices, a click adds to the upper one.");
    return true;
}

void AddTo(CUndoManager* undo, NE::CTrack& track, const NE::CLocation& location, int voice,
           int type)
{
    NE::ClearLastWarning();
    TakeOrnament(undo, track, location, voice); // the one before
    if (!MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(
            undo, track, location,
            NE::OrnamentRequest{ .type = type, .lowerVoice = voice == Lower }))
        NE::Refuse(WhyNot());
}

bool COrnamentTool::Add(const CPlace& place)
{
    const NE::CChord* chord = place.FindChord(m_voice);
    if (!chord || chord->IsRest()) {
        ShowStatus("Click a note that is to have the ornament.");
        return false;
    }
    const NE::CNotationPtr handle(*chord);
    const NE::CLocation location = chord->GetLocation();
    const int voice = chord->GetVoice();
    const bool added = Edit(std::string("Add ") + kind.title, [&](CUndoManager* undo) {
        AddTo(undo, place.track, location, voice, kind.type);
    });
    if (const auto* now = added ? handle.Get<NE::CChord>() : nullptr; now && now->GetOrnament())
        Select({ now->GetOrnament() });
    return true;
}

// -- Ornaments of selected notes --------------------------------------------------------------

struct CRun
{
    NE::CTrack* track;
    NE::CLocation start, end;
    int voice;
    std::vector<std::set<int>> chords = {}; // their pitches
    Notes notes = {};
};

// Those that begin together, or when they join also those that follow each other.
std::vector<CRun> FindRuns(Notes notes, bool join)
{
    std::stable_sort(notes.begin(), notes.end(), [](const auto* a, const auto* b) {
        return a->GetTrack() != b->GetTrack() ? std::less<>()(a->GetTrack(), b->GetTrack())
                                              : GetWrittenSpan(*a).start < GetWrittenSpan(*b).start;
    });
    std::vector<CRun> runs;
    NE::CLocation lastStart;
    for (NE::CEngraveNote* note : notes) {
        const auto [start, end] = GetWrittenSpan(*note);
        const bool sameTrack = !runs.empty() && runs.back().track == note->GetTrack();
        const bool together = sameTrack && start == lastStart;
        if (!together && !(join && sameTrack && start <= runs.back().end))
            runs.push_back({ note->GetTrack(), start, end, note->GetVoice() });
        CRun& run = runs.back();
        if (!together)
            run.chords.emplace_back();
        run.chords.back().insert(note->GetPitch());
        run.end = std::max(run.end, end);
        run.notes.push_back(note);
        lastStart = start;
    }
    return runs;
}

// Do the notes sound as the ornament, so that it can stand for them? Else it would hide a melody.
bool IsWrittenOut(const CRun& run, int type)
{
    const auto& chords = run.chords;
    const auto repeatsAfter = [&](std::size_t distance) {
        for (std::size_t i = distance; i < chords.size(); ++i)
            if (chords[i] != chords[i - distance])
                return false;
        return true;
    };
    // One note comes back every second time, with its neighbours in between.
    const auto turnsAround = [&](std::size_t first) {
        for (std::size_t i = 0; i < chords.size(); ++i) {
            const int interval = *chords[i].begin() - *chords[first].begin();
            if (i % 2 == first ? interval != 0 : !interval || std::abs(interval) > 2)
                return false;
        }
        return true;
    };
    switch (type) {
    case Ornament::ArpeggioUp:
    case Ornament::ArpeggioDown: return true;
    case Ornament::SingleTremolo: return repeatsAfter(1);
    case Ornament::TremoloBetweenChords: return repeatsAfter(2);
    case Ornament::MordentUp:
    case Ornament::MordentDown: return chords.size() > 2 && turnsAround(0);
    default: return chords.size() > 3 && (turnsAround(0) || turnsAround(1));
    }
}

// What each ornament is made of: short notes that follow each other may be one, written out.
std::vector<CRun> FindRuns(const Notes& notes, int type)
{
    constexpr int Short = 240;
    if (std::none_of(notes.begin(), notes.end(),
                     [](const NE::CEngraveNote* note) { return GetWrittenLength(*note) <= Short; }))
        return FindRuns(notes, false);
    std::vector<CRun> runs;
    for (const CRun& run : FindRuns(notes, true)) {
        if (IsWrittenOut(run, type))
            runs.push_back(run);
        else
            for (const CRun& part : FindRuns(run.notes, false))
                runs.push_back(part);
    }
    return runs;
}

void MakeOrnament(CUndoManager* undo, const CRun& run, int type, bool ofPair)
{
    if (run.chords.size() == 1 || ofPair)
        return AddTo(undo, *run.track, run.start, run.voice, type);
    NE::ClearLastWarning();
    RemoveEngraveOrnamentsInRange(*run.track, undo, run.start, run.end, false, false, false);
    if (!AddOrnamentOverPerformance(undo, *run.track, run.start, run.end,
                                    { .type = type, .lowerVoice = run.voice == Lower }))
        NE::Refuse(WhyNot());
}

// As many as can have it; a reason is given when there is none.
void ConvertNotes(CNotesTool& tool, const Kind& kind)
{
    tool.EditNotes(std::string("Convert to ") + kind.title,
                   [&](CUndoManager* undo, const Notes& notes) {
                       const std::vector<CRun> runs = FindRuns(notes, kind.type);
                       const bool ofPair = kind.type == Ornament::TremoloBetweenChords &&
                                           runs.size() <= 2 && runs.front().chords.size() <= 2;
                       std::string refusal;
                       bool any = false;
                       for (const CRun& run : runs) {
                           if (ofPair && &run != &runs.front())
                               break;
                           try {
                               NE::CNestedEdit edit(undo, "Ornament");
                               MakeOrnament(undo, run, kind.type, ofPair);
                               edit.Commit();
                               any = true;
                           } catch (const NE::CNotationException& exception) {
                               refusal = exception.what();
                           }
                       }
                       if (!any)
                           NE::Refuse(refusal);
                   });
}

// -- Ornaments that are there -----------------------------------------------------------------

// The selected ones, and those of selected notes.
std::vector<Ornament*> GetOrnaments(CNotesTool& tool)
{
    std::vector<Ornament*> ornaments;
    if (!tool.GetView())
        return ornaments;
    const auto add = [&](const NE::COrnament* sign) {
        Ornament* ornament = sign ? sign->GetEngraveOrnament() : nullptr;
        if (ornament && !std::count(ornaments.begin(), ornaments.end(), ornament))
            ornaments.push_back(ornament);
    };
    for (const NE::COrnament* sign : tool.GetSelection().Collect<NE::COrnament>())
        add(sign);
    for (const NE::CChord* chord : NE::GetSelectedChords(tool.GetSelection()))
        add(chord->GetOrnament());
    return ornaments;
}

bool IsTrill(int type) { return type == Ornament::Trill || type == Ornament::TrillWithWavyLine; }

void ChangeTo(CUndoManager* undo, Ornament& ornament, int type)
{
    if (IsTrill(type) && IsTrill(ornament.GetOrnamentType())) {
        std::vector<Ornament*> all = ornament.CollectTwins();
        all.push_back(&ornament);
        for (Ornament* one : all)
            static_cast<NE::CEngraveTrill*>(one)->SetWavyLine(undo,
                                                              type == Ornament::TrillWithWavyLine);
        return ornament.MarkSpanForEngraving(undo);
    }
    NE::CTrack& track = *ornament.GetTrack();
    const NE::CLocation start = ornament.GetStartLocation();
    NE::OrnamentRequest request =
        TakeOrnament(undo, track, start, ornament.IsInLowerVoice() ? Lower : 1).value();
    request.type = type;
    if (!MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, track, start, request))
        NE::Refuse(WhyNot());
}

void Choose(CNotesTool& tool, const Kind& kind)
{
    if (tool.IsAddMode()) {
        CTool& ornaments = tool.GetToolMgr().FindToolByCommand("Ornaments");
        static_cast<COrnamentTool&>(ornaments).kind = kind;
        if (&ornaments != &tool)
            tool.GetFrame().GetPaletteMgr().SwitchTo("Ornaments");
        return;
    }
    if (tool.GetSelection().Collect<NE::COrnament>().empty())
        return ConvertNotes(tool, kind);
    tool.GetView()->Edit(std::string("Change to ") + kind.title, [&](CUndoManager* undo) {
        for (Ornament* ornament : GetOrnaments(tool))
            ChangeTo(undo, *ornament, kind.type);
    });
}

// Those of the selection, and tremolos and grace notes, which have no sign of their own.
std::vector<Ornament*> GetWrittenOrnaments(CNotesTool& tool)
{
    std::vector<Ornament*> ornaments = GetOrnaments(tool);
    if (!tool.GetView())
        return ornaments;
    for (const NE::CChord* chord : NE::GetSelectedChords(tool.GetSelection())) {
        Ornament* other = chord->graceGroup;
        if (!other && (chord->tremoloStrokes || chord->isTremoloPartner))
            other = FindEngraveOrnamentAt(*chord->GetTrack(), chord->GetLocation(), false);
        if (other && !std::count(ornaments.begin(), ornaments.end(), other))
            ornaments.push_back(other);
    }
    return ornaments;
}

int GetState(CNotesTool& tool, int type)
{
    if (tool.IsAddMode()) {
        const auto* ornaments = dynamic_cast<COrnamentTool*>(&tool);
        return ornaments && ornaments->kind.type == type;
    }
    std::vector<Ornament*> ornaments = GetWrittenOrnaments(tool);
    std::erase_if(ornaments, [](const Ornament* one) {
        return one->GetOrnamentType() >= Ornament::GraceNotesBeforeBeat;
    });
    return CheckStateOf(ornaments,
                        [type](const auto* one) { return one->GetOrnamentType() == type; });
}

// What is played stays, written out in notes.
void WriteOut(CNotesTool& tool)
{
    tool.GetView()->Edit("Convert Ornament to Normal Notes", [&](CUndoManager* undo) {
        for (Ornament* ornament : GetWrittenOrnaments(tool))
            ornament->Remove(undo, { .restoreNotes = false });
    });
}

// -- Accidentals of the signs -----------------------------------------------------------------

bool CanHaveAccidentals(CNotesTool& tool)
{
    const auto ornaments = GetOrnaments(tool);
    return std::any_of(ornaments.begin(), ornaments.end(),
                       [](const auto* one) { return one->GetAccidentalOptions().has_value(); });
}

// As the part shows them.
std::optional<Ornament::AccidentalOptions> GetShownAccidentals(const Ornament& ornament)
{
    auto options = ornament.GetAccidentalOptions();
    if (const auto* sign = As<NE::COrnament>(ornament.GetNotation()); sign && options) {
        options->upper = sign->ToShownAccidental(options->upper, 1);
        options->lower = sign->ToShownAccidental(options->lower, -1);
    }
    return options;
}

void SetAccidentals(CUndoManager* undo, Ornament& ornament, int upper, int lower)
{
    if (const auto* sign = As<NE::COrnament>(ornament.GetNotation())) {
        upper = sign->ToSoundingAccidental(upper, 1);
        lower = sign->ToSoundingAccidental(lower, -1);
    }
    for (Ornament* twin : ornament.CollectTwins())
        twin->SetAccidentals(undo, upper, lower, false);
    ornament.SetAccidentals(undo, upper, lower, true);
    ornament.MarkSpanForEngraving(undo);
}

// Below the sign where it has one there, else above.
void SetAccidental(CNotesTool& tool, int accidental)
{
    tool.GetView()->Edit("Ornament Accidental", [&](CUndoManager* undo) {
        for (Ornament* ornament : GetOrnaments(tool)) {
            const auto now = GetShownAccidentals(*ornament);
            if (now)
                SetAccidentals(undo, *ornament, now->hasLower ? now->upper : accidental,
                               now->hasLower ? accidental : now->lower);
        }
    });
}

void AskForAccidentals(CNotesTool& tool)
{
    const auto ornaments = GetOrnaments(tool);
    const auto first = std::find_if(ornaments.begin(), ornaments.end(), [](const auto* ornament) {
        return ornament->GetAccidentalOptions().has_value();
    });
    if (first == ornaments.end())
        return ShowRefusal(
            "To set the accidental for an ornament, select the ornament symbol first.");
    auto options = *GetShownAccidentals(**first);
    const bool hasUpper = options.hasUpper, hasLower = options.hasLower;
    const std::vector<int> codes{ 16, 3, 1, 4, 2, 5 };
    const CForm::Texts names{ "None", "Natural", "Sharp", "Flat", "Double sharp", "Double flat" };
    const auto* sign = As<NE::COrnament>((*first)->GetNotation());
    const std::string title = (sign ? sign->GetTypeName() : "Ornament") + " Accidental";
    CForm form(title);
    if (hasUpper)
        form.DropDown("Above", PlaceIn(codes, options.upper), names);
    if (hasLower)
        form.DropDown("Below", PlaceIn(codes, options.lower), names);
    if (!form.Ask() || !form.IsChanged())
        return;
    tool.GetView()->Edit(title, [&](CUndoManager* undo) {
        for (Ornament* ornament : GetOrnaments(tool)) {
            const auto now = ornament->GetAccidentalOptions();
            if (now && now->hasUpper == hasUpper && now->hasLower == hasLower)
                SetAccidentals(undo, *ornament, options.upper, options.lower);
        }
    });
}

// -- Commands ---------------------------------------------------------------------------------

CCommandRow Row(int type, const char* name, const char* title, const char* text,
                const char* letters, const char* picture)
{
    const Kind kind{ type, title };
    return { .name = name,
             .text = text,
             .letters = letters,
             .picture = picture,
             .run = [kind](CNotesTool& tool) { Choose(tool, kind); },
             .checked = [type](CNotesTool& tool) { return GetState(tool, type); } };
}

CCommandRow Accidental(int code, const char* name, const char* text, const char* letters)
{
    return { .name = name,
             .text = text,
             .letters = letters,
             .run = [code](COrnamentTool& tool) { SetAccidental(tool, code); },
             .enabled = [](COrnamentTool& tool) { return CanHaveAccidentals(tool); } };
}

// clang-format off
const CCommands commands = {
    Row(Ornament::Trill,             "Trill",         "Trill (tr)",      "&Trill displayed as tr", "tr", "#179"),
    Row(Ornament::TrillWithWavyLine, "TrillWithLine", "Trill (tr~~~)",   "T&rill displayed as tr~~", "t~", "#179,9,18 ~16,14,21,14,-3 ~21,14,26,14,3 ~26,14,31,14,-3"),
    Row(Ornament::MordentUp,         "MordentUp",     "Mordent Up",      "Upward turning &mordent", "mu", "#181"),
    Row(Ornament::MordentDown,       "MordentDown",   "Mordent Down",    "&Downward turning mordent", "md", "#182"),
    Row(Ornament::TurnAtNote,        "TurnAtNote",    "Turn At Note",    "T&urn at note", "tu", "#180,17,9 #71,11,22"),
    Row(Ornament::TurnAfterNote,     "TurnAfterNote", "Turn After Note", "Turn delayed &after note", "ta", "#180,24,9 #71,5,22"),
    Row(Ornament::ArpeggioUp,        "ArpeggioUp",    "Arpeggio Up",     "Arpeggio u&pward", "au", "-10,26,10,5 -10,4,7,9 -10,4,13,9 #71,17,10 #71,17,16 #71,17,22"),
    Row(Ornament::ArpeggioDown,      "ArpeggioDown",  "Arpeggio Down",   "Arpeggio dow&nward", "ad", "-10,4,10,25 -10,26,7,21 -10,26,13,21 #71,17,10 #71,17,16 #71,17,22"),
    Row(Ornament::SingleTremolo,     "Tremolo",       "Single Tremolo",  "Tremolo on &single note or chord", "1t", "#213 -13,13,23,9,2 -13,17,23,13,2"),
    Row(Ornament::TremoloBetweenChords, "TremoloBetweenChords", "Tremolo Between Two Chords", "Tremolo &between two notes or chords", "2t", "#213,5,23 #213,23,23 -13,12,22,9,2 -13,16,22,13,2"),

    Accidental(16, "NoOrnamentAccidental", "&Remove accidental", "ra"),
    Accidental(5,  "OrnamentDoubleFlat",   "Double f&lat",       "df db"),
    Accidental(4,  "OrnamentFlat",         "&Flat",              "f b"),
    Accidental(3,  "OrnamentNatural",      "&Natural",           "na"),
    Accidental(1,  "OrnamentSharp",        "&Sharp",             "ss #"),
    Accidental(2,  "OrnamentDoubleSharp",  "&Double sharp",      "ds d# x"),

    { .name = "OrnamentAccidentals",
      .text = "&Edit accidental...",
      .letters = "ac",
      .picture = "#179,9,25 #76,14,10",
      .tip = "Edit accidental for trill, turn, or mordent (ac)",
      .run = AskForAccidentals },
    { .name = "OrnamentToNotes",
      .text = "&Convert ornament to written-out performance",
      .gesture = "Backspace",
      .picture = "#71,4,22 #71,13,19 #71,22,22 -9.6,6,9.6,21,1.2 -18.6,6,18.6,18,1.2 -27.6,6,27.6,21,1.2 -9,7,28,7,3 -9,12,28,12,3",
      .tip = "Convert ornament to written-out performance (Backspace)",
      .run = WriteOut,
      .enabled = [](CNotesTool& tool) { return !GetWrittenOrnaments(tool).empty(); } },
    { .name = "RemoveOrnament",
      .text = "Remove ornament",
      .gesture = "Del",
      .picture = "@edit-delete",
      .tip = "Remove the ornament symbol, as well as the performance of the ornament (Del)",
      .run = [](COrnamentTool& tool) { tool.DeleteSelection(); },
      .enabled = [](COrnamentTool& tool) {
          return !tool.GetSelection().Collect<NE::COrnament>().empty();
      } },
};
// clang-format on

const CPalette palette(Palette::Ornaments,
                       { "NoteValues", "-", "ShowOrnaments", "-", "OrnamentToNotes",
                         "RemoveOrnament", "-", "Trill", "TrillWithLine", "TurnAtNote",
                         "TurnAfterNote", "MordentDown", "MordentUp", "ArpeggioUp", "ArpeggioDown",
                         "Tremolo", "TremoloBetweenChords", "-", "OrnamentAccidentals" });

}
