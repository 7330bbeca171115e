#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/TempoContext.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/TrackBeats.h"
#include "engine/transcribe/Transcribe.h"
#include "tests/engine/MusicText.h"
#include "tests/engine/Performance.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

// Twelve measures of eighths, each a little faster than the one before, recorded without a metronome.
// In the pattern B is a long bass note, c a chord and n a single note.
std::string Played(const std::string& pattern)
{
    std::string text;
    double tick = 130, eighth = 250;
    for (std::size_t i = 0; i < 12 * pattern.size(); ++i, tick += eighth, eighth *= 0.999) {
        const auto add = [&](int pitch, double eighths) {
            const int start = static_cast<int>(tick) + i % 3 * 4;
            text += std::to_string(pitch) + '@' + std::to_string(start) + '-' +
                    std::to_string(start + static_cast<int>(eighth * eighths)) + ' ';
        };
        const char sign = pattern[i % pattern.size()];
        add(72, 0.8);
        if (sign == 'B' || sign == 'c')
            add(64, 1.8);
        if (sign == 'B')
            add(40, pattern.size() - 0.2);
    }
    return text;
}

std::vector<int> AttackTimes(CSong& song)
{
    std::vector<int> times;
    CTempoContext tempo(song.GetConductor());
    for (const auto* on =
             song.GetTracks().GetLastTrack()->GetEventStream()->GetFirstOf<CEventNoteOn>();
         on; on = on->GetNextOf<CEventNoteOn>())
        times.push_back(tempo.TicksToMilliseconds(on->GetTick()));
    return times;
}

struct Imported
{
    explicit Imported(const std::string& notes)
    {
        bool karaoke = false;
        EXPECT_TRUE(ImportMidiFile(Performance({ notes }, 5).File(), song, nullptr, karaoke));
    }
    bool Transcribe(const CTranscriptionMode& mode)
    {
        return TranscribeSong(song, CRhythmStyleOptions("Standard"), {}, mode);
    }
    CSong song{ {}, nullptr };
};

TEST(AnalyzeMeters, FindsMeterAndDownbeatsAndKeepsTheTiming)
{
    const struct
    {
        const char* pattern;
        CMeterDef meter;
    } cases[] = { { "Bncn", { 2, 4 } }, { "Bnnnnn", { 3, 4 } }, { "Bnn", { 3, 8 } } };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.pattern);
        Imported played(Played(c.pattern));
        CSong& song = played.song;
        const std::vector<int> before = AttackTimes(song);
        ASSERT_TRUE(played.Transcribe({ .metersFromFile = false }));
        EXPECT_EQ(song.GetConductor()->GetMeter(0), c.meter);

        const std::vector<int> after = AttackTimes(song);
        ASSERT_EQ(after.size(), before.size());
        for (std::size_t i = 0; i < after.size(); ++i)
            EXPECT_NEAR(after[i] - after[0], before[i] - before[0], 4) << i;

        std::vector<int> basses;
        for (const auto* on =
                 song.GetTracks().GetLastTrack()->GetEventStream()->GetFirstOf<CEventNoteOn>();
             on; on = on->GetNextOf<CEventNoteOn>())
            if (on->GetPitch() == 40)
                basses.push_back(on->GetTick());
        for (int i = 0; i < std::ssize(basses); ++i)
            EXPECT_NEAR(basses[i], (i + 1) * c.meter.GetMeasureLength(), 12) << i;
    }
}

// One long rest ends every chain; the music behind it needs beats as well.
TEST(AnalyzeMeters, GoesOnAfterASilence)
{
    std::vector<CBeatCluster> clusters;
    for (const int start : { 0, 60000 })
        for (int i = 0; i < (start ? 16 : 32); ++i)
            clusters.push_back({ .attack = start + i * (start ? 270 : 250) });
    TrackBeats(clusters);
    for (std::size_t i = 1; i < clusters.size(); ++i)
        EXPECT_TRUE(i == 32 || clusters[i].time - clusters[i - 1].time == 240) << i;
}

TEST(AnalyzeMeters, NeedsTwoChords)
{
    EXPECT_FALSE(Imported("60@0-470 64@0-470").Transcribe({ .metersFromFile = false }));
    Imported two("60@0-470 60@480-950");
    ASSERT_TRUE(two.Transcribe({ .metersFromFile = false, .keepTicks = true }));
    const std::vector<int> times = AttackTimes(two.song);
    EXPECT_NEAR(times[1] - times[0], 480, 1); // the ticks were taken as milliseconds
}

TEST(AnalyzeMeters, BeatsArePlainOrTripletValues)
{
    for (const int ticks : { 15, 30, 480, 960, 20, 160, 320 })
        EXPECT_TRUE(IsValidBeatLength(ticks)) << ticks;
    for (const int ticks : { 0, 45, 90, 100, 720 })
        EXPECT_FALSE(IsValidBeatLength(ticks)) << ticks;
}

TEST(TranscriptionMode, AGivenKeyIsNotDetected)
{
    Imported scale("60@0-470 62@480-950 64@960-1430 65@1440-1910");
    ASSERT_TRUE(scale.Transcribe({ .key = CKeyDef::FromFifths(3) }));
    EXPECT_EQ(
        MusicReader(scale.song.GetTracks().GetLastTrack()).Measure(0).GetConcertKey().GetFifths(),
        3);
}

}
