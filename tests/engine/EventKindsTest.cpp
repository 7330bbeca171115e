#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventChordName.h"
#include "engine/model/events/EventComment.h"
#include "engine/model/events/EventKeySig.h"
#include "engine/model/events/EventLyric.h"
#include "engine/model/events/EventMarker.h"
#include "engine/model/events/EventPassThrough.h"
#include "engine/model/events/EventPitchBend.h"
#include "engine/model/events/EventPressure.h"
#include "engine/model/events/EventRPNorNRPN.h"
#include "engine/model/events/EventSysEx.h"
#include "engine/model/events/EventType.h"
#include "engine/model/events/NamedSysEx.h"
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/model/tracks/Track.h"
#include "engine/transcribe/MidiTracks.h"
#include "engine/transcribe/SaveMidi.h"
#include "platform/core/Archive.h"
#include "tests/engine/EventText.h"

#include <gtest/gtest.h>

using namespace NE;

namespace {

// One event of each kind that needs no other object.
void AddEachKind(CEventStream& stream)
{
    AddEvents(stream, "0:t400000 0:c1=8200 0:c7=100 0:p5 0:+60 480:-60");
    new CEventPitchBend(nullptr, &stream, 1, 5, 70);
    new CEventPressure(nullptr, &stream, 2, CEventPressure::KeyPressure, 61, 99);
    new CEventRPNorNRPN(nullptr, &stream, 3, CEventControlChange::Rpn, 0, 256);
    (new CEventSysEx(nullptr, &stream, 4))->SetData(nullptr, { 0xF0, 0x43, 0xF7 });
    new CEventPassThrough(nullptr, &stream, 5, 33, { 1, 2 });
    new CEventLyric(nullptr, &stream, 6, "là ");
    new CEventMarker(nullptr, &stream, 7, "Coda");
    new CEventKeySig(nullptr, &stream, 8, CKeyDef::FromFifths(-3));
    new CEventChordName(nullptr, &stream, 9, "Cm7");
    (new CEventComment(nullptr, &stream, 10))->SetTexts(nullptr, { { "a", "", "b" } });
}

struct Loaded
{
    explicit Loaded(const std::vector<std::uint8_t>& bytes) : archive(bytes.data(), bytes.size())
    {
        archive.Ref(stream);
        stream->FinishLoading();
    }
    ~Loaded()
    {
        for (CObject* object : archive.LoadedObjects())
            delete object;
    }

    CArchive archive;
    CEventStream* stream = nullptr;
};

std::vector<std::uint8_t> Stored(CEventStream& stream, int version = 513)
{
    CArchive archive;
    archive.SetVersion(version);
    archive.WriteObject(&stream);
    return archive.Take();
}

}

TEST(EventKinds, AreReadAsTheyWereWritten)
{
    for (int version : { 513, 500, 447, 439, 420 }) {
        CTestStream stream;
        AddEachKind(stream);
        const auto bytes = Stored(stream, version);
        Loaded loaded(bytes);
        const std::string text = TextOf(*loaded.stream);
        if (version >= 448) {
            EXPECT_EQ(text, TextOf(stream)) << version;
            EXPECT_EQ(Stored(*loaded.stream, version), bytes) << version;
        } else { // only the high part of a controller was kept
            EXPECT_NE(text.find("0:c1=8192 0:c7=100"), std::string::npos) << version << ' ' << text;
        }
        EXPECT_EQ(loaded.stream->GetFirstOf<CEventLyric>()->GetText(), "là ");
        EXPECT_EQ(loaded.stream->GetFirstOf<CEventKeySig>()->GetKey(), CKeyDef::FromFifths(-3));
        EXPECT_EQ(loaded.stream->GetFirstOf<CEventNoteOn>()->GetDuration(), 480);
    }
}

TEST(EventKinds, SurviveDamagedFiles)
{
    CTestStream stream;
    AddEachKind(stream);
    const auto bytes = Stored(stream);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        auto damaged = bytes;
        damaged[i] ^= i % 2 ? 0x01 : 0xFF;
        CArchive archive(damaged.data(), damaged.size());
        try {
            CEventStream* read = nullptr;
            archive.Ref(read);
            if (read)
                read->FinishLoading();
        } catch (const CArchiveException&) {
        }
        for (CObject* object : archive.LoadedObjects())
            delete object;
    }
}

TEST(EventKinds, KeepCommentTextsBehindTheSong)
{
    CTestStream stream;
    AddEachKind(stream);
    CArchive writing;
    SerializeCommentTexts(writing, stream);
    const auto bytes = writing.Take();

    CTestStream other;
    new CEventComment(nullptr, &other, 10);
    CArchive reading(bytes.data(), bytes.size());
    SerializeCommentTexts(reading, other);
    EXPECT_EQ(other.GetFirst()->GetListCellText(7, NumberMode::Decimal), "b");
}

