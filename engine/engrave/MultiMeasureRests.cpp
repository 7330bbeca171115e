#include "engine/engrave/MultiMeasureRests.h"

#include "engine/engrave/Stages.h"
#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/Meter.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <utility>

namespace NE {
namespace {

bool HasRehearsalMark(const CTrackMeasure& measure)
{
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        if (slice->GetMarks().begin() != slice->GetMarks().end() &&
            slice->FindMark<CEngraveRehearsalMark>())
            return true;
    return false;
}

// Something is written here that a reader must not miss.
bool StartsAnew(const CScore& score, const CConductorMeasure& measure)
{
    const int number = measure.GetMeasureIndex();
    return measure.IsRepeatStart() || measure.GetEndingPasses() ||
           !score.GetConductor()->IsSameMeterAsBefore(number) ||
           std::any_of(score.GetRows().begin(), score.GetRows().end(), [number](const auto& row) {
               return !row->IsConductor() && CMeasure::GetKeysAt(*row, number).change;
           });
}

bool IsEmptyOnAllStaves(const CScore& score, int number)
{
    if (score.due.IsSet(number) || score.GetVerticalMeasure(number)->hasNotes)
        return false; // only notes are engraved later
    for (auto& row : score.GetRows())
        if (const CMeasure* measure = row->FindMeasure(number);
            measure && !measure->IsEmptyForMultiRest())
            return false;
    return true;
}

std::vector<CMultiMeasureRest> FindRuns(const CScore& score)
{
    const CConductor& conductor = *score.GetConductor();
    std::vector<CMultiMeasureRest> runs;
    CMultiMeasureRest run;
    const auto end = [&] {
        if (run.count > 1) // a single measure keeps its own rest
            runs.push_back(run);
        run = {};
    };
    int endOfEnding = -1;
    for (int n = score.GetFirstMeasureNumber(); n <= score.GetLastMeasureNumber(); ++n) {
        const CConductorMeasure& measure = *conductor.GetConductorMeasures().GetConductorMeasure(n);
        if (measure.GetEndingPasses())
            endOfEnding = n + measure.GetEndingMeasureCount() - 1;
        if (run && StartsAnew(score, measure))
            end();
        if (HasRehearsalMark(measure) || !IsEmptyOnAllStaves(score, n)) {
            end();
            continue;
        }
        run = run ? CMultiMeasureRest{ run.first, run.count + 1 } : CMultiMeasureRest{ n, 1 };
        if (measure.IsRepeatEnd() || n == endOfEnding)
            end();
    }
    end();
    return runs;
}

// No chord belongs to one place of a rest of many measures.
void HideChordNamesInLastMeasure(const CScore& score, const CMultiMeasureRest& run, bool hidden)
{
    for (auto& row : score.GetRows())
        if (const CMeasure* measure = row->FindMeasure(run.Last()))
            for (CCell* cell : measure->GetCells(CCell::ChordNames))
                cell->ModifyStateFlags(CNotation::HiddenByLayout, hidden);
}

// The last measure is the one that is drawn, so a new meter at the run's start is shown there.
void ShowMeterInLastMeasure(const CScore& score, const CMultiMeasureRest& run)
{
    for (auto& row : score.GetRows()) {
        const CMeasure* first = row->FindMeasure(run.first);
        const CMeter* meter = first ? first->FindMeterCell() : nullptr;
        if (!meter)
            continue;
        CMeasure* last = row->GetMeasure(run.Last());
        const CMeter* shown = last->FindMeterCell();
        if (shown && shown->meter == meter->meter)
            continue;
        delete shown;
        new CMeter(*last, meter->meter);
    }
}

// Of a run that was there before. The measure need not have been engraved anew since.
void HideMeterInLastMeasure(const CScore& score, const CMultiMeasureRest& run)
{
    const CVerticalMeasure* last = score.GetVerticalMeasure(run.Last());
    if (!last || ShowsMeter(*last, score.filter))
        return;
    for (auto& row : score.GetRows())
        if (const CMeasure* measure = row->FindMeasure(run.Last()))
            delete measure->FindMeterCell();
}
}

std::vector<int> GroupMultiMeasureRests(CScore& score)
{
    const bool collapses = score.GetSong()->CollapsesMultiMeasureRests();
    if (!std::exchange(score.collapsesRests, collapses) && !collapses)
        return {};
    for (int n = score.GetFirstMeasureNumber(); n <= score.GetLastMeasureNumber(); ++n)
        if (const CMultiMeasureRest& run = score.GetVerticalMeasure(n)->multiRest;
            run && run.first == n) {
            HideMeterInLastMeasure(score, run);
            HideChordNamesInLastMeasure(score, run, false);
        }
    std::vector<CMultiMeasureRest> ofMeasures(score.GetMeasureCount());
    if (collapses)
        for (const CMultiMeasureRest& run : FindRuns(score)) {
            ShowMeterInLastMeasure(score, run);
            HideChordNamesInLastMeasure(score, run, true);
            for (int n = run.first; n <= run.Last(); ++n)
                ofMeasures[n - score.GetFirstMeasureNumber()] = run;
        }
    std::vector<int> changed;
    for (int i = 0; i < score.GetMeasureCount(); ++i) {
        const int number = score.GetFirstMeasureNumber() + i;
        CMultiMeasureRest& rest = score.GetVerticalMeasure(number)->multiRest;
        if (rest.first != ofMeasures[i].first || rest.count != ofMeasures[i].count)
            changed.push_back(number);
        rest = ofMeasures[i];
    }
    return changed;
}
}
