#include "engine/model/tracks/NoteOwners.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/model/EditSong.h"
#include "engine/model/EngineHost.h"
#include "engine/model/SongFile.h"
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventPassThrough.h"
#include "engine/model/events/EventPitchBend.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/NoteHead.h"
#include "engine/transcribe/MendMeasures.h"
#include "engine/transcribe/MidiTracks.h"
#include "engine/transcribe/SaveMidi.h"
#include "platform/core/Archive.h"
#include "platform/core/File.h"
#include "tests/TemporaryPath.h"
#include "tests/engine/Music.h"
#include "tests/engine/MusicText.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

using namespace NE;

namespace {

// "60@0-480 64@470-475*": all notes as they are played; those with a star are not written.
std::string Played(const CTrack& track)
{
    std::string text;
    for (auto* on = track.GetEventStream()->GetFirstOf<CEventNoteOn>(); on;
         on = on->GetNextOf<CEventNoteOn>())
        text += (text.empty() ? "" : " ") + std::to_string(on->GetPitch()) + '@' +
                std::to_string(on->GetTick()) + '-' + std::to_string(on->GetEndTime()) +
                (on->GetEngraveNote() ? "" : "*");
    return text;
}

CEngraveNote& FirstNoteOf(const CTrack& track, int measure)
{
    return *track.GetSliceAtLocation(CLocation(measure))->GetFirstNote();
}

SongPtr Reopened(CSong& song)
{
    const auto bytes = SongToBytes(song);
    std::string error;
    SongPtr opened = LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, error);
    EXPECT_EQ(error, "");
    return opened;
}

// The E of the second measure is struck once more, just before the barline.
struct StruckTwice : Music
{
    StruckTwice() : Music("1c | 2e", CommonTime, 0, 2)
    {
        track->AddNoteEvents(nullptr, 64, 1900, 64, 1910, 64)
            ->SetOwner(nullptr, FirstNoteOf(*track, 1).GetEventNoteOn());
    }
};

TEST(NoteOwners, AnUnwrittenNoteGoesWithItsOwner)
{
    const struct
    {
        std::function<void(Music&, CUndoManager*)> edit;
        const char* played;
    } cases[] = {
        { [](Music& m, CUndoManager* undo) { m.track->Transpose(undo, 2, 1, 1); },
          "60@0-1920 66@1900-1910* 66@1920-2880" },
        { [](Music& m, CUndoManager* undo) { m.track->Transpose(undo, 2, 0, 0); },
          "62@0-1920 64@1900-1910* 64@1920-2880" },
        { [](Music& m, CUndoManager* undo) { FirstNoteOf(*m.track, 1).DeleteNote(undo); },
          "60@0-1920" },
        { [](Music& m, CUndoManager* undo) { m.song.GetConductor()->DeleteMeasures(undo, 1, 1); },
          "60@0-1920" },
        { [](Music& m, CUndoManager* undo) {
             m.song.GetConductor()->InsertMeasures(
                 undo, { .meter = CommonTime, .grouping = CommonTime, .index = 1, .count = 1 });
         },
          "60@0-1920 64@3820-3830* 64@3840-4800" },
        { [](Music& m, CUndoManager* undo) {
             FirstNoteOf(*m.track, 1)
                 .ReplaceAtNewStart(undo, CLocation(1, 480), { .keepPerformedLength = true });
         },
          "60@0-1920 64@2380-2390* 64@2400-3360" },
    };
    for (const auto& c : cases) {
        StruckTwice music;
        const std::string before = Played(*music.track);
        EXPECT_EQ(EditSong(music.song, "Edit", [&](CUndoManager* undo) { c.edit(music, undo); }),
                  std::nullopt);
        EXPECT_EQ(Played(*music.track), c.played);
        music.undo.Undo();
        EXPECT_EQ(Played(*music.track), before);
        FirstNoteOf(*music.track, 1).DeleteNote(nullptr);
        EXPECT_EQ(Played(*music.track), "60@0-1920") << "the owner is back as well";
    }
}

TEST(NoteOwners, OwnersAreKeptInFilesAndFoundInOlderOnes)
{
    for (const bool ownedByC : { false, true }) {
        Music music("1c | 2e", CommonTime, 0, 2);
        CEventNoteOn* stroke = music.track->AddNoteEvents(nullptr, 64, 1900, 64, 1910, 64);
        if (ownedByC)
            stroke->SetOwner(nullptr, FirstNoteOf(*music.track, 0).GetEventNoteOn());
        const SongPtr opened = Reopened(music.song);
        FirstNoteOf(*opened->GetTracks()[1], 1).DeleteNote(nullptr);
        EXPECT_EQ(Played(*opened->GetTracks()[1]),
                  ownedByC ? "60@0-1920 64@1900-1910*" : "60@0-1920");
    }
}

