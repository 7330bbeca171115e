#include "MusicText.h"
#include "engine/engrave/Tuplets.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/values/Error.h"

#include <random>

#include <gtest/gtest.h>

using namespace NE;

namespace {

struct TwoTracks : MusicText
{
    using MusicText::MusicText;
    CTrack* const other = song.GetTracks().AddTrack(nullptr);
};

// Everything that an edit of measures can touch, as text.
std::string Describe(MusicText& song)
{
    std::ostringstream text;
    const CConductor& conductor = *song.song.GetConductor();
    for (int i = 0; i < conductor.GetMeasureCount(); ++i)
        text << conductor.GetMeter(i).FormatNumerator() << '/'
             << int{ conductor.GetMeter(i).denominator }
             << (conductor.GetConductorMeasures().GetConductorMeasure(i)->IsRepeatEnd() ? ": "
                                                                                        : " ");
    for (const CTrack* track : song.song.GetTracks()) {
        text << "\ntrack " << track->GetMeasureCount() << ':';
        for (int i = 0; i < track->GetMeasureCount(); ++i) {
            const CMeasureStart start = track->GetMeasureStart(i);
            text << ' ' << start.clef << ',' << int{ start.concertFifths };
            const CTrackMeasure* measure = track->FindTrackMeasure(i);
            for (auto* zone = measure ? measure->GetFirstZone() : nullptr; zone;
                 zone = zone->GetNext())
                if (zone->GetStart().ToUnits() || zone->GetVoiceKind() || zone->IsTuplet())
                    text << " z" << zone->GetStart().ToUnits() << '/' << zone->GetVoiceKind() << 'x'
                         << zone->GetTupletKind();
            for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
                 slice = slice->GetNext())
                for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
                    text << ' ' << note->GetPitch() << '@' << slice->GetPosition().ToUnits() << '-'
                         << note->GetNotatedEnd().measure << ':'
                         << note->GetNotatedEnd().slice.ToUnits();
        }
        text << "\nevents:";
        for (auto* event = track->GetEventStream()->GetFirst(); event; event = event->GetNext())
            text << ' ' << event->GetTick()
                 << (event->IsNoteOn()    ? "+"
                     : event->IsNoteOff() ? "-"
                                          : "c");
    }
    return text.str();
}

// Every tied piece hangs together, and no two measures hold the same moment.
void CheckConsistent(MusicText& song)
{
    for (const CTrack* track : song.song.GetTracks()) {
        ASSERT_EQ(track->GetMeasureCount(), song.song.GetConductor()->GetMeasureCount());
        for (int i = 0; i < track->GetMeasureCount(); ++i)
            if (CTrackMeasure* measure = track->FindTrackMeasure(i)) {
                ASSERT_EQ(measure->GetMeasureIndex(), i);
                ASSERT_NO_THROW(measure->ValidateNotes()) << i << ": " << GetLastWarning().text;
                for (auto* slice = measure->GetFirstSlice(); slice; slice = slice->GetNext()) {
                    ASSERT_TRUE(slice->GetPosition() < measure->GetLength());
                    for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
                        ASSERT_EQ(note->GetFirstPieceOfEvent()->GetNotatedEnd(),
                                  note->GetNotatedEnd());
                }
            }
    }
}

class RandomEdits
{
public:
    RandomEdits(TwoTracks& song, unsigned seed) : m_song(song), m_random(seed) {}

