#include "engine/engrave/Tuplets.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/TrackSplits.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

using namespace NE;

TEST(TrackNotes, BecomeTuplets)
{
    struct
    {
        const char* notes;
        int start, end, count;
        const char *after, *zones;
    } cases[] = {
        { "60@0+150 62@150+180 64@330+150", 0, 480, 3, "60@0+160 62@160+160 64@320+160",
          "0x3 480" },
        { "60@0+240 62@240+240 64@480+480", 0, 480, 3, "60@0+320 62@320+160 64@480+480",
          "0x3 480" },
        { "60@0+300 60@300+300 60@600+360", 0, 960, 3, "60@0+320 60@320+320 60@640+320",
          "0x3 960" },
        { "60@0+1920 72@480+240 74@720+240", 480, 960, 3, "60@0+1920 72@480+320 74@800+160",
          "0 480x3 960" },
    };
    for (auto& c : cases) {
        MusicText music(c.notes);
        const std::string before = music.Notes();
        music.undo.BeginTransaction("Tuplet");
        ConvertToTuplet(*music.track, &music.undo,
                        { .measure = 0,
                          .start = CLocation(0, c.start),
                          .end = CLocation(0, c.end),
                          .count = c.count,
                          .voice = SingleVoice });
        music.Measure().ValidateNotes();
        music.undo.EndTransaction();
        EXPECT_EQ(music.Notes(), c.after) << c.notes;
        EXPECT_EQ(music.Zones(), c.zones) << c.notes;
        music.undo.Undo();
        EXPECT_EQ(music.Notes(), before);
    }

    MusicText music("60@0+480");
    auto convert = [&](CLocation start, CLocation end) {
        ClearLastWarning();
        EXPECT_THROW(ConvertToTuplet(*music.track, nullptr, { 0, start, end, 3, 0 }),
                     CNotationException);
        return GetLastWarning().number;
    };
    EXPECT_EQ(convert(CLocation(0, 1440), CLocation(1, 480)), 1200);
    EXPECT_EQ(convert(CLocation(0, 240), CLocation(0, 720)), 1201);
    EXPECT_EQ(convert(CLocation(0, 960), CLocation(1)), 1202);
}

TEST(TrackNotes, StopTheCursor)
{
    const MusicText music("60@0+480 62@480+300 64@1:0+480");
    auto step = [&](int measure, int units, int grid, bool forward) {
        const auto to = AdvanceLocToNextOrPrevAttackOrRelease(
            *music.track, CLocation(measure, units), grid, 0, forward);
        return to ? to->Format(false) : "none";
    };
    EXPECT_EQ(step(0, 0, 960, true), "0:480");
    EXPECT_EQ(step(0, 0, 120, true), "0:120");
    EXPECT_EQ(step(0, 480, 480, true), "0:780"); // the release
    EXPECT_EQ(step(0, 1800, 240, true), "1:0");
    EXPECT_EQ(step(0, 960, 480, false), "0:780");
    EXPECT_EQ(step(0, 780, 480, false), "0:480");
    EXPECT_EQ(step(1, 0, 120, false), "0:1800");
    EXPECT_EQ(step(0, 0, 120, false), "none");
    EXPECT_EQ(step(8, 0, 120, true), "none");

    const CLocation end(8);
    EXPECT_EQ(FindNextAttackInVoice(*music.track, CLocation(0, 480), false, end, 0), CLocation(1));
    EXPECT_EQ(FindNextAttackInVoice(*music.track, CLocation(0, 480), true, end, 0),
              CLocation(0, 480));
    EXPECT_EQ(FindNextAttackInVoice(*music.track, CLocation(0, 480), false, end, 2), end);
    EXPECT_EQ(FindPrevAttackInVoice(*music.track, CLocation(1), false, CLocation(), 0),
              CLocation(0, 480));
    EXPECT_EQ(FindNearestAttack(*music.track, CLocation(0, 700), CLocation(), end, 0),
              CLocation(0, 480));
}

TEST(TrackNotes, AreCollectedOnce)
{
    const MusicText music("60@0+2400 62@480+240 64@1:0+240 65@1:960+240");
    auto pitches = [&](CLocation from, CLocation to) {
        std::string text;
        for (const CEngraveNote* note : CollectNotesInRange(*music.track, from, to))
            text += std::to_string(note->GetPitch()) + ' ';
        return text;
    };
    EXPECT_EQ(pitches(CLocation(), CLocation(1)), "60 62 ");
    EXPECT_EQ(pitches(CLocation(1), CLocation(2)), "64 60 65 ");
    EXPECT_EQ(pitches(CLocation(1, 480), CLocation(2)), "65 ");
}

TEST(TrackNotes, KeepTheirLyrics)
{
    MusicText music("60@0+480 62@480+480 64@960+480");
    auto write = [&](int units, const char* text) {
        music.track->MakeSlice(nullptr, CLocation(0, CSlice(units)))
            ->MakeMark<CEngraveLyric>(nullptr)
            ->SetText(nullptr, text);
    };
    write(30, "love");  // a little late
    write(450, "day/"); // a little early
    MoveLyricsToNearbyAttacks(*music.track, nullptr, 60);
    EXPECT_EQ(ExportLyricsText(*music.track, CLocation(), CLocation(1)),
              "Verse>> 1: love day/\n\n<> ");

    CTrack* other = music.song.GetTracks().AddTrack(nullptr);
    EXPECT_EQ(FindBestLyricMatch(*music.track, 30), music.track);
    // No lyrics: the emptiest track leaves least over.
    EXPECT_EQ(FindBestLyricMatch(*other, 30), other);
}

TEST(TrackNotes, PartIntoMelodyAndAccompaniment)
{
    struct
    {
        const char *notes, *melody, *accompaniment;
    } cases[] = {
        { "60@0+960 72@0+480 74@480+480", "72@0+480 74@480+480", "60@0+960" },
        // What begins under a held note belongs to the accompaniment.
        { "72@0+960 60@480+480", "72@0+960", "60@480+480" },
        { "72@0+480 74@480+480", "72@0+480 74@480+480", nullptr },
    };
    for (auto& c : cases) {
        MusicText music(c.notes);
        music.undo.BeginTransaction("Split");
        const TrackPair pair = SplitMelodyAndNonMelody(*music.track, &music.undo, true);
        music.undo.EndTransaction();
        EXPECT_EQ(MusicReader(pair.first).Notes(), c.melody) << c.notes;
        EXPECT_EQ(pair.last ? MusicReader(pair.last).Notes() : "none",
                  c.accompaniment ? c.accompaniment : "none");
        EXPECT_EQ(music.Notes(), MusicText(c.notes).Notes());
        music.undo.Undo();
        EXPECT_EQ(music.song.GetTracks().Size(), 2u);
    }
}
