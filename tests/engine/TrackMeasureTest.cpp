#include "MusicText.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/TrackMidMeasureClef.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <ctime>
#include <random>

#include <gtest/gtest.h>

using namespace NE;

namespace {

std::string Meters(const CConductor& conductor)
{
    std::string text;
    for (int i = 0; i < conductor.GetMeasureCount(); ++i)
        text += (i ? " " : "") + conductor.GetMeter(i).FormatNumerator() + '/' +
                std::to_string(conductor.GetMeter(i).denominator);
    return text;
}

// The notes as they sound: pitch, attack and release.
std::string Played(const CTrack& track)
{
    std::ostringstream text;
    for (auto* note = track.GetEventStream()->GetFirstOf<CEventNoteOn>(); note;
         note = note->GetNextOf<CEventNoteOn>())
        text << (text.tellp() ? " " : "") << note->GetPitch() << ':' << note->GetTick() << '-'
             << note->GetEndTime();
    return text.str();
}

int WarningOf(const std::function<void()>& edit)
{
    ClearLastWarning();
    try {
        edit();
    } catch (const CNotationException&) {
        return GetLastWarning().number;
    }
    return 0;
}

}

TEST(Conductor, ConvertsTicksAndLocations)
{
    MusicText song;
    CConductor& conductor = *song.song.GetConductor();
    EXPECT_EQ(conductor.LocationToTicks(CLocation(1, 480)), 2400);

    conductor.ChangeMeter(nullptr, 1, 1, CMeterDef(3, 4));
    EXPECT_EQ(Meters(conductor), "4/4 3/4 1/4 4/4 4/4 4/4 4/4 4/4 4/4");
    conductor.DeleteMeasures(nullptr, 2, 7);
    struct
    {
        int tick, measure, units;
    } cases[] = {
        { 0, 0, 0 },    { 1919, 0, 1919 }, { 1920, 1, 0 },    { 3359, 1, 1439 },
        { 3360, 2, 0 }, { 4000, 2, 640 },  { -100, 0, -100 }, { 3360 + 3 * 1440, 5, 0 },
    };
    for (const auto& c : cases) {
        EXPECT_EQ(conductor.TicksToLocation(c.tick), CLocation(c.measure, c.units)) << c.tick;
        EXPECT_EQ(conductor.LocationToTicks(CLocation(c.measure, c.units)), c.tick);
    }
    CLocation end(0);
    end.slice = SliceMeasureEnd;
    EXPECT_EQ(conductor.LocationToTicks(end), 1920);
    end.slice = SliceClef;
    EXPECT_EQ(conductor.LocationToTicks(end), 0);
    const CLocation beforeSong(0, CSlice{ 0, CSlice::Whole, -100 }); // the mouse left of all notes
    EXPECT_EQ(conductor.ApplyLocationTickOffset(beforeSong, false), CLocation());
}

TEST(Conductor, ReadsLocationsAsTheyAreShown)
{
    MusicText song;
    CConductor& conductor = *song.song.GetConductor();
    for (const char* text : { "3/2/120", "3:2:120", " 3 \\ 2 / 120 ", "03/02/0120" })
        EXPECT_EQ(conductor.ParseLocation(text), CLocation(2, 600)) << text;
    for (const char* text :
         { "0/1/0", "3/2", "3/2/1/0", "1234567/1/0", "", "a/b/c", "1/5/0", "999999/1/0" })
        EXPECT_EQ(conductor.ParseLocation(text), std::nullopt) << text;
    EXPECT_EQ(conductor.ParseLocation("1/4/479"), CLocation(1)) << "a measure's end";

    song.song.SetFirstMeasureNumber(nullptr, 5);
    EXPECT_EQ(conductor.ParseLocation("5/1/0"), CLocation(0));
    EXPECT_EQ(conductor.ParseLocation("1/1/0"), std::nullopt) << "before the song";
    EXPECT_EQ(conductor.FormatLocation(CLocation(1, 500), "%i / %i / %i"), "6 / 2 / 20");
}