namespace {

// A track on its own, without a song.
struct CTestTrack
{
    ~CTestTrack() { track->DeleteUndoable(nullptr); }
    operator CTrack*() const { return track; }

    CTrack* const track = new CTrack(nullptr, nullptr);
};

// Writes down what events queue: "tick:status,data,data".
class CTestSchedule : public CPlaybackSchedule
{
public:
    std::string text;

    void ScheduleEvent(CTrack*, int tick, const CEvent&, std::uint32_t message, int) override
    {
        char word[40];
        std::snprintf(word, sizeof word, "%i:%X,%X,%X ", tick, message & 0xFF, message >> 8 & 0xFF,
                      message >> 16);
        text += word;
    }
    void ScheduleSysEx(CTrack*, int tick, const CEventSysEx&) override
    {
        text += std::to_string(tick) + ":sysex ";
    }
    void ScheduleShortNote(CTrack*, int, int) override {}
    void ScheduleChannelChange(CTrack*, int, int) override {}
    void ScheduleHighlight(int, CTrack*, CNotation*, bool) override {}
    bool HighlightsNotes() const override { return false; }
};

}

TEST(EventKinds, SendTheirMessages)
{
    struct
    {
        const char *events, *messages;
    } cases[] = {
        { "0:c7=100", "0:B2,7,64 " },
        { "0:c1=8200", "0:B2,1,40 0:B2,21,8 " },
        { "0:c1=8192", "0:B2,1,40 " },
        { "0:p5", "0:C2,5,0 " },
        { "0:+60 10:-60", "0:92,3C,50 10:82,3C,40 " },
    };
    for (auto& c : cases) {
        CTestTrack track;
        CTestStream stream(c.events);
        CTestSchedule schedule;
        for (CEvent* event = stream.GetFirst(); event; event = event->GetNext())
            event->SchedulePlayback(track, 0, schedule, 2);
        EXPECT_EQ(schedule.text, c.messages) << c.events;
    }

    CTestTrack track;
    CTestStream stream;
    new CEventRPNorNRPN(nullptr, &stream, 0, CEventControlChange::Rpn, 0, 0);
    stream.GetFirst()->ResetValue(nullptr);
    CTestSchedule schedule;
    stream.GetFirst()->SchedulePlayback(track, 0, schedule, 0);
    EXPECT_EQ(schedule.text, "0:B0,65,0 0:B0,64,0 0:B0,6,2 0:B0,26,0 ");
}

TEST(EventKinds, APitchSoundsUntilTheLastNoteOnItEnds)
{
    struct
    {
        int start, end;
    } notes[][3] = {
        { { 0, 1000 }, { 500, 800 }, { 2000, 2100 } },
        { { 0, 800 }, { 500, 1000 }, { 2000, 2100 } },
        { { 0, 600 }, { 500, 800 }, { 700, 1000 } },
        { { 0, 500 }, { 500, 1000 }, { 2000, 2100 } }, // one after the other
    };
    const char* const messages[] = {
        "0:92,3C,50 1000:82,3C,40 500:92,3C,50 2000:92,3C,50 2100:82,3C,40 ",
        "0:92,3C,50 1000:82,3C,40 500:92,3C,50 2000:92,3C,50 2100:82,3C,40 ",
        "0:92,3C,50 1000:82,3C,40 500:92,3C,50 700:92,3C,50 ",
        "0:92,3C,50 500:82,3C,40 500:92,3C,50 1000:82,3C,40 2000:92,3C,50 2100:82,3C,40 ",
    };
    for (int i = 0; i < 4; ++i) {
        CTestTrack track;
        CTestStream stream;
        for (const auto& note : notes[i])
            new CEventNoteOff(
                nullptr, new CEventNoteOn(nullptr, &stream, nullptr, nullptr, 60, note.start, 80),
                &stream, note.end);
        CTestSchedule schedule;
        for (CEvent* event = stream.GetFirst(); event; event = event->GetNext())
            event->SchedulePlayback(track, 0, schedule, 2);
        EXPECT_EQ(schedule.text, messages[i]);
    }
}

TEST(EventKinds, FineTuningIsCountedFromTheMiddle)
{
    CSong song({}, nullptr);
    CTestStream stream;
    auto* tuning = new CEventRPNorNRPN(nullptr, &stream, 0, CEventControlChange::Rpn,
                                       CEventRPNorNRPN::FineTuning, CEventRPNorNRPN::InTune);
    std::string error;
    EXPECT_TRUE(tuning->EditListCell(song, nullptr, 8, NumberMode::Decimal, "-100", error));
    EXPECT_EQ(tuning->GetData(), 8092);
    EXPECT_EQ(tuning->GetListCellText(8, NumberMode::Decimal), "-100");
    EXPECT_FALSE(tuning->EditListCell(song, nullptr, 8, NumberMode::Decimal, "8192", error));
    tuning->SetParameter(nullptr, CEventRPNorNRPN::TuningBank);
    EXPECT_FALSE(tuning->EditListCell(song, nullptr, 8, NumberMode::Decimal, "99999", error));
    EXPECT_EQ(error, "Expecting a value from 0 to 16383.");
}