    void EditOnce()
    {
        CConductor& conductor = *m_song.song.GetConductor();
        CUndoManager* undo = m_song.Undo();
        const int count = conductor.GetMeasureCount();
        const int measure = Below(count);
        const int last = std::min(measure + Below(3), count - 1);
        static const CMeterDef meters[] = { { 3, 4 }, { 4, 4 }, { 6, 8 }, { 2, 4 }, { 5, 4 } };
        const CMeterDef meter = meters[Below(5)];
        switch (Below(14)) {
        case 0:
        case 1:
        case 2:
            m_song.Write(
                (std::to_string(55 + Below(20)) + '@' + std::to_string(measure) + ':' +
                 std::to_string(240 * Below(conductor.GetMeter(measure).GetMeasureLength() / 240)) +
                 '+' + std::to_string(240 * (1 + Below(12))))
                    .c_str());
            m_song.track->MarkMeasuresChanged(0, count - 1);
            break;
        case 3:
            conductor.InsertMeasures(undo, { .meter = meter,
                                             .grouping = meter.GetBeamGroupingMeter(),
                                             .index = Below(count + 1),
                                             .count = 1 + Below(2) });
            break;
        case 4:
            if (count > 4)
                conductor.DeleteMeasures(undo, measure, last - measure + 1);
            break;
        case 5: conductor.ChangeMeter(undo, measure, last, meter); break;
        case 6: conductor.SplitMeasure(undo, measure, CSlice(480)); break;
        case 7: conductor.MergeMeasures(undo, measure, meter, 4); break;
        case 8:
            m_song.track->ClearRange(undo, { EventSelection::All }, CLocation(measure, 240),
                                     CLocation(last + 1));
            break;
        case 9:
            m_song.track->Transpose(undo, Below(5) - 2, measure, last);
            m_song.track->SetClefForMeasures(undo, measure, last, Below(2) ? ClefBass : ClefTreble);
            break;
        case 10: {
            CTrack::RangeCopy range;
            range.events.kind = EventSelection::All;
            range.copyKeys = true;
            range.from = CLocation(measure, 240 * Below(2));
            range.to = CLocation(last + 1);
            range.destination = CLocation(Below(count), 240 * Below(2));
            const int ticks = conductor.GetTicksBetween(range.from, range.to);
            m_song.other->ClearRange(undo, range.events, range.destination,
                                     conductor.OffsetLocationByTicks(range.destination, ticks));
            m_song.other->CopyRangeFrom(undo, *m_song.track, range);
            break;
        }
        case 11:
            ConvertToTuplet(*m_song.track, undo,
                            { .measure = measure,
                              .start = CLocation(measure),
                              .end = CLocation(measure, 480),
                              .count = 3,
                              .voice = SingleVoice });
            break;
        case 12:
            m_song.track->SetKeySignatureForMeasures(undo, measure, last,
                                                     CKeyDef::FromFifths(Below(9) - 4), true, true);
            break;
        case 13:
            if (Below(4) == 0)
                m_song.other->Reset(undo, true, true);
            break;
        }
    }

private:
    int Below(int limit) { return static_cast<int>(m_random() % limit); }

    TwoTracks& m_song;
    std::mt19937 m_random;
};

}

static unsigned Seeds()
{
    const char* more = std::getenv("SOLVIO_TEST_SEEDS");
    return more ? std::atoi(more) : 60;
}

TEST(Track, RandomEditsAreUndoneAndRedoneExactly)
{
    for (unsigned seed = 0; seed < Seeds() && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        TwoTracks song("60@0+480 64@480+1920 67@1:960+480 60@3:0+1920");
        RandomEdits edits(song, seed);
        std::vector<std::string> states{ Describe(song) };
        for (int i = 0; i < 40; ++i) {
            song.song.BeginTransaction("Edit");
            bool done = true;
            try {
                edits.EditOnce();
            } catch (const CNotationException&) {
                song.song.AbortTransaction();
                done = false;
            }
            done = done && song.song.CommitTransaction();
            if (done && song.undo.GetCount() == states.size())
                states.push_back(Describe(song));
            ASSERT_EQ(Describe(song), states.back())
                << "after edit " << i << ": " << GetLastWarning().text;
            ASSERT_NO_FATAL_FAILURE(CheckConsistent(song)) << "after edit " << i;
        }
        const std::size_t edited = states.size() - 1;
        for (std::size_t i = edited; i-- > 0;) {
            ASSERT_TRUE(song.undo.Undo());
            ASSERT_EQ(Describe(song), states[i]) << "undo to " << i;
        }
        for (std::size_t i = 1; i <= edited; ++i) {
            ASSERT_TRUE(song.undo.Redo());
            ASSERT_EQ(Describe(song), states[i]) << "redo to " << i;
        }
        for (std::size_t i = 0; i < edited / 2; ++i)
            song.undo.Undo(); // what is thrown away now is in both directions
    }
}