TEST(Conductor, ChangesTheTempoOfARange)
{
    MusicText song;
    CConductor& conductor = *song.song.GetConductor();
    EXPECT_EQ(conductor.GetTempoAt(99).tempo, 500000);
    const auto tempos = [&] {
        std::string text;
        for (auto* event = conductor.GetEventStream()->GetFirstOf<CEventTempo>(); event;
             event = event->GetNextOf<CEventTempo>())
            text +=
                std::to_string(event->GetTick()) + ':' + std::to_string(event->GetTempo()) + ' ';
        return text;
    };
    conductor.EnsureInitialTempo(nullptr);
    conductor.ChangeTempo(2.0, 1920, 3840, 0);
    EXPECT_EQ(tempos(), "0:500000 1920:1000000 3840:500000 ");
    EXPECT_EQ(conductor.GetTempoAt(2000).tempo, 1000000);
    EXPECT_EQ(conductor.GetTempoAt(2000).nextTick, 3840);
    EXPECT_EQ(conductor.GetAverageTempo(CLocation(0), CLocation(2)).tempo, 750000);
    ASSERT_TRUE(song.undo.Undo());
    EXPECT_EQ(tempos(), "0:500000 ");

    conductor.SetTempoInRange(nullptr, 400000, 960, 1920, 0);
    EXPECT_EQ(tempos(), "0:500000 960:400000 1920:500000 ");
}

TEST(Conductor, MovesBarlinesUnderTheMusic)
{
    struct
    {
        int first, last;
        CMeterDef meter;
        const char* meters;
        const char* notes;
        const char* pieces;
    } cases[] = {
        { 0,
          7,
          { 3, 4 },
          "3/4 3/4 3/4 3/4 3/4 3/4 3/4 3/4 3/4 3/4 2/4",
          "60@0+480 62@480+1920 64@1:960+480 65@5:0+480",
          "60@0 62@480 62@1:0~ 64@1:960 65@5:0" },
        { 0,
          1,
          { 2, 4 },
          "2/4 2/4 2/4 2/4 4/4 4/4 4/4 4/4 4/4 4/4",
          "60@0+480 62@480+1920 64@2:480+480 65@5:1440+480",
          "60@0 62@480 62@1:0~ 62@2:0~ 64@2:480 65@5:1440" },
    };
    for (const auto& c : cases) {
        MusicText song("60@0+480 62@480+1920 64@1:480+480 65@3:1440+480");
        const std::string played = Played(*song.track), written = song.Notes(),
                          pieces = song.Pieces();
        CConductor& conductor = *song.song.GetConductor();
        song.song.BeginTransaction("Change Meter");
        conductor.ChangeMeter(song.Undo(), c.first, c.last, c.meter);
        ASSERT_TRUE(song.song.CommitTransaction()) << GetLastWarning().text;
        EXPECT_EQ(Meters(conductor), c.meters);
        EXPECT_EQ(song.Notes(), c.notes);
        EXPECT_EQ(song.Pieces(), c.pieces);
        EXPECT_EQ(Played(*song.track), played);
        const std::string changed = song.Pieces();
        song.undo.Undo();
        EXPECT_EQ(song.Notes(), written);
        EXPECT_EQ(song.Pieces(), pieces);
        EXPECT_EQ(conductor.GetMeasureCount(), 8);
        EXPECT_EQ(conductor.GetEndTick(), 8 * 1920);
        song.undo.Redo();
        EXPECT_EQ(song.Pieces(), changed);
        EXPECT_EQ(Meters(conductor), c.meters);
    }
}

TEST(Conductor, SplitsAndMergesMeasures)
{
    MusicText song("60@0+960 62@1:0+1920");
    CConductor& conductor = *song.song.GetConductor();
    conductor.SetRepeatEnd(0, true);
    conductor.SplitMeasure(nullptr, 0, CSlice(480));
    EXPECT_EQ(Meters(conductor).substr(0, 12), "1/4 3/4 4/4 ");
    EXPECT_EQ(song.Pieces(), "60@0 60@1:0~ 62@2:0");
    EXPECT_FALSE(conductor.GetConductorMeasure(0)->IsRepeatEnd());
    EXPECT_TRUE(conductor.GetConductorMeasure(1)->IsRepeatEnd());
    conductor.MergeMeasures(nullptr, 0, CommonTime, 4);
    EXPECT_EQ(Meters(conductor).substr(0, 8), "4/4 4/4 ");
    EXPECT_EQ(song.Pieces(), "60@0 62@1:0");
    EXPECT_EQ(WarningOf([&] { conductor.SplitMeasure(nullptr, 0, CSlice(160)); }), 10821);

    song.Measure().SetZoneTuplet(nullptr, 0, 3, CSlice(960), CSlice(1920), false, false);
    EXPECT_EQ(WarningOf([&] { conductor.SplitMeasure(nullptr, 0, CSlice(1440)); }), 16222);
    EXPECT_EQ(GetLastWarning().text, "The triplet at measure 1 would be divided by a barline.");
}

