#include "Undo/src/UndoManager.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"
#include "tests/engine/EventText.h"

#include <gtest/gtest.h>

#include <functional>

using namespace NE;

TEST(EventStream, OrdersTheEventsOfATick)
{
    struct
    {
        const char* before;
        char kind;
        InsertHint hint;
        const char* after;
    } cases[] = {
        { "0:c7=80 0:+60 9:-60", '+', SearchFromFirst, "0:c7=80 0:+60 0:+72 9:-60" },
        { "0:c7=80 0:+60 9:-60", 'c', SearchFromFirst, "0:c1=5 0:c7=80 0:+60 9:-60" },
        { "0:c7=80 0:+60", 'c', SearchFromLast, "0:c7=80 0:c1=5 0:+60" },
        { "0:c7=80 0:+60", '+', SearchFromLast, "0:c7=80 0:+60 0:+72" },
        { "5:c7=80 9:c7=0", 'c', SearchFromLast, "0:c1=5 5:c7=80 9:c7=0" },
        { "", '+', SearchFromFirst, "0:+72" },
    };
    for (auto& c : cases) {
        CTestStream stream(c.before);
        if (c.kind == '+')
            new CEventNoteOn(nullptr, &stream, nullptr, nullptr, 72, 0, 80, c.hint);
        else
            new CEventControlChange(nullptr, &stream, 0, 1, 5, c.hint);
        EXPECT_EQ(TextOf(stream), c.after);
    }
}

TEST(EventStream, MovesEventsToTheirPlace)
{
    CTestStream stream("0:c1=0 10:c2=0 20:c3=0 30:c4=0");
    CEvent* event = stream.FindAt(10);
    event->SetTime(nullptr, 20);
    EXPECT_EQ(TextOf(stream), "0:c1=0 20:c2=0 20:c3=0 30:c4=0");
    event->SetTime(nullptr, 40);
    EXPECT_EQ(TextOf(stream), "0:c1=0 20:c3=0 30:c4=0 40:c2=0");
    event->SetTime(nullptr, 5, false);
    EXPECT_EQ(stream.GetLast(), event);
    event->MoveTo(nullptr, 5);
    EXPECT_EQ(stream.FindAt(1), event);
    EXPECT_EQ(stream.FindAt(31), nullptr);
}

// Whatever an edit does, undo brings back what was, and redo what came of it.
TEST(EventStream, EditsRangesAndUndoesThem)
{
    const std::string notes = "0:+60 480:-60 480:+62 960:-62 960:+64 1440:-64";
    struct
    {
        const char* name;
        std::string before;
        std::function<void(CEventStream&, CUndoManager*)> edit;
        std::string after;
    } cases[] = {
        { "insert time", "0:c7=80 " + notes, [](auto& s, auto* u) { s.ShiftEvents(u, 960, 480); },
          "0:c7=80 0:+60 480:-60 480:+62 1440:-62 1440:+64 1920:-64" },
        { "take time away", "0:+60 480:-60 960:c7=80 960:+62 970:-62",
          [](auto& s, auto* u) { s.ShiftEvents(u, 960, -480); },
          "0:+60 480:c7=80 480:-60 480:+62 490:-62" },
        { "shift without notes", "0:+60 10:c7=80 20:-60",
          [](auto& s, auto* u) { s.ShiftEvents(u, 0, 100, true); }, "0:+60 20:-60 110:c7=80" },
        { "shift twice, and change what was shifted", "0:c7=80 10:c7=81 20:c7=82",
          [](auto& s, auto* u) {
              s.GetLast()->SetTime(u, 15);
              s.ShiftEvents(u, 10, 100);
              new CEventControlChange(u, &s, 112, 1, 1);
              s.GetLast()->SetTime(u, 200);
              s.ShiftEvents(u, 111, 1000);
              s.GetLast()->Delete(u);
          },
          "0:c7=80 110:c7=81 1112:c1=1" },
        { "clear, keeping the last settings", "5:c7=80 6:c10=9 7:c7=100 8:+60 12:-60 12:c7=1",
          [](auto& s, auto* u) { s.DeleteEventsInRange(u, 0, 10, true); },
          "0:c10=9 0:c7=100 8:+60 12:c7=1 12:-60" },
        { "settings that are copied onto their like",
          "0:c7=90 0:c10=1 480:c7=80 480:c1=5 480:+60 490:-60",
          [](auto& s, auto* u) { s.CopyEventsInRange(u, s, false, 0, 480, 480); },
          "0:c7=90 0:c10=1 480:c1=5 480:c7=90 480:c10=1 480:+60 490:-60" },
        { "a note to where several settings are", "0:+60 10:c7=1 10:c10=2 20:-60",
          [](auto& s, auto* u) { s.GetFirst()->MoveTo(u, 10); }, "10:c7=1 10:c10=2 10:+60 20:-60" },
        { "repeat a range", notes,
          [](auto& s, auto* u) { s.CopyEventsInRange(u, s, false, 480, 960, 1440); },
          notes.substr(0, notes.size() - 8) + "1440:-64 1440:+62 1920:-62" },
        { "set a controller", "0:c7=80",
          [](auto& s, auto* u) { s.SetControllerInRange(u, 7, 20, 100, 200, 10); },
          "0:c7=80 100:c7=20 200:c7=80" },
        { "set a controller that was not set", "0:c10=80",
          [](auto& s, auto* u) { s.SetControllerInRange(u, 7, 20, 100, 200, 10); },
          "0:c10=80 100:c7=20" },
        { "settings back to the start", "0:+60 10:-60 960:c7=80 960:+61 970:-61",
          [](auto& s, auto* u) { s.MoveStateEventsToStart(u, 960); },
          "0:c7=80 0:+60 10:-60 960:+61 970:-61" },
        { "programs to sound changes", "0:c0=128 0:c32=5 0:p3 1:+60 2:-60 3:c32=6 3:p4",
          [](auto& s, auto* u) { s.ConvertProgramChangesToSoundChanges(u); },
          "0:s133/3 1:+60 2:-60 3:s134/4" },
        { "a low bank that comes late", "0:c0=128 0:p3 5:c32=5 9:+60 10:-60",
          [](auto& s, auto* u) { s.ConvertProgramChangesToSoundChanges(u); },
          "0:s133/3 9:+60 10:-60" },
        { "zero-length notes", "10:+60 10:-60",
          [](auto& s, auto* u) { s.RepairZeroLengthNotes(u); }, "10:+60 25:-60" },
        { "overlapping notes of a pitch", "0:+60 10:+61 50:+60 60:-61 70:-60 100:c7=1",
          [](auto& s, auto* u) {
              static_cast<CEventNoteOn*>(s.GetFirst())
                  ->LinkNoteOff(new CEventNoteOff(u, nullptr, &s, 90));
              s.PartOverlappingNotes(u);
          },
          "0:+60 10:+61 49:-60 50:+60 60:-61 90:-60 100:c7=1" },
    };
    for (auto& c : cases) {
        CTestStream stream(c.before);
        const std::string before = TextOf(stream);
        CUndoManager undo;
        undo.BeginTransaction("outer");
        undo.BeginTransaction("inner");
        c.edit(stream, &undo);
        undo.EndTransaction();
        undo.EndTransaction();
        EXPECT_EQ(TextOf(stream), c.after) << c.name;
        for (int i = 0; i < 2; ++i) {
            undo.Undo();
            EXPECT_EQ(TextOf(stream), before) << c.name << ", undone";
            undo.Redo();
            EXPECT_EQ(TextOf(stream), c.after) << c.name << ", redone";
        }
    }
}