TEST(NoteOwners, ADamagedFileGivesNoOwnerToAWrittenNote)
{
    Music music("1c | 2e", CommonTime, 0, 2);
    CArchive damaged;
    for (int number : { 1, 1, 0 }) // the second note of the first staff belongs to the first one
        damaged.Int32(number);
    const auto bytes = damaged.Take();
    CArchive read(bytes.data(), bytes.size());
    SerializeNoteOwners(read, music.song);
    EXPECT_FALSE(FirstNoteOf(*music.track, 1).GetEventNoteOn()->GetOwner());
}

// Files name only the owners that this rule would not find, so it may never change.
TEST(NoteOwners, TheNearestNoteInTimeAndPitchIsTheOwnerInEveryVersion)
{
    const struct
    {
        int pitch, tick;
        const char* playedWithoutE;
    } cases[] = {
        { 63, 1720, "60@0-1920" },               // 200 ticks and a semitone, or three semitones
        { 63, 1620, "60@0-1920 63@1620-1630*" }, // 300 ticks and a semitone
    };
    for (const auto& c : cases) {
        Music music("1c | 2e", CommonTime, 0, 2);
        music.track->AddNoteEvents(nullptr, c.pitch, c.tick, 64, c.tick + 10, 64);
        AdoptLooseNotes(nullptr, *music.track);
        FirstNoteOf(*music.track, 1).DeleteNote(nullptr);
        EXPECT_EQ(Played(*music.track), c.playedWithoutE);
    }
}

TEST(NoteOwners, AnOwnerThatGetsAnOwnerHandsItsNotesOn)
{
    StruckTwice music;
    CEventNoteOn* const e = FirstNoteOf(*music.track, 1).GetEventNoteOn();
    CEventNoteOn* const second = music.track->AddNoteEvents(nullptr, 64, 1912, 64, 1918, 64);
    e->GetUnwrittenNotes().front()->SetOwner(nullptr, second);
    second->SetOwner(nullptr, e);
    music.track->Transpose(nullptr, 2, 1, 1);
    EXPECT_EQ(Played(*music.track), "60@0-1920 66@1900-1910* 66@1912-1918* 66@1920-2880");
}

TEST(NoteOwners, NoNoteEndsBeforeItBegins)
{
    Music music("4c 4d~ | 4d", CMeterDef(2, 4), 0, 2);
    CEngraveNote& c = FirstNoteOf(*music.track, 0);
    c.SetReleaseTick(nullptr, 20);
    c.SetAttackTick(nullptr, 100);
    MusicReader(music.track).Find(62, 0, 480)->SetReleaseTick(nullptr, 700);
    const std::string played = "60@100-120 62@480-700";
    EXPECT_EQ(Played(*music.track), played);

    NotePairs pairs;
    music.track->SplitNotesAt(nullptr, CLocation(1), &pairs);
    EXPECT_EQ(Played(*music.track), played + " 62@960-1440");
    music.track->JoinSplitNotes(nullptr, pairs);
    EXPECT_EQ(Played(*music.track), played);
}

TEST(NoteOwners, TheCommitRefusesWhatBreaksTheRules)
{
    Music music("2c 2d");
    const auto refusalOf = [&](const std::function<void(CUndoManager*)>& work) {
        return EditSong(music.song, "Edit", [&](CUndoManager* undo) {
            work(undo);
            music.track->MarkMeasuresChanged(0, 0);
        });
    };
    EXPECT_EQ(refusalOf([&](auto* undo) { music.track->AddNoteEvents(undo, 70, 5, 64, 50, 64); }),
              "A note would be played that is not written.");
    EXPECT_EQ(refusalOf([&](auto* undo) {
                  FirstNoteOf(*music.track, 0).GetEventNoteOn()->SetTime(undo, 1000);
              }),
              "A note would end before it begins.");
    EXPECT_EQ(Played(*music.track), "60@0-960 62@960-1920");
}