TEST(Conductor, InsertsAndDeletesMeasuresInAllTracks)
{
    // The last note was played a little early, the one before it held a little long.
    MusicText song("60@0+480 62@1440+960 64@2:0+480");
    auto* early = song.Find(64, 2, 0)->GetEventNoteOn();
    early->SetStartTime(nullptr, 3830, true);
    const std::string played = Played(*song.track), pieces = song.Pieces();
    CConductor& conductor = *song.song.GetConductor();

    song.song.BeginTransaction("Insert");
    conductor.InsertMeasures(song.Undo(),
                             { .meter = { 3, 4 }, .grouping = { 3, 4 }, .index = 2, .count = 2 });
    ASSERT_TRUE(song.song.CommitTransaction()) << GetLastWarning().text;
    EXPECT_EQ(Meters(conductor), "4/4 4/4 3/4 3/4 4/4 4/4 4/4 4/4 4/4 4/4");
    EXPECT_EQ(song.Notes(), "60@0+480 62@1440+960 64@4:0+480");
    EXPECT_EQ(Played(*song.track), "60:0-480 62:1440-2400 64:6710-7200");

    song.song.BeginTransaction("Delete");
    conductor.DeleteMeasures(song.Undo(), 1, 3);
    ASSERT_TRUE(song.song.CommitTransaction()) << GetLastWarning().text;
    EXPECT_EQ(song.Notes(), "60@0+480 62@1440+480 64@1:0+480");
    EXPECT_EQ(Played(*song.track), "60:0-480 62:1440-1920 64:1910-2400");

    song.undo.Undo();
    EXPECT_EQ(song.Notes(), "60@0+480 62@1440+960 64@4:0+480");
    song.undo.Undo();
    EXPECT_EQ(song.Pieces(), pieces);
    EXPECT_EQ(Played(*song.track), played);
    EXPECT_EQ(conductor.GetMeasureCount(), 8);
    song.undo.Redo();
    song.undo.Redo();
    EXPECT_EQ(song.Notes(), "60@0+480 62@1440+480 64@1:0+480");
    EXPECT_EQ(Played(*song.track), "60:0-480 62:1440-1920 64:1910-2400");
}

TEST(Conductor, LongNoteHeldOverTheBarlineStaysSoWhenMeasuresComeBehindIt)
{
    MusicText song("50@0+11520 60@6:0+480");
    song.Find(50, 0, 0)->GetEventNoteOn()->SetNoteOffTime(nullptr, 11530);
    song.song.GetConductor()->InsertMeasures(
        nullptr, { .meter = { 4, 4 }, .grouping = { 4, 4 }, .index = 6, .count = 1 });
    EXPECT_EQ(Played(*song.track), "50:0-11530 60:13440-13920");
}

TEST(Conductor, AChangeOfMeterKeepsClefsAndTheirAbsence)
{
    MusicText song("60@0+480");
    song.track->SetClefForMeasures(nullptr, 0, 1, ClefNone);
    song.track->SetClefForMeasures(nullptr, 2, 7, ClefBass);
    song.song.GetConductor()->ChangeMeter(nullptr, 0, 7, CMeterDef(2, 4));
    EXPECT_EQ(song.track->GetMeasureStart(0).clef, ClefNone);
    EXPECT_EQ(song.track->GetMeasureStart(3).clef, ClefNone);
    EXPECT_EQ(song.track->GetMeasureStart(4).clef, ClefBass);
}

