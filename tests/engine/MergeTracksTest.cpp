#include "engine/model/TrackSplits.h"
#include "engine/transcribe/RhythmStyle.h"
#include "tests/engine/Music.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

// Two staves of different rhythm are two voices, with rests only where a voice is waited for.
TEST(MergeTracks, WritesWhatWasOnTwoStaves)
{
    const struct
    {
        const char* upper;
        const char* lower;
        const char* merged;
    } cases[] = {
        { "4c' 4d' 4e' 4c'", "4c 4g 4g 4e", "4 C4 C5 ^, 4 G4 D5 v, 4 G4 E5 v, 4 E4 C5 ^" },
        { "4.a' 8g' 4f' 4e'", "2f 2a", "4. A5 ^, 8 G5 ^, 4 F5 ^, 4 E5 ^ // 2 F4 v, 2 A4 v" },
        // The parts cross.
        { "2e' 2a", "4c' 4d' 2c'", "2 E5 ^, 2 A4 ^ // 4 C5 v, 4 D5 v, 2 C5 v" },
        // A bass note below a chord is no part of it when the others go on alone.
        { "4c' 8e' 8c' 4g 4r", "4c, 2.r", "4 C5 ^, 8 E5 v[, 8 C5 v], 4 G4 ^, 4 r // 4 C3 v" },
        { "2c' 2r", "2r 2c", "2 C5 v, 2 C4 ^" },
        // What both play is written once.
        { "4g 4a 2b", "4g 4f 2d", "4 G4 ^, 4 A4 ^, 2 B4 ^ // @480 4 F4 v, 2 D4 v" },
    };
    for (auto& c : cases) {
        Music music(c.upper, CommonTime, 0, 1);
        CTrackList& tracks = music.song.GetTracks();
        CTrack* lower = tracks.AddTrack(nullptr);
        lower->EnsureMeasureCount(nullptr, 1);
        CNoteWriter(*lower).Write(c.lower);
        CTrack* merged = tracks.AddTrack(nullptr);
        merged->EnsureMeasureCount(nullptr, 1);
        CRhythmStyleOptions options;
        options.splitVoices = true;
        MergeTracks(*merged, nullptr, options, { music.track, lower });
        music.song.SyncWithTracks(nullptr);
        music.Engrave();
        EXPECT_EQ(ToText(music.score, merged), "1 Unnamed: 4/4 | " + std::string(c.merged) + '\n')
            << c.upper << " and " << c.lower;
    }
}

}
