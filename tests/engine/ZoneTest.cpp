#include "engine/model/tracks/TrackMeasureZone.h"

#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/SplitVoices.h"
#include "tests/engine/MusicText.h"

#include <functional>

#include <gtest/gtest.h>

using namespace NE;

namespace {

using Zone = CTrackMeasureZone;

// Zones as MusicText::Zones writes them.
void SetZones(CTrackMeasure& measure, const char* text)
{
    while (measure.GetFirstZone())
        measure.GetFirstZone()->DeletePosition(nullptr);
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        int start = 0, voice = SingleVoice, tuplet = 0;
        if (std::sscanf(word.c_str(), "%d/%dx%d", &start, &voice, &tuplet) == 1)
            std::sscanf(word.c_str(), "%dx%d", &start, &tuplet);
        new Zone(nullptr, &measure, CSlice(start), voice, tuplet);
    }
}

TEST(Zones, ReachToTheNextOfTheirVoice)
{
    MusicText music;
    SetZones(music.Measure(), "0 480/2 480/1 960/1x3 1440");
    EXPECT_EQ(music.Zones(), "0 480/1 480/2 960/1x3 1440");
    const int ends[] = { 480, 960, 1440, 1440, 1920 };
    const int splitEnds[] = { 480, 1440, 1440, 1440, 1920 };
    int i = 0;
    for (Zone* zone = music.Measure().GetFirstZone(); zone; zone = zone->GetNext(), ++i) {
        EXPECT_EQ(zone->GetEnd().ToUnits(), ends[i]) << i;
        EXPECT_EQ(zone->GetSplitEnd().ToUnits(), splitEnds[i]) << i;
    }
    const CTrackMeasure& measure = music.Measure();
    EXPECT_EQ(measure.FindZone(LowerVoice, CSlice(1000))->GetStart(), CSlice(480));
    EXPECT_EQ(measure.FindZone(AnyVoice, CSlice(1000))->GetVoiceKind(), LowerVoice);
    EXPECT_EQ(measure.FindZone(LowerVoice, CSlice(1500)), nullptr);
    EXPECT_EQ(measure.FindZone(LowerVoice, CSlice(1920))->GetStart(), CSlice(1440));
    EXPECT_TRUE(measure.IsVoiceSplitAt(CSlice(1439)));
    EXPECT_FALSE(measure.IsVoiceSplitAt(CSlice(1440)));
}

TEST(Zones, SplitAndCombineVoices)
{
    const auto split = [](int from, int to) {
        return [=](CTrackMeasure& m) {
            m.SplitVoicesInRange(nullptr, CSlice(from), CSlice(to), VoiceSplit{ 62 });
        };
    };
    const auto combine = [](int from, int to) {
        return [=](CTrackMeasure& m) {
            m.CombineVoicesInRange(nullptr, CSlice(from), CSlice(to), true);
        };
    };
    struct
    {
        const char* zones;
        std::function<void(CTrackMeasure&)> edit;
        const char* after;
    } cases[] = {
        { "0", split(0, 1920), "0/1 0/2" },
        { "0", split(480, 960), "0 480/1 480/2 960" },
        { "0 960/1 960/2", split(480, 1920), "0 480/1 480/2" },
        { "0/1 0/2", combine(0, 1920), "0" },
        { "0/1 0/2", combine(480, 960), "0/1 0/2 480 960/1 960/2" },
        { "0/1 0/2 480/1 480/2", combine(0, 480), "0 480/1 480/2" },
    };
    for (auto& c : cases) {
        MusicText music("65@0+480 60@0+480 65@480+480 60@480+480 65@960+480 60@960+480");
        SetZones(music.Measure(), c.zones);
        c.edit(music.Measure());
        EXPECT_EQ(music.Zones(), c.after) << c.zones;
    }
}

TEST(Zones, SplitVoicesTakeNotesByPitch)
{
    MusicText music("65@0+480 62@0+480 60@0+480 62@480+480");
    music.Measure().SplitVoicesInRange(nullptr, CSlice(0), CSlice(1920), VoiceSplit{ 62 });
    EXPECT_EQ(music.Notes(), "65@0+480/1 62@0+480/2 60@0+480/2 62@480+480/2");
    music.Measure().CombineVoicesInRange(nullptr, CSlice(0), CSlice(960), true);
    music.Measure().SplitVoicesInRange(nullptr, CSlice(0), CSlice(960), VoiceSplit{ 62, true });
    EXPECT_EQ(music.Notes(), "65@0+480/1 62@0+480/1 60@0+480/2 62@480+480/1");
}

TEST(Zones, ScaledMeasuresTurnPairsIntoTriplets)
{
    struct
    {
        int tuplet, a, b, scaled;
    } cases[] = { { 0, 3, 2, 3 }, { 3, 1, 1, 3 }, { 3, 3, 2, 0 },
                  { 5, 3, 5, 3 }, { 0, 2, 1, 0 }, { 0, 5, 2, 0 } };
    for (auto& c : cases) {
        MusicText music;
        SetZones(music.Measure(), "960");
        Zone* zone = music.Measure().GetFirstZone();
        zone->SetTupletKind(nullptr, c.tuplet);
        zone->ScaleMeasurePositions(nullptr, c.a, c.b);
        EXPECT_EQ(zone->GetTupletKind(), c.scaled) << c.tuplet << ' ' << c.a << '/' << c.b;
        EXPECT_EQ(zone->GetStart(), CSlice(960 * c.b / c.a));
    }
}

