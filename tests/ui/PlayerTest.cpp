#include "tests/engine/Performance.h"
#include "tests/ui/Shell.h"

#include "engine/model/StaffArrangement.h"
#include "engine/model/TrackList.h"
#include "settings/Settings.h"
#include "view/Player.h"

#include <QTest>

namespace {

class Player : public Shell
{
protected:
    // Quarter notes, two measures of them, without counting in.
    CBVView* OpenTune()
    {
        Setting::PlayPickupBeatsBeforePlaybackOrRecordingEvenIfNoMetronome.Set(false);
        Setting::HearMetronomeDuringPlayback.Set(false);
        std::string notes;
        for (int beat = 0; beat < 8; ++beat)
            notes += std::to_string(60 + beat) + '@' + std::to_string(beat * 480) + '-' +
                     std::to_string(beat * 480 + 470) + ' ';
        const auto file = Performance({ notes }).File();
        WriteFile(Path("tune.mid"), file.data(), file.size());
        CBVDoc* song = Open(Path("tune.mid"));
        return song ? song->GetFirstScoreView() : nullptr;
    }
    CPlayer& player() { return app->GetPlayer(); }
    bool Run(const char* command) { return app->GetMainFrame()->SendCommand(command); }
};

TEST_F(Player, CursorFollowsTheMusicAndPlayingGoesOnFromThere)
{
    CBVView* view = OpenTune();
    ASSERT_TRUE(view);
    player().SetTempoPercent(300);
    ASSERT_TRUE(Run("StartOrEndPlayback"));
    EXPECT_TRUE(QTest::qWaitFor([&] { return view->GetPlaybackPlace() >= NE::CLocation(0, 960); }));
    EXPECT_FALSE(NotWhilePlaying());
    Run("StartOrEndPlayback");
    EXPECT_TRUE(NotWhilePlaying());
    const NE::CLocation stopped = view->GetPlaybackPlace();
    Run("StartOrEndPlayback");
    EXPECT_EQ(view->GetPlaybackPlace(), stopped);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !app->IsPlaying(); })) << "it ends by itself";
    EXPECT_EQ(view->GetPlaybackPlace().measure, 1);
    Run("StartOrEndPlayback"); // at the end: from the beginning
    EXPECT_EQ(view->GetPlaybackPlace(), NE::CLocation());
}

TEST_F(Player, SongsCanBeClosedWhileTheyPlayOrPractise)
{
    for (const bool practises : { false, true }) {
        CBVView* view = OpenTune();
        ASSERT_TRUE(view);
        if (practises)
            player().Practise(*view);
        else
            player().StartOrStop(*view);
        QTest::qWait(50);
        ASSERT_TRUE(Run("CloseWindow"));
        QTest::qWait(50);
        EXPECT_FALSE(app->IsPlaying());
        EXPECT_FALSE(app->GetPlayerView());
    }
}

TEST_F(Player, LoopsGetFasterAndTheTempoComesBack)
{
    CBVView* view = OpenTune();
    ASSERT_TRUE(view);
    view->practice.times = 4;
    view->practice.firstPercent = 60;
    view->practice.lastPercent = 90;
    std::vector<int> percents;
    for (int loop = 0; loop < 4; ++loop)
        percents.push_back(view->practice.GetPercent(loop));
    EXPECT_EQ(percents, (std::vector{ 60, 70, 80, 90 }));

    player().SetTempoPercent(120);
    view->practice.times = 2;
    view->practice.pauseBefore = view->practice.pauseBetween = 0;
    view->practice.firstPercent = view->practice.lastPercent = 300;
    view->practice.from = NE::CLocation(1);
    player().Practise(*view);
    int runs = 0;
    for (bool played = false; player().IsPractising() && runs < 9; QTest::qWait(5)) {
        const bool begins = view->GetPlaybackPlace() == NE::CLocation(1, 480);
        runs += begins && !played;
        played = begins;
    }
    EXPECT_EQ(runs, 2);
    EXPECT_EQ(player().GetTempoPercent(), 120);
    EXPECT_FALSE(app->IsPlaying());
}

TEST_F(Player, StaffButtonsMuteAndPlayAlong)
{
    CBVView* view = OpenTune();
    ASSERT_TRUE(view);
    NE::CTrack& track = *view->GetSong()->GetTracks().GetLastTrack();
    int playButton = 0; // solo is below it
    const auto click = [&](bool twice) {
        if (twice)
            return view->ClickStaffButton({ 15, playButton + 23 }, false, true);
        for (playButton = 0; playButton < view->height(); playButton += 10) {
            if (view->ClickStaffButton({ 15, playButton }, false, false))
                return true;
        }
        return false;
    };
    player().StartOrStop(*view); // also while it plays
    ASSERT_TRUE(click(false));
    EXPECT_TRUE(track.IsMuted());
    ASSERT_TRUE(click(false));
    EXPECT_FALSE(track.IsMuted());
    ASSERT_TRUE(click(true));
    EXPECT_TRUE(view->GetStaffArrangement()->GetPlayAlongStaff());
    EXPECT_TRUE(track.IsMuted()) << "the user plays it";
    EXPECT_TRUE(app->IsPlaying());
}

}