TEST(EventKinds, ShowTheirValuesInTheList)
{
    CTestStream stream("0:c10=64 0:c8=8192 0:c11=16383 0:c64=127 0:c3=9 0:t500000");
    new CEventPitchBend(nullptr, &stream, 0, 127, 127);
    new CEventRPNorNRPN(nullptr, &stream, 0, CEventControlChange::Rpn, 0, 2 * 128 + 50);
    struct
    {
        int event, column;
        NumberMode mode;
        const char* text;
    } cases[] = {
        { 0, 4, NumberMode::Decimal, "Pan" },
        { 0, 6, NumberMode::Decimal, "0" },
        { 0, 6, NumberMode::Hexadecimal, "40h" },
        { 1, 6, NumberMode::Decimal, "0" },
        { 2, 6, NumberMode::Musical, "100" },
        { 3, 6, NumberMode::Decimal, "127 (on)" },
        { 4, 4, NumberMode::Decimal, "Ctlr type 3" },
        { 5, 6, NumberMode::Decimal, "120" },
        { 6, 6, NumberMode::Musical, "2,0" },
        { 6, 6, NumberMode::Hexadecimal, "3FFFh" },
        { 6, 8, NumberMode::Decimal, "2,0" },
        { 7, 8, NumberMode::Decimal, "2,50" },
        { 7, 5, NumberMode::Decimal, "Pitch Bend Sensitivity (0) " },
    };
    for (auto& c : cases) {
        const CEvent* event = stream.GetFirst();
        for (int i = 0; i < c.event; ++i)
            event = event->GetNext();
        EXPECT_EQ(event->GetListCellText(c.column, c.mode), c.text) << c.event << ' ' << c.column;
    }
}

TEST(EventKinds, AreFoundByName)
{
    EXPECT_EQ(GetEventTypeList().size(), 64u);
    EXPECT_EQ(GetEventTypeList()[8], "(1) Modulation Wheel");
    for (const char* name : { "(7) Volume", "volume", "VOLUME" }) {
        const auto type = ParseEventTypeName(name);
        ASSERT_TRUE(type) << name;
        EXPECT_TRUE(*type->eventClass == CEventControlChange::Class && type->subtype == 7);
    }
    for (const std::string& name : GetEventTypeList())
        EXPECT_TRUE(ParseEventTypeName(name)) << name;
    for (const char* name : { "(7)", "Loudness", "" })
        EXPECT_FALSE(ParseEventTypeName(name)) << name;

    CTestStream stream("5:c1=0");
    std::string error;
    EXPECT_FALSE(ChangeEventTypeByName(nullptr, stream.GetFirst(), "Loudness", error));
    EXPECT_NE(error, "");
    EXPECT_TRUE(ChangeEventTypeByName(nullptr, stream.GetFirst(), "(10) Pan", error));
    EXPECT_EQ(TextOf(stream), "5:c10=64");
}

TEST(EventKinds, RawMessagesStayMessagesInMidiFiles)
{
    CSong song({}, nullptr);
    new CEventPassThrough(nullptr, song.GetConductor()->GetEventStream(), 0,
                          CEventPassThrough::RawSysEx, { 0xF0, 0x43, 0xF7 });
    bool tooManyTracks;
    std::string found;
    for (const MidiTrack& track : ReadMidiTracks(SaveSongAsMidiFile(song, tooManyTracks)).tracks)
        for (const MidiEvent& event : track)
            if (event.status == MidiEvent::SysEx)
                found.assign(event.data.begin(), event.data.end());
    EXPECT_EQ(found, "\xF0\x43\xF7");
}

TEST(NamedSysEx, IsTakenAlongWhole)
{
    CNamedSysExList from, to;
    CNamedSysEx* reset = from.AddNew(nullptr);
    reset->SetName(nullptr, "Reset");
    reset->SetSentAtStart(nullptr, true);
    const CNamedSysEx* copy = to.FindOrAddCopyOf(nullptr, *reset);
    EXPECT_EQ(copy->GetName(), "Reset");
    EXPECT_TRUE(copy->IsSentAtStart());
    delete copy;
    delete reset;
}

TEST(EventKinds, SplitLyricsForMidiFiles)
{
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        { "love-", { "love" } },  { "day", { "day " } },           { "night/", { "night\n" } },
        { "end\\", { "end\r" } }, { "end\\/", { "\n", "end\r" } }, { "", {} },
    };
    for (auto& [text, events] : cases)
        EXPECT_EQ(SplitLyricForMidi(text), events) << text;
}
