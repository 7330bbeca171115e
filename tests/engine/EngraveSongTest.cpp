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

// Rests show the beats: none is syncopated or crosses the middle of four beats.
TEST(Engraving, RestsShowTheBeats)
{
    struct
    {
        CMeterDef meter;
        const char* notes;
        const char* text;
    } cases[] = {
        { { 4, 4 }, "4c 4r 4r 4d", "4 C4 ^, 4 r, 4 r, 4 D4 ^" },
        { { 4, 4 }, "4c 2.r", "4 C4 ^, 4 r, 2 r" },
        { { 4, 4 }, "2.r 4c", "2 r, 4 r, 4 C4 ^" },
        { { 4, 4 }, "8c 4r 8r 4r 8r 8d", "8 C4 ^, 8 r, 4 r, 4 r, 8 r, 8 D4 ^" },
        { { 3, 4 }, "2r 4c", "4 r, 4 r, 4 C4 ^" },
        { { 6, 8 }, "8c 4r 4.r", "8 C4 ^, 8 r, 8 r, 4. r" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes, c.meter), c.text) << c.notes;
}

// As a musician writes them: leading notes go up, chords are built of thirds, scales have every
// letter.
TEST(Engraving, SpellsPitchesByTheirSurroundings)
{
    struct
    {
        int fifths;
        const char* notes;
        const char* text;
    } cases[] = {
        { 0, "4c 4d 4e 4f#", "4 C4 ^, 4 D4 ^, 4 E4 ^, 4 F4# ^" },
        { 0, "8e' 8d#' 8e' 8d#' 8e' 8b 8d' 8c'",
          "8 E5 v[, 8 D5# v], 8 E5 v[, 8 D5 v], 8 E5 v[, 8 B4 v], 8 D5n v[, 8 C5 v]" },
        { 0, "4c 4c# 4d 4d#", "4 C4 ^, 4 C4# ^, 4 D4 ^, 4 E4b ^" },
        { 0, "4g 4gb 4f 4e", "4 G4 ^, 4 F4# ^, 4 F4n ^, 4 E4 ^" },
        { 0, "4c+eb+g 4d+f+ab+b 4c+eb+g 4c",
          "4 C4 E4b G4 ^, 4 D4 F4 A4b B4 ^, 4 C4 E4 G4 ^, 4 C4 ^" },
        { -2, "4g 4d+f#+a+c' 4g 4r", "4 G4 ^, 4 D4 F4# A4 C5 ^, 4 G4 ^, 4 r" },
        { 2, "4d 4f# 4f 4f#", "4 D4 ^, 4 F4 ^, 4 E4# ^, 4 F4 ^" },
        { -5, "4db 4gb 4f 4c", "4 D4 ^, 4 G4 ^, 4 F4 ^, 4 C4 ^" },
        { 6, "4f# 4e# 4f# 4r", "4 F4 ^, 4 E4 ^, 4 F4 ^, 4 r" },
    };
    for (auto& c : cases)
        EXPECT_EQ(Engraved(c.notes, CommonTime, c.fifths), c.text) << c.notes;
}

// An accidental holds to the barline, in its octave.
TEST(Engraving, WritesAccidentalsOnceInAMeasure)
{
    Music music("4f#~ 4f# 4f#' 4f# | 4f# 4f 2f#~ | 4f# 4f# 4f# 4f", CommonTime);
    music.Engrave();
    EXPECT_EQ(music.Text(0), "2 F4# ^, 4 F5# v, 4 F4 ^");
    EXPECT_EQ(music.Text(1), "4 F4# ^, 4 F4n ^, 2 F4#~ ^");
    EXPECT_EQ(music.Text(2), "4 F4 ^, 4 F4# ^, 4 F4 ^, 4 F4n ^"); // what is tied over the barline
                                                                  // counts for that note alone
}
}
}
