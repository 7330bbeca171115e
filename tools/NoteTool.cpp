#include "engine/engrave/TrackMeasureZone.h"
#include "engine/engrave/Tuplets.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Error.h"
#include "engine/model/MusicDefinitions.h"
#include "engine/model/Track.h"
#include "engine/model/TrackAttacks.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "tools/MouseModeMgr.h"
#include "tools/Tool.h"
#include "tools/ToolMgr.h"
#include "view/Program.h"
#include "view/ScoreEdit.h"

#include <algorithm>
#include <set>

// The note tool: note values, dots, tuplets, accidentals and heads of the selected notes, and the way
// from note to note with the arrow keys. It adds no notes.

namespace {

using Note = NE::CEngraveNote;

class CNoteTool : public CTool
{
public:
    CNoteTool()
        : CTool({ .place = 1,
                  .name = "&Note",
                  .command = "NoteValues",
                  .palette = 128,
                  .picks = { &NE::CNoteHead::Class },
                  .menu = { "WholeNote",
                            "HalfNote",
                            "QuarterNote",
                            "EighthNote",
                            "SixteenthNote",
                            "ThirtySecondNote",
                            "SixtyFourthNote",
                            "-",
                            "NoDot",
                            "OneDot",
                            "TwoDots",
                            "-",
                            "NoTuplet",
                            "Triplet",
                            "Quintuplet",
                            "-",
                            "AddTie",
                            "-",
                            "RaiseSpelling",
                            "LowerSpelling",
                            "DefaultSpelling",
                            "CourtesyAccidental",
                            "NoCourtesyAccidental",
                            "-",
                            "NormalHead",
                            "DiamondHead",
                            "TriangleHead",
                            "CrossHead",
                            "PlusHead",
                            "SquareHead",
                            "-",
                            "DeleteSelection" } })
    {
    }

    bool Edits(const NE::CSelectedNotationList& selection) const override;
    bool Add(const CPlace& place) override;
    bool OnKeyDown(const CKeyMessage& message) override;

