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
#include <utility>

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
                                 "GraceNoteFromLeft",
                                 "GraceNoteFromRight",
                                 "-",
                                 "Trill",
                                 "TrillWithLine",
                                 "MordentUp",
                                 "MordentDown",
                                 "TurnAtNote",
                                 "TurnAfterNote",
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
                                 "TranscribeGraceNotes" } })
    {
    }

    bool FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const override;
    std::vector<const CRuntimeClass*> GetSelectableClasses() const override;
    bool Add(const CPlace& place) override;
    void Deactivate() override;
    void DeleteSelection() override;

    Kind kind{ Ornament::Trill, "Trill (tr)" }; // that a click adds
};

const CToolEntry entry([] { return std::make_unique<COrnamentTool>(); });

// -- What is picked ---------------------------------------------------------------------------

// With the ornaments in the palette, notes are there to get one.
bool COrnamentTool::FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const
{
    return CTool::FindMyObjectInSelection(selection) ||
           (GetToolMgr().selectionMode == CToolMgr::Ornaments &&
            !selection.Collect<NE::CNoteHead>().empty());
}

std::vector<const CRuntimeClass*> COrnamentTool::GetSelectableClasses() const
{
    return { &NE::COrnament::Class };
}

void COrnamentTool::Deactivate()
{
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

bool IsOfFamily(const Ornament& ornament, int type)
{
    return ornament.IsExactly(NE::GetEngraveOrnamentClass(type));
}

// Returns an ornament of the voice that the new one replaces. One of another family is in the way.
Ornament* FindReplaced(const NE::CTrack& track, const NE::CLocation& start,
                       const NE::CLocation& end, int voice, int type)
{
    Ornament* old = FindOverlappingEngraveOrnament(track, start, end, false, nullptr, voice);
    if (old && !IsOfFamily(*old, type))
        NE::ThrowNotationWarning(18888,
                                 "Cannot add new ornament that overlaps an existing ornament.");
    return old;
}

void AddTo(CUndoManager* undo, NE::CTrack& track, const NE::CLocation& location,
           const NE::CLocation& end, int voice, int type)
{
    NE::ClearLastWarning();
    while (Ornament* old = FindReplaced(track, location, end, voice, type))
        old->ConvertToNotes(undo);
    if (!MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(
            undo, track, location,
            NE::OrnamentRequest{ .type = type, .lowerVoice = voice == NE::LowerVoice }))
        NE::Refuse(WhyNot());
}

struct CRun
{
    NE::CTrack* track;
    NE::CLocation start, end;
    int voice;
    int chords = 0;
};

// Notes of one voice that begin together, or when they join also those that follow each other.
std::vector<CRun> FindRuns(Notes notes, bool join)
{
    const auto getLine = [](const NE::CEngraveNote* note) {
        return std::pair(note->GetTrack(), note->GetVoice() == NE::LowerVoice);
    };
    std::stable_sort(notes.begin(), notes.end(), [&](const auto* a, const auto* b) {
        return getLine(a) != getLine(b) ? getLine(a) < getLine(b)
                                        : GetWrittenSpan(*a).start < GetWrittenSpan(*b).start;
    });
    std::vector<CRun> runs;
    const NE::CEngraveNote* last = nullptr;
    for (const NE::CEngraveNote* note : notes) {
        const auto [start, end] = GetWrittenSpan(*note);
        const bool sameLine = last && getLine(last) == getLine(note);
        const bool together = sameLine && start == GetWrittenSpan(*last).start;
        if (!together && !(join && sameLine && start <= runs.back().end))
            runs.push_back({ note->GetTrack(), start, end, note->GetVoice() });
        runs.back().chords += !together;
        runs.back().end = std::max(runs.back().end, end);
        last = note;
    }
    return runs;
}

bool COrnamentTool::Add(const CPlace& place)
{
    const NE::CChord* chord = place.FindChord();
    if (!chord || chord->IsRest()) {
        ShowStatus("Click a note that is to have the ornament.");
        return false;
    }
    Notes notes;
    for (const NE::CNoteHead* head : NE::CChain(chord->GetFirstNoteHead()))
        notes.push_back(head->GetEngraveNote()->GetFirstPieceOfEvent());
    const CRun run = FindRuns(notes, false).back(); // a tied note has its ornament where it begins
    const bool added = Edit(std::string("Add ") + kind.title, [&](CUndoManager* undo) {
        AddTo(undo, *run.track, run.start, run.end, run.voice, kind.type);
    });
    const NE::CChord* now = added ? place.view.GetScore()->FindChord(run.track, run.start.measure,
                                                                     run.start.slice, run.voice)
                                  : nullptr;
    if (now && now->GetOrnament())
        Select({ now->GetOrnament() });
    return true;
}

// -- Ornaments of selected notes --------------------------------------------------------------

// With short notes among them, notes that follow each other are one ornament, written out.
bool HasShortNote(const Notes& notes)
{
    constexpr int Eighth = 240;
    return std::any_of(notes.begin(), notes.end(), [](const NE::CEngraveNote* note) {
        return GetWrittenLength(*note) <= Eighth;
    });
}

void MakeOrnament(CUndoManager* undo, const CRun& run, int type, bool ofPair)
{
    if (run.chords == 1 || ofPair)
        return AddTo(undo, *run.track, run.start, run.end, run.voice, type);
    NE::ClearLastWarning();
    while (Ornament* old = FindReplaced(*run.track, run.start, run.end, run.voice, type))
        old->Remove(undo, { .restoreNotes = false });
    if (!AddOrnamentPerformance(undo, *run.track, run.start, run.end,
                                { .type = type, .lowerVoice = run.voice == NE::LowerVoice }))
        NE::Refuse(WhyNot());
}

// As many as can have it; a reason is given when there is none.
void ConvertNotesToOrnament(CNotesTool& tool, const Kind& kind)
{
    tool.ApplyToSelectedNotes(
        std::string("Convert to ") + kind.title, [&](CUndoManager* undo, const Notes& notes) {
            std::vector<CRun> runs = FindRuns(notes, HasShortNote(notes));
            const bool ofPair = kind.type == Ornament::TremoloBetweenChords && runs.size() <= 2 &&
                                runs.front().chords <= 2;
            if (ofPair)
                runs = { { runs.front().track, runs.front().start,
                           std::max(runs.front().end, runs.back().end), runs.front().voice } };
            std::string refusal;
            bool any = false;
            for (const CRun& run : runs) {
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

// To the other variant of its family.
void ChangeOrnamentType(CUndoManager* undo, Ornament& ornament, int type)
{
    if (As<NE::CEngraveTrill>(&ornament)) {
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
        TakeOrnament(undo, track, start,
                     ornament.IsInLowerVoice() ? NE::LowerVoice : NE::UpperVoice)
            .value();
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
        return ConvertNotesToOrnament(tool, kind);
    tool.GetView()->Edit(std::string("Change to ") + kind.title, [&](CUndoManager* undo) {
        for (Ornament* ornament : GetOrnaments(tool))
            if (IsOfFamily(*ornament, kind.type))
                ChangeOrnamentType(undo, *ornament, kind.type);
    });
}

bool AreOrnamentsShown(const CNotesTool& tool)
{
    const NE::CStaffArrangement* part =
        tool.GetView() ? tool.GetView()->GetStaffArrangement() : nullptr;
    return part && !part->GetHiddenTypes().ornaments;
}

// Notes take any ornament; a selected sign can only become the other one of its family.
bool CanChoose(CNotesTool& tool, int type)
{
    if (tool.IsAddMode())
        return true;
    if (!AreOrnamentsShown(tool))
        return false;
    if (tool.GetSelection().Collect<NE::COrnament>().empty())
        return !tool.GetNotes().empty();
    const std::vector<Ornament*> ornaments = GetOrnaments(tool);
    return std::any_of(ornaments.begin(), ornaments.end(),
                       [type](const Ornament* one) { return IsOfFamily(*one, type); });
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
            other = FindEngraveOrnamentAt(*chord->GetTrack(), chord->GetLocation(), false, nullptr,
                                          chord->GetVoice());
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
void ConvertOrnamentToNormalNotes(CNotesTool& tool)
{
    tool.GetView()->Edit("Convert Ornament to Normal Notes", [&](CUndoManager* undo) {
        for (Ornament* ornament : GetWrittenOrnaments(tool)) {
            NE::CTrackMeasure* measure =
                ornament->GetTrack()->FindTrackMeasure(ornament->GetStartLocation().measure);
            ornament->Remove(undo, { .restoreNotes = false });
            if (measure && !measure->CheckAllZones(false, false)) // a cadenza between the places
                NE::Refuse("These notes are too quick to be written as normal notes.");
        }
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
        options->upper = sign->ToShownAccidental(sign->upperAccidental, 1);
        options->lower = sign->ToShownAccidental(sign->lowerAccidental, -1);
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
             .enabled = [type](CNotesTool& tool) { return CanChoose(tool, type); },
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
      .run = AskForAccidentals,
      .enabled = AreOrnamentsShown },
    { .name = "OrnamentToNotes",
      .text = "&Convert ornament to written-out performance",
      .gesture = "Backspace",
      .picture = "#71,4,22 #71,13,19 #71,22,22 -9.6,6,9.6,21,1.2 -18.6,6,18.6,18,1.2 -27.6,6,27.6,21,1.2 -9,7,28,7,3 -9,12,28,12,3",
      .tip = "Convert ornament to written-out performance (Backspace)",
      .run = ConvertOrnamentToNormalNotes,
      .enabled = [](CNotesTool& tool) { return !GetWrittenOrnaments(tool).empty(); } },
    { .name = "RemoveOrnament",
      .text = "Remove ornament",
      .gesture = "Del",
      .picture = "@edit-delete",
      .tip = "Remove the ornament symbol, as well as the performance of the ornament (Del)",
      .run = [](CNotesTool& tool) { tool.DeleteSelection(); },
      .enabled = [](CNotesTool& tool) {
          const auto chords = NE::GetSelectedChords(tool.GetSelection());
          return !tool.GetSelection().Collect<NE::COrnament>().empty() ||
                 (!chords.empty() && std::ranges::all_of(chords, &NE::CChord::IsGrace));
      } },
};
// clang-format on

const CPalette palette(Palette::Ornaments, { "NoteValues",
                                             "-",
                                             "ShowOrnaments",
                                             "-",
                                             "OrnamentToNotes",
                                             "RemoveOrnament",
                                             "-",
                                             "GraceNoteFromLeft",
                                             "GraceNoteFromRight",
                                             "Trill",
                                             "TrillWithLine",
                                             "TurnAtNote",
                                             "TurnAfterNote",
                                             "MordentDown",
                                             "MordentUp",
                                             "ArpeggioUp",
                                             "ArpeggioDown",
                                             "Tremolo",
                                             "TremoloBetweenChords",
                                             "-",
                                             "OrnamentAccidentals" });

}