TEST(Conductor, EndingsAndRepeatsGoAlongWithTheirMeasures)
{
    MusicText song;
    CConductor& conductor = *song.song.GetConductor();
    conductor.SetRepeatStart(1, true);
    conductor.SetEnding(3, 1, 2, 0);
    conductor.SetRepeatEnd(4, true);
    const auto ending = [&](int measure) {
        return conductor.GetConductorMeasure(measure)->GetEndingMeasureCount();
    };
    EXPECT_EQ(conductor.FindEndingStart(4), 3);
    EXPECT_EQ(conductor.FindEndingStart(5), -1);

    conductor.InsertMeasures(
        nullptr, { .meter = CommonTime, .grouping = CommonTime, .index = 4, .count = 1 });
    EXPECT_EQ(ending(3), 3);
    conductor.DeleteMeasures(nullptr, 0, 1);
    EXPECT_EQ(ending(2), 3);
    EXPECT_TRUE(conductor.GetConductorMeasure(0)->IsRepeatStart());
    EXPECT_EQ(conductor.FindNextRepeatEnd(0), 4);
    conductor.ChangeMeter(nullptr, 0, 4, CMeterDef(2, 4));
    EXPECT_EQ(ending(4), 6);
    EXPECT_EQ(conductor.FindNextRepeatEnd(0), 9);
    conductor.RemoveEnding(7); // from within
    EXPECT_EQ(conductor.GetConductorMeasure(4)->GetEndingPasses(), 0);
}

TEST(Conductor, SharesTheRoomThatTheUserAdds)
{
    MusicText song;
    CConductorMeasure& measure = *song.song.GetConductor()->GetConductorMeasure(0);
    const auto entries = [&] {
        std::string text;
        for (auto* space = measure.GetFirstHorizontalSpace(); space; space = space->next)
            text += std::to_string(space->start.ToUnits()) + '-' +
                    std::to_string(space->end.ToUnits()) + ':' + std::to_string(space->amount) +
                    ' ';
        return text;
    };
    const auto between = [&](int from, int to) {
        const auto* cursor = measure.GetFirstHorizontalSpace();
        return CConductorMeasure::GetHorizontalSpaceBetween(CSlice(from), CSlice(to), cursor);
    };
    measure.AddHorizontalSpace(nullptr, 100, CSlice(0), CSlice(1920));
    EXPECT_EQ(between(480, 1440), 50);
    measure.AddHorizontalSpace(nullptr, 90, CSlice(480), CSlice(1440));
    EXPECT_EQ(entries(), "0-480:25 480-1440:140 1440-1920:25 ");
    measure.AddHorizontalSpace(nullptr, 30, CSlice(960), CSlice(1920));
    EXPECT_EQ(entries(), "0-480:25 480-960:70 960-1440:85 1440-1920:40 ");
    measure.RemoveHorizontalSpace(nullptr, CSlice(720), CSlice(1440));
    EXPECT_EQ(entries(), "0-480:25 480-720:35 1440-1920:40 ");
    measure.AddHorizontalSpace(nullptr, 24, CSlice(240), CSlice(1440)); // closes the gap
    EXPECT_EQ(between(0, 1920), 25 + 35 + 40 + 24);
    measure.ClearHorizontalSpace(nullptr);
    EXPECT_EQ(entries(), "");
}

TEST(Conductor, BarlinesTellOfRepeatsOnBothSides)
{
    MusicText song;
    CConductor& conductor = *song.song.GetConductor();
    const auto style = [&] {
        return conductor.GetEngraveBarline(0, nullptr, true)->GetBarlineStyle();
    };
    conductor.SetRepeatStart(1, true);
    EXPECT_EQ(style(), CEngraveBarline::Start);
    conductor.SetRepeatEnd(0, true);
    EXPECT_EQ(style(), CEngraveBarline::EndAndStart);
    conductor.SetRepeatEnd(0, false);
    EXPECT_EQ(style(), CEngraveBarline::Start);
    conductor.SetRepeatStart(1, false);
    EXPECT_EQ(style(), CEngraveBarline::Single);
}

TEST(Track, KeepsNotesOfASliceFromTheHighestDown)
{
    MusicText song("60@0+480 67@0+480 64@0+480 64@0+480/2");
    EXPECT_EQ(song.Notes(), "67@0+480 64@0+480 64@0+480/2 60@0+480");
    EXPECT_EQ(WarningOf([&] { song.Add("64@0+480"); }), 10700);
    EXPECT_EQ(song.Notes(), "67@0+480 64@0+480 64@0+480/2 60@0+480");
}

