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

// Returns an earlier head of the chord that has the same place and shape, as two snare drums have.
const CNoteHead* FindTwin(const CChord& chord, const CNoteHead& head)
{
    for (const CNoteHead* other = chord.GetFirstNoteHead(); other != &head;
         other = other->GetNext())
        if (other->step == head.step && other->GetHeadKind() == head.GetHeadKind())
            return other;
    return nullptr;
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
// the normal side; of a lone pair the upper stands right, the lower left. Drums that look alike
// stand on each other, as one head.
void PlaceNoteHeads(CMeasure& measure)
{
    const bool drums = measure.GetRow().GetTrack().IsPercussion();
    ForEachChord(measure, [drums](CChord& chord) {
        const auto getNextDrawn = [&](const CNoteHead* head) {
            do
                head = head->GetNext();
            while (drums && head && FindTwin(chord, *head));
            return head;
        };
        const CNoteHead* previous = nullptr;
        const bool normal = chord.IsStemUp(); // left of a stem that goes up
        bool left = normal;
        for (CNoteHead* head : CChain(chord.GetFirstNoteHead())) {
            if (const CNoteHead* twin = drums ? FindTwin(chord, *head) : nullptr) {
                head->flipped = twin->flipped;
                continue;
            }
            const CNoteHead* next = getNextDrawn(head);
            const CNoteHead* third = next ? getNextDrawn(next) : nullptr;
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