TEST(NoteOwners, FilesWithFaultsOfEarlierVersionsOpen)
{
    Music music("4c 2.d~ | 1d");
    CEngraveNote& tied = FirstNoteOf(*music.track, 1);
    tied.ContinueInSlice(
        nullptr,
        music.track->MakeSlice(nullptr, CLocation(0, CSlice(465)), SoundingNotes::LeaveAlone), 0);
    FirstNoteOf(*music.track, 0).GetEventNoteOn()->GetNoteOff()->SetTime(nullptr, -29);
    new CEventPitchBend(nullptr, music.track->GetEventStream(), 1 << 29, 200, 200);

    const SongPtr opened = Reopened(music.song);
    ASSERT_TRUE(opened);
    CTrack* track = opened->GetTracks()[1];
    EXPECT_EQ(MusicReader(track).Pieces(), "60@0 62@480 62@1:0~");
    EXPECT_EQ(track->GetEventStream()->GetFirstOf<CEventNoteOn>()->GetEndTime(), 1);
    bool tooManyTracks = false;
    EXPECT_NO_THROW(ReadMidiTracks(SaveSongAsMidiFile(*opened, tooManyTracks)));
}

TEST(NoteOwners, AMeasureThatBreaksTheRulesIsWrittenPlainly)
{
    Music music("1g~ | 4g 4c 4c 4d~ | 1d");
    const std::string played = Played(*music.track);
    MusicReader(music.track)
        .Find(60, 1, 960)
        ->MoveToSlice(
            nullptr,
            music.track->MakeSlice(nullptr, CLocation(1, CSlice(967)), SoundingNotes::LeaveAlone),
            false);
    MendMeasures(nullptr, *music.track);
    EXPECT_EQ(MusicReader(music.track).Notes(),
              "67@0+1920 60@1:480+480 60@1:960+480 62@1:1440+480");
    EXPECT_EQ(Played(*music.track), played);
}

TEST(SavingASong, LeavesTheOldFileWhenTheNewOneWouldNotOpen)
{
    const std::string path = TemporaryPath("song.qsf");
    const std::string beside = TemporaryPath("song (unreadable).qsf");
    Music music("1c");
    std::string error;
    ASSERT_TRUE(SaveSongFile(music.song, path, error));
    const auto old = ReadFile(path);

    music.track->SetMidiChannel(nullptr, 99);
    EXPECT_FALSE(SaveSongFile(music.song, path, error));
    EXPECT_EQ(ReadFile(path), old);
    EXPECT_EQ(ReadFile(beside), SongToBytes(music.song));
    EXPECT_NE(error.find(beside), error.npos) << error;
    std::filesystem::remove(path);
    std::filesystem::remove(beside);
}

TEST(RemovingMeasures, KeepsWhatWasSetInThemForTheMusicThatFollows)
{
    constexpr int Pedal = CEventControlChange::Sustain, Volume = CEventControlChange::Volume;
    for (const int removed : { 0, 1 }) {
        Music music("1c | 1d | 1e | 1f", CommonTime, 0, 4);
        CConductor& conductor = *music.song.GetConductor();
        CEventStream* events = music.track->GetEventStream();
        const int start = 1920 * removed;
        new CEventTempo(nullptr, conductor.GetEventStream(), start + 480, 700000);
        new CEventControlChange(nullptr, events, start, Pedal, 127);
        new CEventControlChange(nullptr, events, start + 900, Pedal, 0);
        new CEventControlChange(nullptr, events, start, Volume, 30);
        new CEventControlChange(nullptr, events, start + 1920, Volume, 90);
        new CEventInstrumentSoundChange(nullptr, events, start + 960,
                                        CEventInstrumentSoundChange::BankProgram, 0, 40, nullptr);
        CreateInstrumentSoundChangeEngraves(*music.track, nullptr);

        conductor.DeleteMeasures(nullptr, removed, 1);
        const CLocation seam(removed);
        const auto getValue = [&](int controller) {
            return music.track->FindContinuousValueAt(CEventControlChange::Class, controller, seam);
        };
        EXPECT_EQ(conductor.GetTempoAt(start).tempo, 700000);
        EXPECT_TRUE(getValue(Pedal).event && getValue(Pedal).value == 0);
        EXPECT_EQ(getValue(Volume).value, 90);
        const auto* sign = music.track->FindMark<CEngraveInstrumentSoundChange>(seam);
        ASSERT_TRUE(sign);
        EXPECT_EQ(sign->GetBankAndProgram().program, 40);
        EXPECT_EQ(sign->GetEvent()->GetTick(), start);
    }
}

TEST(RemovingMeasures, ShowsTheWholeSongWhenAllThatWasShownIsGone)
{
    for (const int first : { 3, 6 }) {
        Music music("1c");
        music.song.SetViewRangeStart(nullptr, first);
        music.song.SetViewRangeEnd(nullptr, first + 1);
        music.song.GetConductor()->DeleteMeasures(nullptr, first, 2);
        EXPECT_EQ(music.song.GetViewRange().first, 0);
        EXPECT_EQ(music.song.GetViewRange().last, CSong::ToTheEnd);
    }
}