TEST(Track, BlankMeasuresAreNoObjects)
{
    MusicText song;
    CTrack& track = *song.track;
    EXPECT_FALSE(track.FindTrackMeasure(3));
    song.song.BeginTransaction("Key");
    track.SetKeySignatureForMeasures(song.Undo(), 2, 5, CKeyDef::FromFifths(2), true, true);
    song.song.CommitTransaction();
    EXPECT_FALSE(track.FindTrackMeasure(3));
    EXPECT_EQ(track.GetMeasureStart(3).concertFifths, 2);
    EXPECT_EQ(track.GetMeasureStart(6).concertFifths, 0);

    // One of them becomes an object, and still follows undo and redo.
    EXPECT_EQ(track.GetTrackMeasure(4)->GetConcertKey().GetFifths(), 2);
    song.undo.Undo();
    EXPECT_EQ(track.GetMeasureStart(3).concertFifths, 0);
    EXPECT_EQ(track.GetTrackMeasure(4)->GetConcertKey().GetFifths(), 0);
    song.undo.Redo();
    EXPECT_EQ(track.GetTrackMeasure(4)->GetConcertKey().GetFifths(), 2);
}

TEST(Track, WrittenKeysFollowTheTransposition)
{
    MusicText song;
    CTrack& track = *song.track;
    track.SetKeySignatureForAllMeasures(nullptr, CKeyDef::FromFifths(-2), true, true);
    track.SetTransposition(nullptr, 12);
    EXPECT_EQ(track.GetMeasureStart(0).writtenFifths, -2);
    track.SetTransposition(nullptr, -2); // a B flat clarinet
    EXPECT_EQ(track.GetMeasureStart(0).writtenFifths, 0);
    EXPECT_EQ(track.GetMeasureStart(0).concertFifths, -2);
}

TEST(Track, RefusesNotesThatDoNotFitTogether)
{
    struct
    {
        const char* later;
        const char* earlier;
        int warning;
    } cases[] = {
        { "60@480+480", "60@0+960", 10050 },
        { "60@480+480/1", "60@0+960", 0 },
        { "62@480+480", "60@0+1920", 0 },
        { "60@480+480", "60@0+480", 0 },
    };
    for (const auto& c : cases) {
        MusicText song;
        song.Add(c.later);
        song.Add(c.earlier);
        EXPECT_EQ(WarningOf([&] { song.Measure().ValidateNotes(false); }), c.warning) << c.later;
    }
    MusicText song;
    song.Add("60@960+1920"); // without the tied piece
    EXPECT_EQ(WarningOf([&] { song.Measure(1).ValidateNotes(); }), 10002);
}

TEST(Track, CopiesARangeAcrossOtherBarlines)
{
    MusicText song("60@0+480 62@1440+960 64@1:480+480");
    song.Measure().GetFirstSlice()->MakeMark<CEngraveLyric>(nullptr)->SetText(nullptr, "la");
    const std::string before = song.Pieces();
    CTrack::RangeCopy range;
    range.events.kind = EventSelection::All;
    range.from = CLocation(0);
    range.to = CLocation(2);
    range.destination = CLocation(4, 960);
    song.song.BeginTransaction("Paste");
    song.track->CopyRangeFrom(song.Undo(), *song.track, range);
    ASSERT_TRUE(song.song.CommitTransaction()) << GetLastWarning().text;
    EXPECT_EQ(song.Notes(),
              "60@0+480 62@1440+960 64@1:480+480 60@4:960+480 62@5:480+960 64@5:1440+480");
    EXPECT_EQ(Played(*song.track),
              "60:0-480 62:1440-2400 64:2400-2880 60:8640-9120 62:10080-11040 64:11040-11520");
    EXPECT_EQ(song.track->GetSliceAtLocation(CLocation(4, CSlice(960)))
                  ->FindMark<CEngraveLyric>()
                  ->GetText(),
              "la");
    song.undo.Undo();
    EXPECT_EQ(song.Pieces(), before);

    song.song.BeginTransaction("Clear");
    song.track->ClearRange(song.Undo(), range.events, CLocation(0, 1680), CLocation(1, 240));
    ASSERT_TRUE(song.song.CommitTransaction()) << GetLastWarning().text;
    EXPECT_EQ(Played(*song.track), "60:0-480 62:1440-1680 62:2160-2400 64:2400-2880");
    song.undo.Undo();
    EXPECT_EQ(song.Pieces(), before);
}

