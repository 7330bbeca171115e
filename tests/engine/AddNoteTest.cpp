#include "engine/model/values/Error.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

TEST(AddNote, MakesTheZonesItNeeds)
{
    struct
    {
        const char* there;
        CTrack::NewNote note;
        const char* notes; // null: refused
        const char* zones;
    } cases[] = {
        { "", { CLocation(), 480, 60 }, "60@0+480", "0" },
        { "60@0+960", { CLocation(0, 480), 480, 64 }, "60@0+960 64@480+480", "0" },
        { "60@0+1920",
          { .start = CLocation(), .duration = 480, .pitch = 72, .voice = UpperVoice },
          "72@0+480/1 60@0+1920/2",
          "0/1 0/2" },
        { "",
          { .start = CLocation(), .duration = 160, .pitch = 60, .tupletKind = 3 },
          "60@0+160",
          "0x3 480" },
        { "60@0+480", { CLocation(), 480, 60 }, nullptr, "0" },
    };
    for (auto& c : cases) {
        MusicText music(c.there);
        CEngraveNote* added = music.track->AddNote(nullptr, c.note);
        EXPECT_EQ(added != nullptr, c.notes != nullptr) << GetLastWarning().text;
        EXPECT_EQ(music.Notes(), c.notes ? c.notes : c.there);
        EXPECT_EQ(music.Zones(), c.zones);
    }
}

TEST(AddNote, KeepsTupletsWhole)
{
    MusicText music;
    const auto add = [&](int position, int length, int tuplet) {
        return music.track->AddNote(nullptr, { .start = CLocation(0, position),
                                               .duration = length,
                                               .pitch = 60,
                                               .tupletKind = tuplet });
    };
    ASSERT_TRUE(add(0, 160, 3) && add(160, 160, 3) && add(320, 160, 3));
    EXPECT_EQ(music.Zones(), "0x3 480");
    EXPECT_FALSE(add(240, 240, 0));
    EXPECT_EQ(GetLastWarning().number, 14112);
    EXPECT_EQ(music.Notes(), "60@0+160 60@160+160 60@320+160");
}

TEST(AddNote, IsUndoneAsAWhole)
{
    MusicText music("60@0+3840");
    const std::string before = music.Pieces() + music.Zones();
    music.undo.BeginTransaction("Edit");
    ASSERT_TRUE(music.track->AddNote(&music.undo, { .start = CLocation(0, 480),
                                                    .duration = 160,
                                                    .pitch = 72,
                                                    .voice = UpperVoice,
                                                    .tupletKind = 3 }));
    music.undo.EndTransaction();
    EXPECT_NE(music.Pieces() + music.Zones(), before);
    music.undo.Undo();
    EXPECT_EQ(music.Pieces() + music.Zones(), before);
}

TEST(MoveNote, KeepsItsEnd)
{
    MusicText music("60@480+480 64@960+480");
    CEngraveNote* moved = music.Find(60, 0, 480)->ReplaceAtNewStart(nullptr, CLocation(0, 240), {});
    ASSERT_TRUE(moved);
    EXPECT_EQ(music.Notes(), "60@240+720 64@960+480");
    EXPECT_EQ(moved->GetAttackTick(), 480);
    EXPECT_FALSE(moved->ReplaceAtNewStart(nullptr, CLocation(0, 960), {}));
    EXPECT_EQ(GetLastWarning().number, 19110);
    EXPECT_EQ(music.Notes(), "60@240+720 64@960+480");
}
}