    std::vector<Note*> GetNotes() const { return GetSelectedNotes(*GetView()); }
    // One edit of each selected note.
    template <class Work>
    void EditEach(const char* name, Work work)
    {
        const std::vector<Note*> notes = GetNotes();
        if (notes.empty())
            return ShowRefusal("Select notes first.");
        Edit(name, [&](CUndoManager* undo) {
            for (Note* note : notes)
                work(undo, *note);
        });
    }
    void MakeTuplet(int count);
    void RemoveTuplets();

private:
    bool SelectNeighbour(bool forward);
    bool SelectInChord(bool up);
};

const CToolEntry entry([] { return std::make_unique<CNoteTool>(); });

// -- Values and dots --------------------------------------------------------------------------

NE::NoteValue ValueOf(const Note& note)
{
    return NE::DecomposeDuration(note.GetNotatedDurationTicks(false));
}

void SetValue(CUndoManager* undo, Note& note, const NE::NoteValue& value)
{
    note.SetNotatedDuration(undo,
                            NE::DurationClassToUnits(value.valueClass, value.dots, value.tuplet),
                            Note::Release::FollowUnlessAsPerformed);
}

// Notes with equal dots lose them, others keep their own.
void SetValueClass(CNoteTool& tool, int valueClass)
{
    std::set<int> dots;
    for (const Note* note : tool.GetNotes())
        dots.insert(ValueOf(*note).dots);
    tool.EditEach("Set Note Duration", [&](CUndoManager* undo, Note& note) {
        NE::NoteValue value = ValueOf(note);
        value.valueClass = valueClass;
        if (dots.size() == 1)
            value.dots = 0;
        SetValue(undo, note, value);
    });
}

void SetDots(CNoteTool& tool, int dots)
{
    tool.EditEach("Set Note Duration", [&](CUndoManager* undo, Note& note) {
        NE::NoteValue value = ValueOf(note);
        value.dots = dots;
        SetValue(undo, note, value);
    });
}

// -- Tuplets ----------------------------------------------------------------------------------

void CNoteTool::MakeTuplet(int count)
{
    const std::vector<Note*> notes = GetNotes();
    if (notes.empty())
        return ShowRefusal("Select notes first.");
    Edit("Convert to Tuplet", [&](CUndoManager* undo) {
        const Note& first = *notes.front();
        NE::CLocation start = first.GetLocation(), end = first.GetNotatedEnd();
        bool severalPositions = false;
        for (const Note* note : notes) {
            if (note->GetTrack() != first.GetTrack())
                NE::Refuse("Cannot create tuplet for notes and rests in different tracks.");
            if (note->GetLocation().measure != start.measure)
                NE::Refuse("Cannot create tuplet for notes and rests in different measures.");
            if (note->GetVoice() != first.GetVoice())
                NE::Refuse("Cannot create tuplet for notes and rests in different voices.");
            severalPositions |= note->GetLocation() != first.GetLocation();
            start = std::min(start, note->GetLocation());
            end = std::max(end, note->GetNotatedEnd());
        }
        ConvertToTuplet(*first.GetTrack(), undo,
                        { .measure = start.measure,
                          .start = start,
                          .end = end,
                          .count = count,
                          .voice = first.GetVoice(),
                          .adjustLengths = severalPositions });
    });
}

void CNoteTool::RemoveTuplets()
{
    std::set<NE::CTrackMeasureZone*> zones;
    for (const Note* note : GetNotes()) {
        if (NE::CTrackMeasureZone* zone = note->GetZone(); zone && zone->IsTuplet())
            zones.insert(zone);
    }
    Edit("Convert to Non-Tuplet", [&](CUndoManager* undo) {
        for (NE::CTrackMeasureZone* zone : zones)
            zone->RemoveTuplet(undo, false);
    });
}

int TupletOf(const Note& note)
{
    const NE::CTrackMeasureZone* zone = note.GetZone();
    return zone ? zone->GetTupletKind() : 0;
}

// -- Accidentals and heads --------------------------------------------------------------------

// The seven names that a note can have, in turns.
template <int Step>
void ChangeSpelling(CNoteTool& tool)
{
    constexpr int Choices = 7;
    tool.EditEach("Change Enharmonic Spelling", [](CUndoManager* undo, Note& note) {
        const auto now = note.GetSpellingChoice();
        note.SetSpellingChoice(
            undo, ((now && now->byUser ? now->choice : 0) + Step + Choices) % Choices, true);
    });
}

template <bool On>
void SetCourtesyAccidental(CNoteTool& tool)
{
    tool.EditEach(On ? "Add Courtesy Accidental" : "Remove Courtesy Accidental",
                  [](CUndoManager* undo, Note& note) { note.SetCourtesyAccidental(undo, On); });
}

// -- Commands ---------------------------------------------------------------------------------

template <class Run, class IsSo>
CCommandRow Row(unsigned id, const char* name, const char* text, const char* letters,
                const char* picture, Run run, IsSo isSo)
{
    return { .name = name,
             .id = id,
             .text = text,
             .letters = letters,
             .picture = picture,
             .run = run,
             .checked = [isSo](CNoteTool& tool) { return CheckStateOf(tool.GetNotes(), isSo); } };
}

CCommandRow Value(int valueClass, unsigned id, const char* name, const char* text,
                  const char* letters, const char* picture)
{
    return Row(
        id, name, text, letters, picture,
        [valueClass](CNoteTool& tool) { SetValueClass(tool, valueClass); },
        [valueClass](const Note* note) { return ValueOf(*note).valueClass == valueClass; });
}

CCommandRow Dots(int dots, unsigned id, const char* name, const char* text, const char* letters,
                 const char* picture)
{
    return Row(
        id, name, text, letters, picture, [dots](CNoteTool& tool) { SetDots(tool, dots); },
        [dots](const Note* note) { return ValueOf(*note).dots == dots; });
}

CCommandRow Tuplet(int count, unsigned id, const char* name, const char* text, const char* letters,
                   const char* picture)
{
    return Row(
        id, name, text, letters, picture,
        [count](CNoteTool& tool) { count ? tool.MakeTuplet(count) : tool.RemoveTuplets(); },
        [count](const Note* note) { return TupletOf(*note) == count; });
}

CCommandRow Head(int shape, unsigned id, const char* name, const char* text, const char* letters)
{
    return Row(
        id, name, text, letters, "",
        [shape](CNoteTool& tool) {
            tool.EditEach("Set Notehead Shape", [shape](CUndoManager* undo, Note& note) {
                note.SetNoteHeadShape(undo, shape);
            });
        },
        [shape](const Note* note) { return note->GetNoteHeadShape() == shape; });
}

// clang-format off
const CCommands values = {
    Value(-2, 11920, "WholeNote",        "&Whole",         "11", "#69"),
    Value(-1, 10960, "HalfNote",         "&Half",          "22", "#211"),
    Value(0,  10480, "QuarterNote",      "&Quarter",       "4",  "#213"),
    Value(1,  10240, "EighthNote",       "&Eighth",        "8",  "#215"),
    Value(2,  10120, "SixteenthNote",    "&Sixteenth",     "16", "#216"),
    Value(3,  10060, "ThirtySecondNote", "T&hirty-second", "32", "#71,11,25 -16.6,1,16.6,23,1.2 #72,16,1 #72,16,5 #72,16,9"),
    Value(4,  10030, "SixtyFourthNote",  "Sixty-&fourth",  "64", "#71,11,28 -16.6,-1,16.6,26,1.2 #72,16,-1 #72,16,3 #72,16,7 #72,16,11"),

    Dots(0, 34730, "NoDot",   "&No dot",     "0. 0d",   "#213,10,16 #46,20,19 -5,26,29,4,1.4"),
    Dots(1, 34728, "OneDot",  "S&ingle dot", ". 1. 1d", "#213,10,16 #46,20,19"),
    Dots(2, 34731, "TwoDots", "&Double dot", "2. 2d",   "#213,8,16 #46,18,19 #46,23,19"),

    Tuplet(0, 34735, "NoTuplet",   "&No tuplet",   "00", "'3' -4,14,12,14 -22,14,30,14 -5,25,29,4,1.4"),
    Tuplet(3, 34733, "Triplet",    "&Triplet",     "33", "'3' -4,14,12,14 -4,14,4,19 -22,14,30,14 -30,14,30,19"),
    Tuplet(5, 34734, "Quintuplet", "Quint&uplet",  "55", "'5' -4,14,12,14 -4,14,4,19 -22,14,30,14 -30,14,30,19"),

    Head(NE::CEngraveNoteHead::NoShape, 43053, "NormalHead", "&Normal head", "hn"),
    Head(227, 43054, "DiamondHead",  "&Diamond (for harmonic)", "hd hh"),
    Head(223, 43058, "TriangleHead", "&Triangle head",          "ht"),
    Head(220, 43055, "CrossHead",    "&X head",                 "hx"),
    Head(222, 43056, "PlusHead",     "&+ head",                 "h+"),
    Head(225, 43057, "SquareHead",   "&Square head",            "hs"),
};
// clang-format on

const CCommands accidentals = {
    { .name = "AddTie",
      .text = "Add &tie",
      .letters = "ti -",
      .run =
          [](CNoteTool& tool) {
              tool.GetToolMgr().FindToolByCommand("Ties").SendCommand("TieToNextNote");
          } },
    { .name = "RaiseSpelling",
      .id = 32941,
      .text = "&Raise enharmonic spelling",
      .keys = "e+Up",
      .run = ChangeSpelling<1> },
    { .name = "LowerSpelling",
      .id = 32942,
      .text = "&Lower enharmonic spelling",
      .keys = "e+Down",
      .run = ChangeSpelling<-1> },
    { .name = "DefaultSpelling",
      .id = 43000,
      .text = "Default spelling of accidentals",
      .letters = "sp",
      .run =
          [](CNoteTool& tool) {
              tool.EditEach("Respell Accidentals", [](CUndoManager* undo, Note& note) {
                  note.ClearSpellingChoice(undo, true);
              });
          } },
    { .name = "CourtesyAccidental",
      .id = 42789,
      .text = "Add courtesy accidental",
      .letters = "ca (",
      .run = SetCourtesyAccidental<true> },
    { .name = "NoCourtesyAccidental",
      .id = 42790,
      .text = "Remove courtesy accidental",
      .letters = "rc",
      .run = SetCourtesyAccidental<false> },
};

const CPalette palette(128, { "WholeNote", "HalfNote", "QuarterNote", "EighthNote", "SixteenthNote",
                              "ThirtySecondNote", "SixtyFourthNote", "-", "NoDot", "OneDot",
                              "TwoDots", "-", "NoTuplet", "Triplet", "Quintuplet" });

// With the accents or the ties in the palette, a note stands for those.
bool CNoteTool::Edits(const NE::CSelectedNotationList& selection) const
{
    const CToolMgr::SelectionMode mode = GetToolMgr().selectionMode;
    return (mode == CToolMgr::Anything || mode == CToolMgr::Notes || mode == CToolMgr::Voices) &&
           CTool::Edits(selection);
}

// -- Clicks and keys --------------------------------------------------------------------------

bool CNoteTool::Add(const CPlace&)
{
    ShowRefusal("Brevanto Solvio supports editing notation of notes, but not adding new notes");
    GetFrame().GetMouseModeMgr().SetMode(CMouseModeMgr::Select);
    return true;
}

bool CNoteTool::OnKeyDown(const CKeyMessage& message)
{
    if (message.shift || message.control || message.alt)
        return false;
    switch (message.key) {
    case VK_RIGHT:
    case VK_LEFT: return SelectNeighbour(message.key == VK_RIGHT);
    case VK_UP:
    case VK_DOWN: return SelectInChord(message.key == VK_UP);
    default: return false;
    }
}

// All notes of the next or previous chord in the voice.
bool CNoteTool::SelectNeighbour(bool forward)
{
    const auto heads =
        GetView() ? GetSelection().Collect<NE::CNoteHead>() : std::vector<NE::CNoteHead*>();
    if (heads.empty())
        return false;
    const NE::CNoteHead& from = forward ? *heads.back() : *heads.front();
    const NE::CTrack& track = *from.GetTrack();
    NE::CScore& score = *GetView()->GetScore();
    const NE::CLocation next =
        forward ? FindNextAttackInVoice(track, from.GetLocation(), false, score.GetEndLocation(),
                                        from.GetVoice())
                : FindPrevAttackInVoice(track, from.GetLocation(), false,
                                        NE::CLocation(score.GetFirstMeasureNumber() - 1),
                                        from.GetVoice());
    const NE::CChord* chord =
        score.FindNoteChordAt(&track, next.measure, next.slice, from.GetVoice());
    if (!chord || chord == &from.GetChord())
        return true;
    std::vector<NE::CNotation*> notes;
    for (NE::CNoteHead* head : NE::CChain(chord->GetFirstNoteHead()))
        notes.push_back(head);
    if (notes.empty())
        return true;
    Select(notes);
    GetView()->BringIntoView(*notes.front());
    return true;
}

bool CNoteTool::SelectInChord(bool up)
{
    const auto heads =
        GetView() ? GetSelection().Collect<NE::CNoteHead>() : std::vector<NE::CNoteHead*>();
    if (heads.empty())
        return false;
    NE::CNoteHead* chosen = heads.front();
    for (NE::CNoteHead* head : NE::CChain(heads.front()->GetChord().GetFirstNoteHead())) {
        if (up ? head->GetNext() == heads.front() : head == heads.front()->GetNext())
            chosen = head;
    }
    Select({ chosen });
    return true;
}

}