TEST(Track, CopiesHaveTheTiesOfTheirOwnBarlines)
{
    struct
    {
        CLocation to, destination;
        const char* pieces;
    } cases[] = {
        { CLocation(2), CLocation(4), "60@1440 60@1:0~ 60@4:1440 60@5:0~" },
        { CLocation(2), CLocation(4, 480), "60@1440 60@1:0~ 60@5:0" },
        { CLocation(1), CLocation(1, 0), "60@1440 60@1:1440" },
    };
    for (const auto& c : cases) {
        MusicText song("60@1440+960");
        CTrack::RangeCopy range;
        range.events.kind = EventSelection::All;
        range.to = c.to;
        range.destination = c.destination;
        song.track->ClearRange(nullptr, range.events, c.destination, CLocation(7));
        song.track->CopyRangeFrom(nullptr, *song.track, range);
        EXPECT_EQ(song.Pieces(), c.pieces);
    }

    MusicText song("60@0+480"); // inside a measure
    CTrack::RangeCopy range;
    range.events.kind = EventSelection::All;
    range.to = CLocation(0, 960);
    range.destination = CLocation(0, 960);
    song.track->CopyRangeFrom(nullptr, *song.track, range);
    EXPECT_EQ(song.Pieces(), "60@0 60@960");
}

// A note belongs where it is written, however early or late it is played.
TEST(Track, ClearsTheNotesOfTheMeasureAndNoOthers)
{
    struct
    {
        int attack;           // of the second measure's note, written on its first beat
        const char* cleared0; // what is left without the first measure
        const char* cleared1; // and without the second
    } cases[] = {
        { 1915, "62:1915-2300 64:3840-4320", "60:0-480 64:3840-4320" },
        { 1925, "62:1925-2300 64:3840-4320", "60:0-480 64:3840-4320" },
    };
    for (const auto& c : cases) {
        MusicText song("60@0+480 62@1:0+480 64@2:0+480");
        CEventNoteOn* note = song.Find(62, 1, 0)->GetEventNoteOn();
        note->SetStartTime(nullptr, c.attack, true);
        note->SetNoteOffTime(nullptr, 2300);
        for (int measure : { 0, 1 }) {
            song.song.BeginTransaction("Clear");
            song.track->ClearRange(song.Undo(), { EventSelection::All }, CLocation(measure),
                                   CLocation(measure + 1));
            ASSERT_TRUE(song.song.CommitTransaction()) << GetLastWarning().text;
            EXPECT_EQ(Played(*song.track), measure ? c.cleared1 : c.cleared0);
            song.undo.Undo();
        }
    }
    // What is played and not written goes by its time; what reaches into the range ends there.
    MusicText song;
    song.track->AddNoteEvents(nullptr, 60, 100, 80, 2000, 64);
    song.track->AddNoteEvents(nullptr, 61, 1930, 80, 2000, 64);
    song.track->ClearRange(nullptr, { EventSelection::All }, CLocation(1), CLocation(2));
    EXPECT_EQ(Played(*song.track), "60:100-1920");
}

