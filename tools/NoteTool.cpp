#include "engine/engrave/NoteEdits.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Chord.h"
#include "engine/notation/MakeTuplet.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "tools/NotesTool.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/ToolMgr.h"
#include "view/Program.h"

#include <algorithm>
#include <set>

// The note tool: note values, dots, tuplets, accidentals, heads, voices and staves of the selected notes.
// When notes are written and played: NoteTiming.cpp.

namespace {

using Note = NE::CEngraveNote;
using Notes = std::vector<Note*>;

class CNoteTool : public CNotesTool
{
public:
    CNoteTool()
        : CNotesTool({ .name = "&Note",
                       .command = "NoteValues",
                       .palette = Palette::NoteValues,
                       .picks = { &NE::CNoteHead::Class },
                       .menu = Menu(),
                       .deleteText = "&Delete note" })
    {
    }

    bool FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const override;
    bool CanAdd() const override { return false; }

private:
    static std::vector<const char*> Menu();
};

const CToolEntry entry([] { return std::make_unique<CNoteTool>(); });

// clang-format off
std::vector<const char*> CNoteTool::Menu()
{
    return {
        ">Advance to next or previous note",
            "NextNote", "PreviousNote", "NoteAbove", "NoteBelow", "<",
        ">Change note &duration",
            "WholeNote", "HalfNote", "QuarterNote", "EighthNote", "SixteenthNote",
            "ThirtySecondNote", "SixtyFourthNote", "-",
            "NoDot", "OneDot", "TwoDots", "-",
            "NoTuplet", "Triplet", "Quintuplet", "<",
        ">&Triplets and quintuplets",
            "DivideTuplet", "JoinTuplets", "<",
        ">Attack and release",
            ">&Move both attack and release",
                "ShiftNoteRight", "ShiftNoteLeft", "<",
            ">Move &attack only",
                "MoveAttackRight", "MoveAttackLeft", "<",
            ">Move &release only",
                "LongerNote", "ShorterNote", "<", "<",
        "-",
        "DeleteSelection", "AddTie", "CollapseTie", "CourtesyAccidental", "NoCourtesyAccidental", "-",
        ">&Enharmonic spelling",
            "RaiseSpelling", "LowerSpelling", "DefaultSpelling", "<",
        "AccentMark",
        ">Notehead shape",
            "NormalHead", "DiamondHead", "TriangleHead", "CrossHead", "PlusHead", "SquareHead", "<",
        ">&Voice",
            "SingleVoice", "UpperVoice", "LowerVoice", "<",
        ">Sta&ff assignment",
            "NoteToStaffAbove", "NoteToStaffBelow", "<",
        "MakeChord", "-",
        ">Convert note(s) to grace notes",
            "GraceRight", "GraceRightSlur", "GraceRightSlurAccent",
            "GraceLeft", "GraceLeftSlur", "GraceLeftSlurAccent", "<",
        ">Convert note(s) to &ornament",
            "Trill", "TrillWithLine", "MordentUp", "MordentDown", "TurnAtNote", "TurnAfterNote",
            "ArpeggioUp", "ArpeggioDown", "Tremolo", "TremoloBetweenChords", "<",
        "OrnamentToNotes", "-",
        ">Clean up rests and overlapping notes",
            ">Remove rests smaller than . . .",
                "NotesRemoveRestsBelow16th", "NotesRemoveRestsBelow8th",
                "NotesRemoveRestsBelowQuarter", "<",
            "NotesRemoveRests", "NotesRemoveOverlaps", "<",
        "NotesRemoveSilentNotes",
    };
}
// clang-format on

// With the accents or the ties in the palette, a note stands for those; and grace notes have a tool of
// their own.
bool CNoteTool::FindMyObjectInSelection(const NE::CSelectedNotationList& selection) const
{
    const CToolMgr::SelectionMode mode = GetToolMgr().selectionMode;
    if (mode != CToolMgr::Anything && mode != CToolMgr::Notes && mode != CToolMgr::Voices)
        return false;
    const auto heads = selection.Collect<NE::CNoteHead>();
    return std::any_of(heads.begin(), heads.end(),
                       [](const auto* head) { return !head->GetChord().IsGrace(); });
}

// -- Values and dots --------------------------------------------------------------------------

int TupletOf(const Note& note)
{
    const NE::CTrackMeasureZone* zone = note.GetZone();
    return zone ? zone->GetTupletKind() : 0;
}

NE::NoteValue ValueOf(const Note& note) { return NE::DecomposeDuration(GetWrittenLength(note)); }

using ChangeValue = std::function<void(const Note&, NE::NoteValue&)>;

void ChangeValues(CNotesTool& tool, const ChangeValue& change)
{
    tool.ApplyToSelectedNotes("Set Note Duration", [&](CUndoManager* undo, const Notes& notes) {
        ChangeNoteTimes(undo, notes, NE::NoteOrder::FromFirst, [&](Note& note) -> Note& {
            NE::NoteValue value = ValueOf(note);
            change(note, value);
            SetWrittenLength(undo, note,
                             NE::DurationClassToUnits(value.valueClass, value.dots, value.tuplet));
            return note;
        });
    });
}

// Notes with equal dots lose them, others keep their own.
void SetValueClass(CNotesTool& tool, int valueClass)
{
    std::set<int> dots;
    for (const Note* note : tool.GetNotes())
        dots.insert(ValueOf(*note).dots);
    ChangeValues(tool, [&](const Note& note, NE::NoteValue& value) {
        value.valueClass = valueClass;
        value.tuplet = TupletOf(note); // whatever it is tied into
        if (dots.size() == 1)
            value.dots = 0;
    });
}

// -- Tuplets ----------------------------------------------------------------------------------

void MakeTuplet(CNotesTool& tool, int count)
{
    if (tool.ApplyToSelectedNotes("Convert to Tuplet", [&](CUndoManager* undo, const Notes&) {
            NE::MakeTuplet(undo, tool.GetSelection(), count);
        }))
        tool.GetView()->DeselectAll();
}

std::set<NE::CTrackMeasureZone*> GetTuplets(const Notes& notes)
{
    std::set<NE::CTrackMeasureZone*> zones;
    for (const Note* note : notes) {
        if (NE::CTrackMeasureZone* zone = note->GetZone(); zone && zone->IsTuplet())
            zones.insert(zone);
    }
    return zones;
}

void RemoveTuplets(CNotesTool& tool)
{
    if (tool.ApplyToSelectedNotes("Convert to Non-Tuplet",
                                  [](CUndoManager* undo, const Notes& notes) {
                                      NE::RemoveTuplets(undo, GetTuplets(notes));
                                  }))
        tool.GetView()->DeselectAll();
}

bool IsInTuplet(CNotesTool& tool)
{
    const Notes notes = tool.GetNotes();
    return !notes.empty() && TupletOf(*notes.front());
}

void DivideTuplet(CNotesTool& tool)
{
    tool.ApplyToSelectedNotes("Divide Tuplet in Two", [](CUndoManager* undo, const Notes& notes) {
        for (NE::CTrackMeasureZone* zone : GetTuplets(notes))
            zone->DivideTuplet(undo);
    });
}

void JoinTuplets(CNotesTool& tool)
{
    tool.ApplyToSelectedNotes(
        "Combine Two Tuplets into One", [](CUndoManager* undo, const Notes& notes) {
            NE::CTrackMeasureZone* zone = notes.front()->GetZone();
            zone->GetTrackMeasure()->CombineTuplets(undo, zone, zone->GetNextOfSameKind(true));
        });
}

// -- Accidentals and heads --------------------------------------------------------------------

// The next letter, up or down, that can have the pitch; counted from the tonic, as songs keep it.
int FindOtherName(const NE::CNoteHead& head, int step)
{
    constexpr int Letters = 7, Natural[Letters] = { 0, 2, 4, 5, 7, 9, 11 }; // from C
    const int tonic = head.GetMeasure()->GetShownKey().GetTonicLetter();
    int letter = (head.GetNoteName().letter - 'C' + Letters) % Letters;
    int alteration;
    do {
        letter = (letter + step + Letters) % Letters;
        alteration = (head.GetDisplayedPitch() - Natural[letter] + 18) % 12 - 6;
    } while (std::abs(alteration) > 2);
    return (letter - tonic + Letters) % Letters;
}

template <int Step>
void ChangeSpelling(CNotesTool& tool)
{
    tool.EditInSteps("Change Enharmonic Spelling", [](CUndoManager* undo, const Notes& notes) {
        for (Note* note : notes) {
            const auto* head = As<NE::CNoteHead>(note->GetFirstNoteHead());
            if (!head || head->GetNoteName().letter == ' ')
                NE::Refuse("Drum notes have no enharmonic spelling.");
            note->SetSpellingChoice(undo, FindOtherName(*head, Step), true);
        }
    });
}

template <bool On>
void SetCourtesyAccidental(CNotesTool& tool)
{
    tool.EditEach(On ? "Add Courtesy Accidental" : "Remove Courtesy Accidental",
                  [](CUndoManager* undo, Note& note) { note.SetCourtesyAccidental(undo, On); });
}

// -- Voices, staves, chords -------------------------------------------------------------------

template <bool Up>
void MoveToOtherStaff(CNotesTool& tool)
{
    const NE::CStaffArrangement& part = *tool.GetView()->GetStaffArrangement();
    tool.EditInSteps("Move Note to Another Staff", [&](CUndoManager* undo, const Notes& notes) {
        std::map<NE::CTrack*, Notes> byTrack;
        for (Note* note : notes)
            byTrack[note->GetTrack()].push_back(note);
        std::vector<std::pair<NE::CTrack*, Notes>> moves;
        for (const auto& [track, ofTrack] : byTrack) {
            NE::CTrack* other = part.GetNeighbourTrack(track, !Up, true, false);
            if (!other || other->IsConductor())
                NE::Refuse(Up ? "There is no staff above." : "There is no staff below.");
            moves.emplace_back(other, ofTrack);
        }
        for (const auto& [track, ofTrack] : moves)
            MoveNotesToTrack(undo, ofTrack, *track, Up);
    });
}

void MakeChordOfNotes(CNotesTool& tool)
{
    tool.ApplyToSelectedNotes("Make Chord", [&](CUndoManager* undo, const Notes& notes) {
        // The chord begins where the note that was selected first does, or with an earlier rest that was
        // selected after it.
        const NE::CWrittenSpan first = GetWrittenSpan(*notes.front());
        NE::CLocation start = first.start;
        bool isAfterNote = false;
        for (const NE::CNotationPtr& selected : tool.GetSelection().GetPtrs()) {
            const auto* rest = selected.Get<NE::CRest>();
            isAfterNote |= !rest;
            if (rest && isAfterNote)
                start = std::min(start, rest->GetLocation());
        }
        if (std::all_of(notes.begin(), notes.end(), [&](const Note* note) {
                const NE::CWrittenSpan span = GetWrittenSpan(*note);
                return span.start == start && span.end == first.end &&
                       note->GetVoice() == notes.front()->GetVoice();
            }))
            NE::Refuse("Select notes that follow each other, to make one chord of them.");
        MakeChord(undo, notes, start);
    });
}

// -- Commands ---------------------------------------------------------------------------------

template <class Run, class IsSo>
CCommandRow Row(const char* name, const char* text, const char* letters, const char* picture,
                Run run, IsSo isSo)
{
    return { .name = name,
             .text = text,
             .letters = letters,
             .picture = picture,
             .run = run,
             .checked = [isSo](CNotesTool& tool) { return CheckStateOf(tool.GetNotes(), isSo); } };
}

CCommandRow Value(int valueClass, const char* name, const char* text, const char* letters,
                  const char* picture)
{
    return Row(
        name, text, letters, picture,
        [valueClass](CNotesTool& tool) { SetValueClass(tool, valueClass); },
        [valueClass](const Note* note) { return ValueOf(*note).valueClass == valueClass; });
}

CCommandRow Dots(int dots, const char* name, const char* text, const char* letters,
                 const char* picture)
{
    return Row(
        name, text, letters, picture,
        [dots](CNotesTool& tool) {
            ChangeValues(tool, [dots](const Note&, NE::NoteValue& value) { value.dots = dots; });
        },
        [dots](const Note* note) { return ValueOf(*note).dots == dots; });
}

CCommandRow Tuplet(int count, const char* name, const char* text, const char* letters,
                   const char* picture)
{
    return Row(
        name, text, letters, picture,
        [count](CNotesTool& tool) { count ? MakeTuplet(tool, count) : RemoveTuplets(tool); },
        [count](const Note* note) { return TupletOf(*note) == count; });
}

CCommandRow Head(int shape, const char* name, const char* text, const char* letters)
{
    return Row(
        name, text, letters, "",
        [shape](CAlsoWhilePlaying<CNotesTool>& notes) {
            notes.target.EditEach("Set Notehead Shape", [shape](CUndoManager* undo, Note& note) {
                note.SetNoteHeadShape(undo, shape);
            });
        },
        [shape](const Note* note) { return note->GetNoteHeadShape() == shape; });
}

CCommandRow Voice(int voice, const char* name, const char* text, const char* letters,
                  const char* picture)
{
    return Row(
        name, text, letters, picture,
        [voice](CNotesTool& tool) {
            tool.ApplyToSelectedNotes("Change Voice",
                                      [voice](CUndoManager* undo, const Notes& notes) {
                                          SetVoiceOfNotes(undo, notes, voice);
                                      });
        },
        [voice](const Note* note) { return note->GetVoice() == voice; });
}

// clang-format off
const CCommands values = {
    Value(-2, "WholeNote",        "&Whole",         "11", "#69"),
    Value(-1, "HalfNote",         "&Half",          "22", "#211"),
    Value(0,  "QuarterNote",      "&Quarter",       "4",  "#213"),
    Value(1,  "EighthNote",       "&Eighth",        "8",  "#215"),
    Value(2,  "SixteenthNote",    "&Sixteenth",     "16", "#216"),
    Value(3,  "ThirtySecondNote", "T&hirty-second", "32", "#71,11,25 -16.6,1,16.6,23,1.2 #72,16,1 #72,16,5 #72,16,9"),
    Value(4,  "SixtyFourthNote",  "Sixty-&fourth",  "64", "#71,11,28 -16.6,-1,16.6,26,1.2 #72,16,-1 #72,16,3 #72,16,7 #72,16,11"),

    Dots(0, "NoDot",   "&No dot",     "0. 0d",   "#213,10,16 #46,20,19 -5,26,29,4,1.4"),
    Dots(1, "OneDot",  "S&ingle dot", ". 1. 1d", "#213,10,16 #46,20,19"),
    Dots(2, "TwoDots", "&Double dot", "2. 2d",   "#213,8,16 #46,18,19 #46,23,19"),

    Tuplet(0, "NoTuplet",   "&No tuplet",   "00",    "'3' -4,14,12,14 -22,14,30,14 -5,25,29,4,1.4"),
    Tuplet(3, "Triplet",    "&Triplet",     "33 3s", "'3' -4,14,12,14 -4,14,4,19 -22,14,30,14 -30,14,30,19"),
    Tuplet(5, "Quintuplet", "Quint&uplet",  "55",    "'5' -4,14,12,14 -4,14,4,19 -22,14,30,14 -30,14,30,19"),

    Head(NE::CEngraveNoteHead::NoShape, "NormalHead", "&Normal", "hn"),
    Head(227, "DiamondHead",  "&Diamond (for harmonic)", "hd hh"),
    Head(223, "TriangleHead", "&Triangle",               "ht"),
    Head(220, "CrossHead",    "&X",                      "hx"),
    Head(222, "PlusHead",     "&+",                      "h+"),
    Head(225, "SquareHead",   "&Square",                 "hs"),

    Voice(NE::SingleVoice, "SingleVoice", "&Single", "sv", "#71,11,16 #71,11,22 -16.6,2,16.6,19,1.2"),
    Voice(NE::UpperVoice, "UpperVoice",  "&Upper",  "uv", "#71,11,20 -16.6,2,16.6,17,1.2"),
    Voice(NE::LowerVoice, "LowerVoice",  "&Lower",  "lv", "#71,11,9 -11.6,7,11.6,27,1.2"),
};
// clang-format on

const CCommands others = {
    { .name = "DivideTuplet",
      .text = "&Divide triplet or quintuplets into two tuplets",
      .letters = "dt",
      .run = DivideTuplet,
      .enabled = IsInTuplet },
    { .name = "JoinTuplets",
      .text = "&Join pair of triplets or quintuplets",
      .letters = "jt",
      .run = JoinTuplets,
      .enabled = IsInTuplet },
    { .name = "AddTie",
      .text = "Add &tie",
      .letters = "ti -",
      .run =
          [](CNotesTool& tool) {
              tool.GetToolMgr().FindToolByCommand("Ties").SendCommand("TieToNextNote");
          } },
    { .name = "CollapseTie",
      .letters = "ct",
      .run =
          [](CNotesTool& tool) {
              tool.GetToolMgr().FindToolByCommand("Ties").SendCommand("CollapseTie");
          },
      .checked =
          [](CNotesTool& tool) {
              CTool& ties = tool.GetToolMgr().FindToolByCommand("Ties");
              return ties.QueryCommand("CollapseTie").check.value_or(0);
          } },
    { .name = "AccentMark",
      .text = "Accent mark",
      .gesture = "Shift + A",
      .run = [](CNotesTool& tool) { tool.GetFrame().GetPaletteMgr().SwitchTo("Accents"); } },
    { .name = "RaiseSpelling", .text = "&Raise", .keys = "e+Up", .run = ChangeSpelling<1> },
    { .name = "LowerSpelling", .text = "&Lower", .keys = "e+Down", .run = ChangeSpelling<-1> },
    { .name = "DefaultSpelling",
      .text = "Default spelling of accidentals",
      .letters = "sp",
      .run =
          [](CNotesTool& tool) {
              tool.EditEach("Respell Accidentals", [](CUndoManager* undo, Note& note) {
                  note.ClearSpellingChoice(undo, true);
              });
          } },
    { .name = "CourtesyAccidental",
      .text = "Add courtesy accidental",
      .letters = "ca (",
      .run = SetCourtesyAccidental<true> },
    { .name = "NoCourtesyAccidental",
      .text = "Remove courtesy accidental",
      .letters = "rc",
      .run = SetCourtesyAccidental<false>,
      .enabled =
          [](CNotesTool& tool) {
              const Notes notes = tool.GetNotes();
              return std::any_of(notes.begin(), notes.end(),
                                 [](const Note* note) { return note->HasCourtesyAccidental(); });
          } },
    { .name = "NoteToStaffAbove",
      .text = "Move &up one staff",
      .keys = "Shift+Up",
      .run = MoveToOtherStaff<true> },
    { .name = "NoteToStaffBelow",
      .text = "Move &down one staff",
      .keys = "Shift+Down",
      .run = MoveToOtherStaff<false> },
    { .name = "MakeChord",
      .text = "Make one chord of the notes",
      .letters = "cc",
      .run = MakeChordOfNotes },
    { .name = "NextNote",
      .text = "Advance to next note",
      .gesture = "Right Arrow",
      .run = [](CNotesTool& tool) { tool.SelectNeighbour(true); } },
    { .name = "PreviousNote",
      .text = "Advance to previous note",
      .gesture = "Left Arrow",
      .run = [](CNotesTool& tool) { tool.SelectNeighbour(false); } },
    { .name = "NoteAbove",
      .text = "Advance to note above",
      .gesture = "Up Arrow",
      .run = [](CNotesTool& tool) { tool.SelectInChord(true); } },
    { .name = "NoteBelow",
      .text = "Advance to note below",
      .gesture = "Down Arrow",
      .run = [](CNotesTool& tool) { tool.SelectInChord(false); } },
};

// Shorter letters for commands of the Region menu, which the view runs.
CCommandRow Letters(const char* name, const char* letters)
{
    return { .name = name, .letters = letters, .run = [](CNotesTool&) {} };
}

// The same for those that the tool's menu shows with these letters.
CCommandRow InMenu(const char* name, const char* ofRegion, const char* text, const char* letters)
{
    return { .name = name,
             .text = text,
             .letters = letters,
             .run = [ofRegion](CNotesTool& tool) { tool.GetFrame().SendCommand(ofRegion); },
             .enabled =
                 [ofRegion](CNotesTool& tool) {
                     return tool.GetFrame().QueryCommand(ofRegion).enabled;
                 } };
}

const CCommands ofRegion = {
    Letters("RemoveRestsAndOverlaps", "cro"),
    Letters("RemoveRestsBelowHalf", "r2r"),
    InMenu("NotesRemoveRests", "RemoveRests", "Remove rests", "rr"),
    InMenu("NotesRemoveOverlaps", "RemoveOverlaps", "Remove overlaps of notes", "ro"),
    InMenu("NotesRemoveRestsBelow16th", "RemoveRestsBelow16th", "16th rest", "r16r"),
    InMenu("NotesRemoveRestsBelow8th", "RemoveRestsBelow8th", "8th rest", "r8r"),
    InMenu("NotesRemoveRestsBelowQuarter", "RemoveRestsBelowQuarter", "quarter rest", "r4r"),
    InMenu("NotesRemoveSilentNotes", "RemoveSilentNotes", "Remove silent notes...", "rsn"),
};

const CPalette palette(Palette::NoteValues,
                       { "WholeNote", "HalfNote", "QuarterNote", "EighthNote", "SixteenthNote",
                         "ThirtySecondNote", "SixtyFourthNote", "-", "NoDot", "OneDot", "TwoDots",
                         "-", "NoTuplet", "Triplet", "Quintuplet", "-", "SingleVoice", "UpperVoice",
                         "LowerVoice" });

}
