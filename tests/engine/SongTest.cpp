#include "engine/model/Song.h"
#include "engine/model/SongFile.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

struct SongTest : testing::Test
{
    CUndoManager undo;
    int shown = 0;
    bool accepts = true;
    CSong song{ { {},
                  [this](CSong&, int) {
                      ++shown;
                      return accepts;
                  } },
                &undo };
};

TEST_F(SongTest, StartsItsFileAsOthersHaveIt)
{
    const auto bytes = SongToBytes(song);
    const std::uint8_t start[] = { 0xFF, 0xFF, 1, 2, 5,  0, 'C', 'S', 'o', 'n', 'g',
                                   0xFF, 0xFF, 1, 2, 10, 0, 'C', 'T', 'r', 'a' };
    ASSERT_GT(bytes.size(), sizeof start);
    EXPECT_TRUE(std::equal(std::begin(start), std::end(start), bytes.begin()));
}

TEST_F(SongTest, ComesBackFromItsFile)
{
    song.GetConductor()->AppendMeasures(nullptr, 3);
    CTrack* piano = song.GetTracks().AddTrack(nullptr);
    piano->SetName(nullptr, "Piano");
    song.SyncWithTracks(nullptr);
    song.SetTitle(nullptr, "Träumerei");
    const auto bytes = SongToBytes(song);

    std::string error;
    SongPtr back = LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, error);
    ASSERT_TRUE(back) << error;
    EXPECT_EQ(back->GetTitle(), "Träumerei");
    ASSERT_EQ(back->GetTracks().Size(), 2u);
    EXPECT_EQ(back->GetTracks()[1]->GetName(), "Piano");
    EXPECT_EQ(back->GetConductor()->GetMeasureCount(), song.GetConductor()->GetMeasureCount());
    EXPECT_EQ(SongToBytes(*back), bytes);
}

TEST_F(SongTest, AnOldFileIsNotCalledDamaged)
{
    const auto bytes = SongToBytes(song, 400);
    std::string error;
    EXPECT_FALSE(LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, error));
    EXPECT_EQ(error, "It was saved by a version of the program that is too old.");
}

TEST_F(SongTest, TakesBackWhatItsDocumentRefuses)
{
    song.BeginTransaction("Title");
    song.SetTitle(song.GetUndoManager(), "One");
    EXPECT_TRUE(song.CommitTransaction());
    EXPECT_TRUE(song.IsModified());

    accepts = false;
    song.BeginTransaction("Title");
    song.SetTitle(song.GetUndoManager(), "Two");
    EXPECT_FALSE(song.CommitTransaction());
    EXPECT_EQ(song.GetTitle(), "One");
    song.AbortTransaction(); // once more: the edit before stays
    EXPECT_EQ(song.GetTitle(), "One");
    EXPECT_EQ(undo.GetCount(), 1u);
}

}