TEST(Track, CopiedMarksAreAtHomeWhereTheyAre)
{
    MusicText from("60@0+240 62@240+240 64@1:0+480"), to("67@3:0+480");
    CTrackMeasureSlice& start = *from.Measure().GetFirstSlice();
    CEngraveBeamGroup* beam = start.MakeVoice(nullptr, SingleVoice)->MakeBeamGroup(nullptr);
    beam->SetChords(nullptr, { from.track, 0, CSlice(), 0 }, { from.track, 0, CSlice(240), 0 });
    start.MakeMark<CEngraveInstrumentSoundChange>(nullptr)->SetBankAndProgram(nullptr, 0, 7);
    start.MakeMark<CEngraveLyric>(nullptr)->SetText(nullptr, "new");
    to.Measure(3).GetFirstSlice()->MakeMark<CEngraveLyric>(nullptr)->SetText(nullptr, "old");

    CTrack::RangeCopy range;
    range.events.kind = EventSelection::All;
    range.to = CLocation(1);
    range.destination = CLocation(3);
    to.track->CopyRangeFrom(nullptr, *from.track, range);

    CTrackMeasureSlice& copy = *to.Measure(3).GetFirstSlice();
    ASSERT_TRUE(copy.GetVoice(SingleVoice) && copy.GetVoice(SingleVoice)->GetBeamGroup());
    const CEngraveBeamGroup& copied = *copy.GetVoice(SingleVoice)->GetBeamGroup();
    EXPECT_EQ(copied.GetFirstChord(), (CEngraveBeamGroup::Chord{ to.track, 3, CSlice(), 0 }));
    EXPECT_EQ(copied.GetSecondChord(), (CEngraveBeamGroup::Chord{ to.track, 3, CSlice(240), 0 }));
    const auto* sound = to.track->GetEventStream()->GetFirstOf<CEventInstrumentSoundChange>();
    ASSERT_TRUE(sound);
    EXPECT_EQ(sound->GetTick(), 3 * 1920);
    EXPECT_EQ(sound->GetEngrave(), copy.FindMark<CEngraveInstrumentSoundChange>());
    int lyrics = 0;
    for (auto* mark : copy.GetMarks())
        lyrics += mark->IsKindOf(CEngraveLyric::Class);
    EXPECT_EQ(lyrics, 1);
    EXPECT_EQ(copy.FindMark<CEngraveLyric>()->GetText(), "new");
}

TEST(Track, ALargeSongIsCheapWhereItIsEmpty)
{
    MusicText song;
    for (int i = 0; i < 199; ++i)
        song.song.GetTracks().AddTrack(nullptr);
    const std::clock_t start = std::clock(); // other programs do not count
    CConductor& conductor = *song.song.GetConductor();
    conductor.AppendMeasures(nullptr, 5000);
    for (int i = 0; i < 1000; ++i) {
        conductor.MarkMeasuresForEngravingInAllTracks(nullptr, 0, 5007);
        EXPECT_TRUE(song.song.AnyMeasureNeedsEngraving());
    }
    conductor.InsertMeasures(
        nullptr, { .meter = CommonTime, .grouping = CommonTime, .index = 1, .count = 3 });
    conductor.ChangeMeter(nullptr, 0, 5010, CMeterDef(3, 4));
#ifdef SOLVIO_SANITIZED
    constexpr int limit = 60;
#else
    constexpr int limit = 5;
#endif
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, limit) << "seconds";
    for (const CTrack* track : song.song.GetTracks())
        EXPECT_TRUE(track->IsConductor() || !track->FindTrackMeasure(4000));
}

// Many marks are set, joined and found at once, by words: as one by one.
TEST(MeasureMarks, AreWhatEachMeasureSays)
{
    std::mt19937 random(1);
    const auto pick = [&](int count) {
        return static_cast<int>(random() % static_cast<unsigned>(count));
    };
    for (int trial = 0; trial < 2000; ++trial) {
        const int sizes[] = { 1 + pick(200), 1 + pick(200) };
        CMeasureMarks marks[2];
        std::vector<bool> expected[2];
        for (int i : { 0, 1 }) {
            marks[i].ResizeTo(sizes[i]);
            const int first = pick(sizes[i]), last = first + pick(70);
            marks[i].SetRange(first, last);
            for (int n = 0; n < sizes[i]; ++n)
                expected[i].push_back(n >= first && n <= last);
        }
        const int from = pick(sizes[0]);
        marks[0].Add(marks[1], from);
        for (int n = from; n < std::min(sizes[0], sizes[1]); ++n)
            expected[0][n] = expected[0][n] || expected[1][n];
        const auto start = expected[0].begin(), end = start + sizes[0];
        const auto marked = std::find(start + from, end, true);
        ASSERT_EQ(marks[0].FindFrom(from), marked == end ? -1 : marked - start) << trial;
        ASSERT_EQ(marks[0].FindEndFrom(from), std::find(start + from, end, false) - start) << trial;
        ASSERT_EQ(marks[0].Any(), std::find(start, end, true) != end) << trial;
    }
}