TEST(EventStream, CopiesALane)
{
    struct
    {
        const char* before;
        CEventStream::LaneCopy how;
        const char* after;
    } cases[] = {
        { "0:c7=50 100:c7=60 150:c7=70",
          { .firstTick = 90, .lastTick = 200, .destinationTick = 1000 },
          "1000:c7=50 1010:c7=60 1060:c7=70" },
        { "0:c7=50", { .firstTick = 90, .lastTick = 200, .destinationTick = 1000 }, "1000:c7=50" },
        { "100:c7=60",
          { .firstTick = 100, .lastTick = 200, .destinationTick = 0, .scale = 50 },
          "0:c7=90" },
        { "0:c7=60 50:c7=100",
          { .lastTick = 99, .destinationTick = 0, .destinationEnd = 200, .stretch = 100 },
          "0:c7=60 100:c7=100 200:c7=100" },
    };
    for (auto& c : cases) {
        CTestStream source(c.before), stream;
        stream.CopyContinuousRange(nullptr, CEventControlChange::Class, 7, source, c.how);
        EXPECT_EQ(TextOf(stream), c.after) << c.before;
    }
}

TEST(EventStream, MergesTracks)
{
    struct
    {
        const char *first, *second, *merged;
    } cases[] = {
        { "0:c7=100 0:+60 10:-60", "0:c7=100 5:+62 9:-62", "0:c7=100 0:+60 5:+62 9:-62 10:-60" },
        { "0:+60 10:-60", "0:+60 20:-60", "0:+60 20:-60" },
        { "0:c64=127 100:c64=0", "50:c64=127 150:c64=0",
          "0:c64=127 49:c64=0 50:c64=127 150:c64=0" },
        { "0:c64=80 50:c64=127 100:c64=0", "0:+60 10:-60",
          "0:c64=80 0:+60 10:-60 50:c64=127 100:c64=0" },
    };
    for (auto& c : cases) {
        CTestStream first(c.first), second(c.second), merged;
        merged.MergeFrom(nullptr, { &first, &second });
        EXPECT_EQ(TextOf(merged), c.merged);
    }
}

TEST(EventStream, BuildsAndShiftsAMillionEventsQuickly)
{
    CTestStream stream;
    constexpr int notes = 500000;
    for (int i = 0; i < notes; ++i)
        new CEventNoteOff(nullptr,
                          new CEventNoteOn(nullptr, &stream, nullptr, nullptr, 60, i * 10, 80),
                          &stream, i * 10 + 9);
    CUndoManager undo;
    for (int i = 0; i < 10; ++i) {
        undo.BeginTransaction("Insert Measure");
        stream.ShiftEvents(&undo, 1920, 1920);
        undo.EndTransaction();
    }
    while (undo.Undo()) {
    }
    EXPECT_EQ(stream.GetLast()->GetTick(), notes * 10 - 1);
    for (int i = 0; i < notes; i += 5)
        EXPECT_EQ(stream.FindAt(i * 10)->GetTick(), i * 10);
}
