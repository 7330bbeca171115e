#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/transcribe/NoteCluster.h"
#include "engine/transcribe/WrittenPlaces.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>

// Some files play a trill twice at once, as the sign says and as the editor wrote it out, or both of
// its notes together. The strokes cut each other short, and no rhythm can be read from them: they get
// even places in their order, and a trill sign over them.

namespace NE {

using namespace Places;

namespace {

constexpr int LongestStroke = 120, Widest = 4; // ticks, semitones
constexpr std::size_t FewestStrokes = 5;
constexpr int FewestPairs = 3; // of both notes together

int GetLength(const CEventNoteOn& note) { return note.GetEndTime() - note.GetTick(); }

using Strokes = std::vector<const CEventNoteOn*>;

// The note that is written: the one struck most, of two the lower. None where more than two notes take
// turns, as in a run.
std::optional<int> FindMainPitch(const Strokes& strokes)
{
    std::array<int, 128> struck{};
    for (const CEventNoteOn* stroke : strokes)
        ++struck[static_cast<std::size_t>(stroke->GetPitch())];
    const auto most = std::max_element(struck.begin(), struck.end());
    const auto main = static_cast<int>(most - struck.begin());
    int both = *most;
    *most = 0;
    both += *std::max_element(struck.begin(), struck.end());
    const bool near = std::all_of(strokes.begin(), strokes.end(), [&](const CEventNoteOn* stroke) {
        return std::abs(stroke->GetPitch() - main) <= 2;
    });
    return near && both * 4 >= static_cast<int>(strokes.size()) * 3 ? std::optional(main)
                                                                    : std::nullopt;
}

bool IsTangled(const Strokes& strokes)
{
    int end = 0, start = -1, overlaps = 0, together = 0, betweenPlaces = 0;
    for (const CEventNoteOn* stroke : strokes) {
        const int tick = stroke->GetTick();
        overlaps += tick < end - StrokeTolerance;
        together += tick == start;
        betweenPlaces += (tick - strokes.front()->GetTick() + StrokeTolerance) % ThirtySecond >
                         2 * StrokeTolerance;
        start = tick;
        end = std::max(end, stroke->GetEndTime());
    }
    return strokes.size() >= FewestStrokes && overlaps >= 2 &&
           (betweenPlaces >= 2 || together >= FewestPairs);
}

}

void CNoteClusterArray::OrderTangledTrills()
{
    if (m_track->IsPercussion())
        return;
    std::vector<Note*> notes;
    int done = 0; // up to this tick
    for (auto first = m_notes.begin(); first != m_notes.end(); ++first) {
        const int start = first->struck;
        const int inMeasure = m_conductor.TicksToLocation(start + 1).slice.ToUnits();
        if (start < done || GetLength(*first->event) > ThirtySecond ||
            inMeasure % Sixteenth > StrokeTolerance)
            continue;
        const int value = inMeasure % Eighth > StrokeTolerance ? Sixteenth : Eighth;
        notes.clear();
        int end = start, lastOverlap = start;
        for (auto note = first; note != m_notes.end() && note->struck <= end + StrokeTolerance;
             ++note) {
            const CEventNoteOn& event = *note->event;
            if (std::abs(event.GetPitch() - first->event->GetPitch()) > Widest ||
                GetLength(event) > LongestStroke)
                continue;
            if (note->struck < end - StrokeTolerance)
                lastOverlap = note->struck;
            else if (GetLength(event) > Sixteenth * 3 / 4 &&
                     (note->struck - start + StrokeTolerance) % Sixteenth <= 2 * StrokeTolerance)
                break; // the rhythm is plain again
            end = std::max(end, note->release);
            notes.push_back(&*note);
        }
        const int length = ((lastOverlap - start) / value + 1) * value;
        std::erase_if(notes, [&](const Note* note) {
            return note->struck >= start + length - StrokeTolerance;
        });
        WriteTangledTrill(notes, start, length);
        done = lastOverlap;
    }
}

void CNoteClusterArray::WriteTangledTrill(const std::vector<Note*>& notes, int start, int length)
{
    Strokes strokes;
    for (const Note* note : notes)
        if (GetLength(*note->event) > StrokeTolerance) // the others slipped, and are struck again
            strokes.push_back(note->event);
    const std::optional<int> main = IsTangled(strokes) ? FindMainPitch(strokes) : std::nullopt;
    if (!main)
        return;
    const auto first =
        std::find_if(strokes.begin(), strokes.end(),
                     [&](const CEventNoteOn* stroke) { return stroke->GetPitch() == *main; });
    std::rotate(strokes.begin(), first, first + 1);

    const auto count = static_cast<int>(strokes.size());
    int step = ThirtySecond;
    while (step * count > length && step > FinestGrid)
        step /= 2;
    for (int i = 0; i < count; ++i)
        for (Note* note : notes) {
            const CEventNoteOn& stroke = *strokes[static_cast<std::size_t>(i)];
            if (note->event->GetPitch() != stroke.GetPitch() ||
                std::abs(note->event->GetTick() - stroke.GetTick()) > StrokeTolerance)
                continue;
            note->tick = start + std::min(i * step, length - step);
            note->writtenEnd =
                i + 1 < count ? std::min(note->tick + step, start + length) : start + length;
            note->inOrnament = true;
        }
    m_ornaments.push_back({ CEngraveOrnament::Trill, strokes.front(), strokes.back(), true });
}

}
