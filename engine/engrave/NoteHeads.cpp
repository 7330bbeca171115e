#include "engine/engrave/Stages.h"
#include "engine/model/parts/StaffDescription.h"
#include "engine/model/tracks/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/StaffRow.h"

namespace NE {
namespace {

int GetPlainKind(int value) { return value < -2 ? 1 : value == -2 ? 2 : value == -1 ? 3 : 4; }

int GetEasyKind(int value) { return value < 0 ? 229 : 230; }

// Half notes and longer have an open form of the track's head.
int GetPercussionKind(int value, int head)
{
    if (value >= 0)
        return head;
    if (head == 4)
        return GetPlainKind(value);
    const bool hasOpenForm = head >= 220 && head <= 228 && head % 2 == 0;
    return hasOpenForm ? head - 1 : 220;
}
}

void ChooseNoteHeads(CMeasure& measure)
{
    const CStaffDescription& staff = measure.GetRow().GetStaffDescription();
    const CTrack& track = measure.GetRow().GetTrack();
    ForEachChord(measure, [&](CChord& chord) {
        const int value = chord.durationClass;
        chord.headKind = static_cast<std::uint8_t>(
            staff.HasEasyNotes()   ? GetEasyKind(value)
            : track.IsPercussion() ? GetPercussionKind(value, track.GetPercussionNotehead())
                                   : GetPlainKind(value));
    });
}

// Heads a second apart stand on both sides of the stem. In a cluster they take turns, beginning on
// the normal side; of a lone pair the upper stands right, the lower left.
void PlaceNoteHeads(CMeasure& measure)
{
    ForEachChord(measure, [](CChord& chord) {
        const CNoteHead* previous = nullptr;
        const bool normal = chord.IsStemUp(); // left of a stem that goes up
        bool left = normal;
        for (CNoteHead* head : CChain(chord.GetFirstNoteHead())) {
            const CNoteHead* next = head->GetNext();
            const CNoteHead* third = next ? next->GetNext() : nullptr;
            if (previous && previous->step >= head->step - 1)
                left = !left;
            else if (!next || next->step > head->step + 1 ||
                     (third && third->step <= head->step + 2))
                left = normal;
            else
                left = false;
            head->flipped = left != normal;
            previous = head;
        }
    });
}
}