TEST(Tuplets, TakeNotesOnTheirGrid)
{
    MusicText music;
    music.Measure().SetZoneTuplet(nullptr, 0, 3, CSlice(0), CSlice(480), false, false);
    ASSERT_EQ(music.Zones(), "0x3 480");
    Zone* zone = music.Measure().GetFirstZone();
    EXPECT_EQ(zone->GetTupletDivision(), 160);
    for (int offset : { 0, 40, 80, 160, 440 })
        EXPECT_TRUE(zone->IsOnTupletGrid(CSlice(offset))) << offset;
    EXPECT_FALSE(zone->IsOnTupletGrid(CSlice(100)));
    EXPECT_FALSE(zone->IsOnTupletGrid(CSlice(80), 1));
}

TEST(Tuplets, SayWhichNoteDoesNotFit)
{
    struct
    {
        const char* note;
        int warning; // 0: it fits
    } cases[] = {
        { "60@160+160", 0 },  { "60@100+160", 11001 }, { "60@160+100", 11002 },
        { "60@480+480", 0 },  { "60@500+460", 11003 }, { "60@960+100", 11004 },
        { "60@320+1600", 0 },
    };
    for (auto& c : cases) {
        MusicText music;
        music.Measure().SetZoneTuplet(nullptr, 0, 3, CSlice(0), CSlice(480), false, false);
        music.Write(c.note);
        ClearLastWarning();
        EXPECT_EQ(music.Measure().CheckAllZones(true, false), c.warning == 0) << c.note;
        if (c.warning) {
            EXPECT_EQ(GetLastWarning().number, c.warning) << c.note;
        }
    }
}

TEST(Tuplets, StayWholeWhenVoicesMeetAndRestsGo)
{
    const auto joinVoices = [](CTrackMeasure& measure) { JoinVoices(nullptr, measure); };
    const auto removeRests = [](CTrackMeasure& measure) {
        AdjustNotatedLengthsInRange(*measure.GetTrack(), nullptr, CLocation(), CLocation(1),
                                    AnyVoice, { true, false, 480 });
    };
    const struct
    {
        const char *zones, *notes;
        std::function<void(CTrackMeasure&)> edit;
    } cases[] = {
        // The music begins within a triplet.
        { "0/1 0/2x3 480/1x3 480/2 960", "48@320+160/2 72@480+160/1 74@640+160/1 76@800+160/1",
          joinVoices },
        // The next note of this pitch stands in a triplet of the other voice.
        { "0/1 0/2x3 480/2", "72@0+120/1 48@0+160/2 60@160+160/2 72@320+160/2", removeRests },
    };
    for (const auto& c : cases) {
        MusicText music;
        SetZones(music.Measure(), c.zones);
        music.Write(c.notes);
        ASSERT_TRUE(music.Measure().CheckAllZones(true, true)) << c.zones;
        c.edit(music.Measure());
        EXPECT_TRUE(music.Measure().CheckAllZones(true, true)) << c.zones << ' ' << music.Notes();
    }
}

TEST(Tuplets, DissolveOntoPlainPositions)
{
    struct
    {
        int kind;
        const char* notes;
        const char* dissolved;
    } cases[] = {
        { 3, "60@0+160 62@160+160 64@320+160", "60@0+240 62@240+120 64@360+120" },
        { 3, "60@0+320 64@320+160", "60@0+240 64@240+240" },
        { 5, "60@0+96 62@96+96 64@192+96 65@288+96 67@384+96", nullptr },
    };
    for (auto& c : cases) {
        MusicText music;
        music.Measure().SetZoneTuplet(nullptr, 0, c.kind, CSlice(0), CSlice(480), false, false);
        music.Write(c.notes);
        music.Measure().GetFirstZone()->RemoveTuplet(nullptr, false);
        EXPECT_EQ(music.Zones(), "0");
        EXPECT_TRUE(music.Measure().CheckAllZones(true, true))
            << c.notes << " became " << music.Notes();
        if (c.dissolved) {
            EXPECT_EQ(music.Notes(), c.dissolved);
        }
    }
}

TEST(Tuplets, DivideAndCombine)
{
    MusicText music;
    CTrackMeasure& measure = music.Measure();
    measure.SetZoneTuplet(nullptr, 0, 3, CSlice(0), CSlice(960), false, false);
    measure.GetFirstZone()->DivideTuplet(nullptr);
    EXPECT_EQ(music.Zones(), "0x3 480x3 960");
    measure.CombineTuplets(nullptr, measure.GetFirstZone(), measure.GetFirstZone()->GetNext());
    EXPECT_EQ(music.Zones(), "0x3 960");
    EXPECT_THROW(
        measure.CombineTuplets(nullptr, measure.GetFirstZone(), measure.GetFirstZone()->GetNext()),
        CNotationException);
    EXPECT_EQ(GetLastWarning().number, 10220);
    measure.SetZoneTuplet(nullptr, 0, 3, CSlice(960), CSlice(1020), false, false);
    EXPECT_THROW(measure.FindZone(0, CSlice(960))->DivideTuplet(nullptr), CNotationException);
}

TEST(Tuplets, GoWhenNothingUsesThem)
{
    struct
    {
        const char* notes;
        const char* zones;
    } cases[] = {
        { "", "0" },
        { "60@0+480", "0" },
        { "60@0+160", "0x3 480" },
        { "60@160+160", "0x3 480" },
    };
    for (auto& c : cases) {
        MusicText music;
        music.Measure().SetZoneTuplet(nullptr, 0, 3, CSlice(0), CSlice(480), false, false);
        music.Write(c.notes);
        music.Measure().EnsureZones(nullptr);
        EXPECT_EQ(music.Zones(), c.zones) << c.notes;
    }
}
}
