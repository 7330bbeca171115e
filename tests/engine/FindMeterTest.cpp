#include "engine/transcribe/FindMeter.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/TempoContext.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/Transcribe.h"
#include "tests/engine/MusicText.h"
#include "tests/engine/Performance.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

// A waltz that a player takes a little faster all the time, recorded without a metronome.
std::string PlayedWaltz(int measures)
{
    constexpr int Roots[] = { 48, 53, 43, 48 };
    std::string text;
    double tick = 130, beat = 520;
    for (int i = 0; i < 3 * measures; ++i, tick += beat, beat *= 0.996) {
        const int root = Roots[i / 3 % 4];
        const auto add = [&](int pitch, int late) {
            const int start = static_cast<int>(tick) + late;
            text += std::to_string(pitch) + '@' + std::to_string(start) + '-' +
                    std::to_string(start + static_cast<int>(beat * 0.9)) + ' ';
        };
        if (i % 3 == 0)
            add(root, i % 2 * 9);
        else
            for (const int interval : { 16, 19 })
                add(root + interval, i % 4 * 5);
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

TEST(FindMeter, WritesAWaltzThatWasPlayedFreely)
{
    CSong song({}, nullptr);
    bool karaoke = false;
    ASSERT_TRUE(ImportMidiFile(Performance({ PlayedWaltz(16) }).File(), song, nullptr, karaoke));
    const std::vector<int> before = AttackTimes(song);
    ASSERT_TRUE(FindMeter(song));
    EXPECT_EQ(song.GetConductor()->GetMeter(0), CMeterDef(3, 4));

    const std::vector<int> after = AttackTimes(song);
    ASSERT_EQ(after.size(), before.size());
    for (std::size_t i = 0; i < after.size(); ++i)
        EXPECT_NEAR(after[i] - after[0], before[i] - before[0], 4) << i;

    ASSERT_TRUE(TranscribeSong(song, CRhythmStyleOptions("Standard")));
    const MusicReader music(song.GetTracks().GetLastTrack());
    for (int measure = 0; measure < 16; ++measure) {
        const auto* bass = music.Measure(measure).GetFirstSlice()->GetFirstNote();
        ASSERT_TRUE(bass) << measure;
        EXPECT_LT(bass->GetPitch(), 54) << measure;
    }
}

TEST(FindMeter, LeavesAFewNotesAlone)
{
    CSong song({}, nullptr);
    bool karaoke = false;
    ImportMidiFile(Performance({ "60@0-470 64@480-950" }, 3).File(), song, nullptr, karaoke);
    EXPECT_FALSE(FindMeter(song));
    EXPECT_EQ(song.GetConductor()->GetMeter(0), CMeterDef(3, 4));
}

}
