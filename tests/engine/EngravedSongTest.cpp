#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/model/SongFile.h"
#include "tests/engine/MusicText.h"

#include <algorithm>

#include <gtest/gtest.h>

using namespace NE;

namespace {

// One of everything, much of it tied over barlines.
void WriteAll(MusicText& music)
{
    CTrack& track = *music.track;
    music.Write("60@0+480 64@0+960 62@480+3360 67@960+480 55@3:0+1920 72@4:0+480 71@4:240+240 "
                "74@4:480+480");
    music.Measure(5).SetZoneTuplet(nullptr, 0, 3, CSlice(0), CSlice(480), true, false);
    music.Write("60@5:0+160 62@5:160+160 64@5:320+160");
    MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(nullptr, track, CLocation(3),
                                                           { .type = CEngraveOrnament::Trill });
    CreateGraceNoteGroup(track, nullptr, CLocation(4, 240), CLocation(4, 480), false, 3, true);
    music.Find(64, 0, 0)->SetSpellingChoice(nullptr, 2, true);

    track.AddSpan<CEngraveSlur>(nullptr, CLocation(0, CSlice(0)), 10)
        ->SetEnd(nullptr, CLocation(4));
    track.MakeMark<CEngraveLyric>(nullptr, CLocation(0, CSlice(0)))->SetText(nullptr, "la");
    track.MakeMark<CEngraveDynamicMark>(nullptr, CLocation(1, CSlice(0)))->SetType(nullptr, 3);
    track.MakeMark<CEngraveTie>(nullptr, CLocation(0, CSlice(480)))
        ->SetTieDirection(nullptr, 62, CEngraveTie::Direction::Up);
    track.MakeSliceVoice(nullptr, CLocation(), SingleVoice)
        ->MakeArticulation(nullptr)
        ->AddKind(nullptr, 4, 1);
    track.MakeSliceVoice(nullptr, CLocation(), SingleVoice)
        ->MakeBeamGroup(nullptr)
        ->SetKind(nullptr, CEngraveBeamGroup::Break);
    (new CEngraveFreeText(nullptr, &music.Measure(2), CSlice(480)))->SetText(nullptr, "here");
    (new CEngravePageText(nullptr, &music.song))->SetText(nullptr, "<songtitle>");
    music.song.GetConductor()->AddEngraveBracket(nullptr, &track, &track, CEngraveBracket::Brace);
}

// There the control points of slurs hang on places in the music.
TEST(EngravedSong, KeepsTheShapeOfSlursOfOldFiles)
{
    MusicText music;
    CEngraveSlur* slur = music.track->AddSpan<CEngraveSlur>(nullptr, CLocation(1, CSlice(480)), 10);
    slur->SetStartOffset(nullptr, 7);
    slur->SetEndpointAnchor(nullptr, true, { 12345, -50 });
    slur->SetEndpointAnchor(nullptr, false, { -90, -60 });
    auto bytes = SongToBytes(music.song, 482);
    const auto read = [&] {
        std::string error;
        const SongPtr song = LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, error);
        const auto* span = song->GetTracks()[1]->GetTrackMeasure(1)->GetFirstSpanningEngrave();
        const auto& found = dynamic_cast<const CEngraveSlur&>(*span);
        const auto start = found.GetEndpointAnchor(true), end = found.GetEndpointAnchor(false);
        EXPECT_EQ(start.height, -50);
        EXPECT_EQ(end.offset, -90);
        return start.offset;
    };
    EXPECT_EQ(read(), 12345);

    // On the third beat in place of the second: further away by what a quarter note takes.
    const std::uint8_t secondBeat[] = {
        1, 0, 480 & 255, 480 >> 8, 1920 & 255, 1920 >> 8, (12345 + 7) & 255, (12345 + 7) >> 8
    };
    const auto at =
        std::search(bytes.begin(), bytes.end(), std::begin(secondBeat), std::end(secondBeat));
    ASSERT_NE(at, bytes.end());
    at[2] = 960 & 255;
    at[3] = 960 >> 8;
    EXPECT_EQ(read(), 12345 + 200);
}

TEST(EngravedSong, ComesBackFromFilesOfAllVersions)
{
    MusicText music;
    WriteAll(music);
    for (int version = 409; version <= CSong::FileVersion; ++version) {
        const auto bytes = SongToBytes(music.song, version);
        CUndoManager undo;
        std::string error;
        const SongPtr song = LoadFromMemory(bytes.data(), bytes.size(), {}, &undo, error);
        ASSERT_TRUE(song) << version << ": " << error;
        const MusicReader read(song->GetTracks()[1]);
        ASSERT_EQ(read.Notes(), music.Notes()) << version;
        ASSERT_EQ(read.Pieces(), music.Pieces()) << version;
        ASSERT_EQ(read.Zones(5), music.Zones(5)) << version;
        const CTrackMeasureSlice* first = read.track->GetFirstSlice();
        ASSERT_TRUE(first->FindMark<CEngraveLyric>()) << version;
        EXPECT_EQ(first->FindMark<CEngraveLyric>()->GetText(), "la");
        EXPECT_EQ(read.Find(64, 0, 0)->GetSpellingChoice()->choice, 2);
        ASSERT_TRUE(read.Measure().GetFirstSpanningEngrave()) << version;
        EXPECT_EQ(read.Measure().GetFirstSpanningEngrave()->GetEndLocation(), CLocation(4));
        EXPECT_EQ(song->GetPageTexts().Size(), 1u) << version;
        EXPECT_EQ(song->GetConductor()->FindLastBracketList(0, 0)->GetCount(), 1) << version;
        EXPECT_EQ(FindEngraveOrnamentAt(*read.track, CLocation(3), true) != nullptr, version >= 474)
            << version;
    }
}
}
