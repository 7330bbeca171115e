#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/transcribe/RhythmStyle.h"
#include "engine/transcribe/TrackSplits.h"
#include "engine/transcribe/Transcribe.h"
#include "tests/engine/Music.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

using O = CEngraveOrnament;

struct Ornamented : Music
{
    Ornamented(const char* notes, int type) : Music(notes, CommonTime, 0, 1)
    {
        if (type == O::GraceNotesBeforeBeat)
            CreateGraceNoteGroup(*track, nullptr, CLocation(0, 240), CLocation(0, 480), false, 3,
                                 true);
        else
            CNoteWriter::Explained([&] {
                if (!MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(
                        nullptr, *track, CLocation(), { .type = type }))
                    throw CNotationException();
            });
    }
    CTrack* AddTrack()
    {
        CTrack* added = song.GetTracks().AddTrack(nullptr);
        added->EnsureMeasureCount(nullptr, 1);
        return added;
    }
    std::string Text(CTrack* of)
    {
        song.SyncWithTracks(nullptr);
        Engrave();
        const std::string text = ToText(score, of);
        return text.substr(text.find(" | ") + 3, text.size() - text.find(" | ") - 4);
    }
};

// However short what they play, and whatever else is on the staff now.
TEST(PlainTrack, OrnamentsStayWhereMusicIsWrittenAnew)
{
    const struct
    {
        int type;
        const char* notes;
        const char* written;
        const char* withLowerStaff; // of two half notes
    } cases[] = {
        { O::Trill, "8c' 8d' 4e' 2f'", "8 C5 v[ tr, 8 D5 v], 4 E5 v, 2 F5 v",
          "8 C5 ^[ tr, 8 D5 ^], 4 E5 ^, 2 F5 ^ // 2 C4 v, 2 G4 v" },
        { O::TurnAtNote, "4c' 2.d'", "4 C5 v turn, 2. D5 v",
          "4 C5 ^ turn, 2. D5 ^ // 2 C4 v, 2 G4 v" },
        { O::TurnAfterNote, "2c' 2d'", "2 C5 v turn, 2 D5 v", "2 C4 C5 ^ turn, 2 G4 D5 v" },
        { O::MordentUp, "4c'+e' 2.d'", "4 C5 E5 v prall, 2. D5 v",
          "4 C5 E5 ^ prall, 2. D5 ^ // 2 C4 v, 2 G4 v" },
        { O::ArpeggioUp, "4c'+e'+g' 2.d'", "4 C5 E5 G5 v arp, 2. D5 v",
          "4 C5 E5 G5 ^ arp, 2. D5 ^ // 2 C4 v, 2 G4 v" },
        { O::TremoloBetweenChords, "4c' 4e' 2d'", "2 C5 v[ trem3, 2 E5 v] trem3, 2 D5 v",
          "2 C5 ^[ trem3, 2 E5 ^] trem3, 2 D5 ^ // 2 C4 v, 2 G4 v" },
        { O::GraceNotesBeforeBeat, "8c' 16d' 16e' 2.f'", "4 C5 v, g16 D5 ^[, g16 E5 ^], 2. F5 v",
          "4 C5 ^, g16 D5 ^[, g16 E5 ^], 2. F5 ^ // 2 C4 v, 2 G4 v" },
        // Among higher notes it has a voice of its own.
        { O::MordentDown, "2c, 2d,", "2 C3 ^ mordent, 2 D3 ^",
          "2 C4 ^, 2 D3 G4 v // 2 C3 v mordent" },
    };
    for (auto& c : cases) {
        Ornamented music(c.notes, c.type);
        const std::string played = MusicReader(music.track).Notes();
        CTrack *lower = music.AddTrack(), *merged = music.AddTrack();
        CNoteWriter(*lower).Write("2c 2g");
        MergeTracks(*merged, nullptr, CRhythmStyleOptions(), { music.track, lower });
        EXPECT_EQ(music.Text(merged), c.withLowerStaff);
        EXPECT_EQ(MusicReader(music.track).Notes(), played);
        RetranscribeRange(nullptr, CRhythmStyleOptions(), *music.track, CLocation(), CLocation(1));
        EXPECT_EQ(music.Text(music.track), c.written);
        EXPECT_EQ(MusicReader(music.track).Notes(), played);
    }
}

TEST(PlainTrack, BothHandsRollTheirNotesOfAChord)
{
    Ornamented music("1c,+g,+c'+e'", O::ArpeggioUp);
    const auto hands = SplitHands(*music.track, nullptr, CRhythmStyleOptions());
    ASSERT_TRUE(hands);
    EXPECT_EQ(music.Text(hands->first), "1 C5 E5 arp");
    EXPECT_EQ(music.Text(hands->last), "1 C3 G3 arp");
}

TEST(PlainTrack, TheMelodyIsTheTopOfARolledChord)
{
    Ornamented music("1c+e+g+c'", O::ArpeggioUp);
    const TrackPair parts = SplitMelodyAndNonMelody(*music.track, nullptr, true);
    EXPECT_EQ(music.Text(parts.first), "1 C5");
    EXPECT_GT(MusicReader(parts.first).Find(72, 0, 0)->GetAttackTick(), 0) << "as late as it was";
    EXPECT_EQ(music.Text(parts.last), "1 C4 E4 G4 arp");
}

TEST(PlainTrack, OrnamentsAreWrittenOutWhereNoneAreWanted)
{
    Ornamented music("4c' 2.d'", O::TurnAtNote);
    CRhythmStyleOptions options;
    options.trills = false;
    RetranscribeRange(nullptr, options, *music.track, CLocation(), CLocation(1));
    EXPECT_EQ(music.Text(music.track).find("turn"), std::string::npos);
}

// Without the trill's quick notes, the end of the measure is a triplet, in which these have no places.
TEST(PlainTrack, ATrillKeepsItsSignWhenItsNoteGetsAnotherValue)
{
    Music music("4.g 64f# 64g 64f# 64g 64f# 64e 32f# | 16d 16e 16f# 16g "
                "16a 16b 16a 16g",
                CMeterDef(2, 4), 1, 2);
    const int attacks[] = { 720, 752, 784, 816, 848, 880, 920 };
    for (int i = 6; i >= 0; --i) {
        CEngraveNote* note =
            music.track->GetSliceAtLocation(CLocation(0, 720 + 30 * i))->GetFirstNote();
        note->SetReleaseTick(nullptr, i < 6 ? attacks[i + 1] : 960);
        note->SetAttackTick(nullptr, attacks[i]);
    }
    ASSERT_TRUE(AddOrnamentPerformance(nullptr, *music.track, CLocation(0, 720), CLocation(0, 870),
                                       { .type = O::Trill }));
    const auto getSound = [&] {
        std::string sound;
        for (auto* on = music.track->GetEventStream()->GetFirstOf<CEventNoteOn>(); on;
             on = on->GetNextOf<CEventNoteOn>())
            sound += std::to_string(on->GetPitch()) + '@' + std::to_string(on->GetTick()) + ' ';
        return sound;
    };
    const std::string before = getSound();
    RetranscribeRange(nullptr, CRhythmStyleOptions(), *music.track, CLocation(), CLocation(2));
    music.Engrave();
    EXPECT_EQ(music.Text(0), "4. G4 ^, 8 F4 ^[ tr t3, 32 E4 ^= t3, 32 F4 ^] t3");
    EXPECT_EQ(getSound(), before);
}

}