TEST(WholeSong, TransposingChangesNoMetaEventButChords)
{
    using Data = MidiEvent::Data;
    const struct
    {
        int type;
        Data before, after;
    } cases[] = {
        { 0x07, {}, {} },
        { 0x21, { 0 }, { 0 } },
        { 0x54, { 96, 0, 3, 0, 0 }, { 96, 0, 3, 0, 0 } },
        { 0x7F, { 0x43, 0x7B, 1, 0x31, 0, 127, 127 }, { 0x43, 0x7B, 1, 0x32, 0, 127, 127 } },
    };
    for (const auto& c : cases) {
        Music music("1c");
        const auto* event = new CEventPassThrough(
            nullptr, music.song.GetConductor()->GetEventStream(), 0, c.type, c.before);
        music.song.TransposeAllTracks(nullptr, 2, 0, 7);
        EXPECT_EQ(event->GetData(), c.after);
    }
}

TEST(WholeSong, WritingRepeatsOutKeepsTitleCopyrightAndMinorKey)
{
    Music music("1a");
    music.song.SetTitle(nullptr, "Air");
    music.song.SetText(nullptr, SongText::Copyright, "(c) me");
    music.song.importedKey = { 0, CKeyDef::FromFifths(0).accidentalKind, false };
    CSong writtenOut({}, nullptr);
    ASSERT_TRUE(writtenOut.CopyContentsFrom(music.song));
    bool tooManyTracks = false;
    const MidiTracks file = ReadMidiTracks(SaveSongAsMidiFile(writtenOut, tooManyTracks));
    std::string found;
    for (const MidiEvent& event : file.tracks.front())
        if (event.IsMeta(MidiEvent::KeySignature))
            found += event.data[1] ? "minor" : "major";
        else if (event.IsMeta(MidiEvent::TrackName) || event.IsMeta(MidiEvent::Copyright))
            found += event.GetText() + ", ";
    EXPECT_EQ(found, "Air, (c) me, minor");
}

TEST(WholeSong, KeysAndSizesAreSetEverywhere)
{
    Music music("1c");
    CSong& song = music.song;
    CTrack* drum = song.GetTracks().AddTrack(nullptr);
    drum->SetPercussionStaff(nullptr, true, CTrack::OneLineStaff, false, 38);
    drum->EnsureMeasureCount(nullptr, 8);
    song.GetCurrentStaffArrangement()->Duplicate(nullptr, &song.GetStaffArrangements());

    song.ApplyKeySignature(nullptr, CKeyDef::FromFifths(3), 2, 3, true);
    song.SetSongStaffSizes(nullptr, { 70, 100 });
    EXPECT_EQ(music.track->GetMeasureStart(3).GetConcertKey().GetFifths(), 3);
    EXPECT_EQ(music.track->GetMeasureStart(4).GetConcertKey().GetFifths(), 0);
    EXPECT_EQ(drum->GetMeasureStart(3).GetConcertKey().GetFifths(), 0);
    EXPECT_EQ(song.GetConductor()->GetKeySignature(3).GetFifths(), 0);
    EXPECT_EQ(song.GetStaffArrangements()[1]->GetStaffSizes().system, 100);
}

TEST(EngineHost, HearsOfEventsAndOfTheSelection)
{
    struct CListener : CEngineHost
    {
        void NotifyEventChanged(const CEvent&, bool exists) override
        {
            heard += exists ? '+' : '-';
        }
        void NotifySelectionChanged(const CNotation&, bool on) override { heard += on ? 'S' : 's'; }
        std::string heard;
    } listener;
    Music music("1c");
    music.Engrave();
    SetEngineHost(&listener);
    EXPECT_FALSE(EditSong(music.song, "Bend", [&](CUndoManager* undo) {
        new CEventPitchBend(undo, music.track->GetEventStream(), 0, 0, 70);
    }));
    listener.heard.resize(1); // a commit may tell of the edit once more
    music.undo.Undo();
    music.undo.Redo();
    music.score.GetSelection().AddNotation(
        *CollectDescendents<CNoteHead>(*music.score.FindMeasure(music.track, 0), false).front());
    music.score.GetSelection().RemoveAll();
    SetEngineHost(nullptr);
    EXPECT_EQ(listener.heard, "+-+Ss");
}

}
