#include "tests/engine/Music.h"

#include <gtest/gtest.h>

namespace NE {
namespace {

std::string Engraved(const char* notes, const CMeterDef& meter = CommonTime, int fifths = 0)
{
    Music music(notes, meter, fifths);
    music.Engrave();
    return music.Text(0);
}

TEST(Engraving, WritesPlainNotes)
{
    struct
    {
        const char* notes;
        const char* text;
    } cases[] = {
        { "4c 4d 4e 4f", "4 C4 ^, 4 D4 ^, 4 E4 ^, 4 F4 ^" },
        { "8c 8d 8e 8f 8g 8a 8b 8c'",
          "8 C4 ^[, 8 D4 ^], 8 E4 ^[, 8 F4 ^], 8 G4 ^[, 8 A4 ^], 8 B4 v[, 8 C5 v]" },
        { "16c 16d 16e 16f 2c 4r", "16 C4 ^[, 16 D4 ^=, 16 E4 ^=, 16 F4 ^], 2 C4 ^, 4 r" },
        { "16c 8d 16e 8r 8f 16r 16c 16d 16e 16c 16c 16c 16r",
          "16 C4 ^[, 8 D4 ^=, 16 E4 ^], 8 r, 8 F4 ^, 16 r, 16 C4 ^[, 16 D4 ^=, 16 E4 ^], 16 C4 ^[, "
          "16 C4 ^=, 16 C4 ^], 16 r" },
        { "3(8c 8d 8e) 3(4c 8d) 3(8r 8e 8f) 4c",
          "8 C4 ^[ t3, 8 D4 ^= t3, 8 E4 ^] t3, 4 C4 ^ t3, 8 D4 ^ t3, 8 r[ t3, 8 E4 ^= t3, 8 F4 ^] "
          "t3, 4 C4 ^" },
        { "4c' 4d' // 2e", "4 C5 ^, 4 D5 ^, 2 r // 2 E4 v" },
        { "4c+d 4c+d+e 4f+g+c' 4b+c'", "4 C4 D4 ^, 4 C4 D4 E4 ^, 4 F4 G4 C5 ^, 4 B4 C5 v" },
        { "5(16c 16d 16e 16f 16g) 4c 2r",
          "16 C4 ^[ t5, 16 D4 ^= t5, 16 E4 ^= t5, 16 F4 ^= t5, 16 G4 ^] t5, 4 C4 ^, 2 r" },
        { "8c 4d 8e 8f 4d 8e", "8 C4 ^, 4 D4 ^, 8 E4 ^, 8 F4 ^, 4 D4 ^, 8 E4 ^" },
        { "8c 4d 4e 4f 8d", "8 C4 ^, 4 D4 ^, 8 E4~ ^, 8 E4 ^, 4 F4 ^, 8 D4 ^" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes), c.text) << c.notes;
}

TEST(Engraving, FollowsOtherMeters)
{
    struct
    {
        CMeterDef meter;
        const char* notes;
        const char* text;
    } cases[] = {
        { { 2, 4 }, "4.c 8d", "4. C4 ^, 8 D4 ^" },
        { { 3, 4 }, "4.c 8d 8e 8f", "4. C4 ^, 8 D4 ^, 8 E4 ^[, 8 F4 ^]" },
        { { 3, 4 }, "4c 4.d 8e", "4 C4 ^, 4. D4 ^, 8 E4 ^" },
        { { 6, 8 }, "8c 8d 8e 4f 8g", "8 C4 ^[, 8 D4 ^=, 8 E4 ^], 4 F4 ^, 8 G4 ^" },
        { { 6, 8 },
          "16c 16d 16e 16f 16g 16a 4.c",
          "16 C4 ^[, 16 D4 ^=, 16 E4 ^=, 16 F4 ^=, 16 G4 ^=, 16 A4 ^], 4. C4 ^" },
        { { 3, 8 }, "8c 8d 8e", "8 C4 ^[, 8 D4 ^=, 8 E4 ^]" },
        { { 2, 2 },
          "8c 8d 8e 8f 8c 8d 8e 8f",
          "8 C4 ^[, 8 D4 ^=, 8 E4 ^=, 8 F4 ^], 8 C4 ^[, 8 D4 ^=, 8 E4 ^=, 8 F4 ^]" },
        { { 5, 4 }, "2.c 8d 8e 8f 8g", "2. C4 ^, 8 D4 ^[, 8 E4 ^=, 8 F4 ^=, 8 G4 ^]" },
        { CMeterDef("2+2+3", 8), "8c 8d 8e 8f 8g 8c 8d",
          "8 C4 ^[, 8 D4 ^], 8 E4 ^[, 8 F4 ^], 8 G4 ^[, 8 C4 ^=, 8 D4 ^]" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes, c.meter), c.text) << c.notes;
}
}
}
