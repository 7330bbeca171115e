#include "view/PlayedNotes.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/notation/NoteHead.h"
#include "view/ScoreEdit.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>

using Notes = std::vector<NE::CEngraveNote*>;

// -- What shows -------------------------------------------------------------------------------

static CPlayedNotes::Numbers s_numbers = CPlayedNotes::NoNumbers; // until the program ends
static bool s_pianoRoll = false;

CPlayedNotes::Numbers CPlayedNotes::GetNumbers() { return s_numbers; }

bool CPlayedNotes::IsPianoRollShown() { return s_pianoRoll; }

void CPlayedNotes::ShowPianoRoll(bool show) { s_pianoRoll = show; }

void CPlayedNotes::SetUp(NE::CNotateDC& dc)
{
    dc.AttackDisplayMode = s_pianoRoll ? NE::CNoteHead::BehindNotes : NE::CNoteHead::NoPerformance;
    dc.ShowVelocity = s_numbers == Loudness;
}

template <CPlayedNotes::Numbers Which>
static void ShowOrHide(CBVView& view)
{
    s_numbers = s_numbers == Which ? CPlayedNotes::NoNumbers : Which;
    view.InvalidateScore();
    RestoreStatusPrompt();
    CPlayedNotes::ShowNumbers(GetSelectedNotes(view), s_numbers);
}

static const CCommands commands = {
    { .name = "ShowPianoRoll",
      .text = "Show &piano roll",
      .letters = "qspr",
      .picture = "-3,5,31,5,0.8 -3,15,31,15,0.8 -3,25,31,25,0.8 -5,20,14,20,4 -13,10,21,10,4 "
                 "-20,15,30,15,4",
      .status = "Show when each played note begins and ends",
      .run = AlsoWhilePlaying([](CBVView& view) {
          CPlayedNotes::ShowPianoRoll(!s_pianoRoll);
          view.InvalidateScore();
      }),
      .checked = [] { return int(s_pianoRoll); } },
    { .name = "ShowLoudness",
      .text = "Show &loudness (velocity) data",
      .letters = "qsv",
      .picture = "-7,25,7,17,4 -14,25,14,7,4 -21,25,21,12,4 -28,25,28,20,4",
      .status = "Show how loud each note is played, and numbers for the selected notes",
      .run = AlsoWhilePlaying(ShowOrHide<CPlayedNotes::Loudness>),
      .checked = [] { return int(s_numbers == CPlayedNotes::Loudness); } },
    { .name = "ShowAttackAndRelease",
      .text = "Show &attack and release timing",
      .letters = "qsar",
      .status = "Show when the selected notes are played, compared with how they are written",
      .run = AlsoWhilePlaying(ShowOrHide<CPlayedNotes::Timing>),
      .checked = [] { return int(s_numbers == CPlayedNotes::Timing); } },
};

void CPlayedNotes::HideAll()
{
    s_numbers = NoNumbers;
    s_pianoRoll = false;
}

// -- When they are played ---------------------------------------------------------------------

template <class... Numbers>
static std::string Print(const char* format, Numbers... numbers)
{
    char text[200];
    std::snprintf(text, sizeof text, format, numbers...);
    return text;
}

static std::string DescribeTiming(const Notes& notes)
{
    const NE::CConductor& conductor = *notes.front()->GetConductor();
    int attack = 0, release = 0, duration = 0; // the first two: from how they are written
    for (const NE::CEngraveNote* note : notes) {
        attack += note->GetAttackTick() - conductor.LocationToTicks(note->GetLocation());
        release += note->GetReleaseTick() - conductor.LocationToTicks(note->GetNotatedEnd());
        duration += note->GetPerformedDuration();
    }
    const int count = int(notes.size());
    if (count > 1)
        return Print("Offset Attack: %+i  Duration: %i  Offset Release: %+i  for %i notes",
                     attack / count, duration / count, release / count, count);
    const auto place = [&](const NE::CLocation& at) {
        return conductor.FormatLocation(at, "%i/%i/%i");
    };
    return Print("Attack: %s (%+i)  Duration: %i  Release: %s (%+i)",
                 place(notes.front()->GetLocation()).c_str(), attack, duration,
                 place(notes.front()->GetNotatedEnd()).c_str(), release);
}

// -- How loud they are ------------------------------------------------------------------------
namespace {

// The loudest notes of each attack, and the line that lies nearest to them.
class CLoudness
{
public:
    explicit CLoudness(const Notes& notes)
    {
        const NE::CConductor& conductor = *notes.front()->GetConductor();
        for (const NE::CEngraveNote* note : notes) {
            const int velocity = note->GetVelocity();
            highest = std::max(highest, velocity);
            lowest = std::min(lowest, velocity);
            int& loudest = m_loudest[conductor.LocationToTicks(note->GetLocation())];
            loudest = std::max(loudest, velocity);
        }
        double x = 0, y = 0, xx = 0, xy = 0;
        const double count = double(m_loudest.size());
        for (const auto& [tick, velocity] : m_loudest) {
            x += tick;
            y += velocity;
            xx += double(tick) * tick;
            xy += double(tick) * velocity;
        }
        average = (int(y) + GetCount() / 2) / GetCount();
        if (GetCount() > 1) {
            m_slope = (count * xy - x * y) / (count * xx - x * x);
            m_start = (y - m_slope * x) / count;
        }
    }

    int GetCrescendo() const
    {
        const int span = m_loudest.rbegin()->first - m_loudest.begin()->first;
        return GetCount() > 1 ? int(span * m_slope + 0.5) : 0;
    }
    // How far they lie from the line.
    int GetContrast() const
    {
        if (GetCount() < 2)
            return 0;
        if (GetCount() == 2)
            return std::abs(m_loudest.begin()->second - m_loudest.rbegin()->second) / 2;
        int sum = 0;
        for (const auto& [tick, velocity] : m_loudest)
            sum += std::abs(velocity - int(tick * m_slope + m_start));
        return (sum + GetCount() / 2) / GetCount();
    }

    int highest = 0, lowest = 127, average = 0;

private:
    int GetCount() const { return int(m_loudest.size()); }

    std::map<int, int> m_loudest; // by tick
    double m_slope = 0, m_start = 0;
};

}

// The piano roll brings the timing line with it.
static bool HasLine(CPlayedNotes::Numbers which)
{
    return which != CPlayedNotes::NoNumbers || CPlayedNotes::IsPianoRollShown();
}

static std::string Describe(const Notes& notes, CPlayedNotes::Numbers which)
{
    if (notes.empty() || !HasLine(which))
        return {};
    if (which != CPlayedNotes::Loudness)
        return DescribeTiming(notes);
    const CLoudness loudness(notes);
    return Print("Loudness Avg: %i (Hi/Lo: %i/%i)  Cresc: %i  Contrast: %i  for %i notes",
                 loudness.average, loudness.highest, loudness.lowest, loudness.GetCrescendo(),
                 loudness.GetContrast(), int(notes.size()));
}

void CPlayedNotes::ShowNumbers(const Notes& notes, Numbers which)
{
    if (const std::string line = Describe(notes, which); !line.empty())
        ShowStatus(line);
}

std::string CPlayedNotes::DescribeSelection(CBVView& view)
{
    return !HasLine(GetNumbers()) ? "" : Describe(GetSelectedNotes(view), GetNumbers());
}
