#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveFingering.h"
#include "engine/engrave/marks/EngravePedal.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/model/values/Error.h"
#include "engine/transcribe/RhythmStyle.h"
#include "engine/transcribe/TrackSplits.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

TEST(SplitHands, GivesEachHandWhatItCanPlay)
{
    struct
    {
        const char* notes;
        const char* right;
        const char* left;
    } cases[] = {
        // A melody over broken chords, in which single notes belong to the hand that is near.
        { "72@0+960 48@0+240 55@240+240 60@480+240 55@720+240 74@960+960 47@960+240 55@1200+240",
          "72@0+960 74@960+960",
          "48@0+240 55@240+240 60@480+240 55@720+240 47@960+240 55@1200+240" },
        // No hand spans a twelfth.
        { "67@0+480 60@0+480 48@0+480", "67@0+480 60@0+480", "48@0+480" },
        // A bass that is held stays where it is while the right hand comes near.
        { "48@0+1920 76@0+480 67@480+480 64@960+480 60@1440+480",
          "76@0+480 67@480+480 64@960+480 60@1440+480", "48@0+1920" },
        { "", "", "" },
    };
    for (auto& c : cases) {
        MusicText music(c.notes);
        const auto hands = SplitHands(*music.track, nullptr, CRhythmStyleOptions());
        ASSERT_TRUE(hands);
        EXPECT_EQ(MusicReader(hands->first).Notes(), c.right);
        EXPECT_EQ(MusicReader(hands->last).Notes(), c.left);
        EXPECT_EQ(music.Notes().size(), std::string(c.notes).size()); // it keeps its own
    }
}

TEST(SplitHands, KeepsThePlacesOfBothHandsTogetherAndTheLengthsOfEach)
{
    struct
    {
        const char* notes;
        const char* right;
    } cases[] = {
        // Alone, the right hand would end its triplet between written places, where the other one goes on.
        { "67@0+720 68@720+240 55@160+160 58@320+160 63@480+160 58@640+160 "
          "39@0+480 46@160+160 51@320+160 55@480+160 51@640+160 55@800+160 46@800+160",
          "67@0+720/1 55@160+160/2 58@320+160/2 63@480+160/2 58@640+160/2 68@720+240/1" },
        // It holds its keys as briefly as the other one, which has more to play.
        { "76@0+120 79@240+120 76@480+480 48@0+120 52@120+120 55@240+120 52@360+120 48@480+160 "
          "52@640+160 55@800+160",
          "76@0+240 79@240+240 76@480+480" },
    };
    for (auto& c : cases) {
        MusicText music(c.notes);
        const auto hands = SplitHands(*music.track, nullptr, CRhythmStyleOptions());
        ASSERT_TRUE(hands);
        EXPECT_EQ(MusicReader(hands->first).Notes(), c.right);
    }
}

TEST(SplitHands, LeavesTheWordsToTheRightHand)
{
    MusicText music("72@0+480 48@0+960 74@480+480");
    ImportLyricsText(*music.track, nullptr, "la- lu", CLocation(), CLocation(1));
    const auto hands = SplitHands(*music.track, nullptr, CRhythmStyleOptions());
    ASSERT_TRUE(hands);
    EXPECT_EQ(ExportLyricsText(*hands->first, CLocation(), CLocation(1)),
              ExportLyricsText(*music.track, CLocation(), CLocation(1)));
    EXPECT_FALSE(HasLyrics(*hands->last));
}

TEST(SplitHands, LeavesEachHandItsMarks)
{
    MusicText music("72@0+960 48@0+480 50@480+480");
    const CLocation start, second(0, 480), end(0, 960);
    music.track->MakeMark<CEngraveDynamicMark>(nullptr, start);
    for (const CLocation& where : { start, second })
        music.track->MakeMark<CEngraveFingering>(nullptr, where);
    music.track->AddSpan<CEngravePedal>(nullptr, start)->SetEnd(nullptr, end);
    const auto hands = SplitHands(*music.track, nullptr, CRhythmStyleOptions());
    ASSERT_TRUE(hands);
    const CTrack &right = *hands->first, &left = *hands->last;
    EXPECT_TRUE(right.FindMark<CEngraveDynamicMark>(start));
    EXPECT_FALSE(left.FindMark<CEngraveDynamicMark>(start));
    EXPECT_TRUE(right.FindMark<CEngraveFingering>(start));
    EXPECT_TRUE(left.FindMark<CEngraveFingering>(second));
    EXPECT_FALSE(right.FindTrackMeasure(0)->GetFirstSpanningEngrave());
    EXPECT_TRUE(left.FindTrackMeasure(0)->GetFirstSpanningEngrave());
}

TEST(SplitHands, CanBeEndedAndUndone)
{
    MusicText music("72@0+480 48@0+480");
    const auto ended =
        SplitHands(*music.track, nullptr, CRhythmStyleOptions(), [] { return true; });
    EXPECT_FALSE(ended);
    EXPECT_EQ(GetLastWarning().text, "Cannot split hands. Hand splitting aborted at user request");

    const auto tracks = music.song.GetTracks().Size();
    music.song.BeginTransaction("Split Hands");
    EXPECT_TRUE(SplitHands(*music.track, &music.undo, CRhythmStyleOptions()));
    EXPECT_TRUE(music.song.CommitTransaction());
    EXPECT_EQ(music.song.GetTracks().Size(), tracks + 2);
    music.undo.Undo();
    EXPECT_EQ(music.song.GetTracks().Size(), tracks);
}

}
