#include "engine/model/SongFile.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveTextCell.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventComment.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventPassThrough.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/transcribe/ImportMidi.h"
#include "platform/core/Archive.h"
#include "platform/core/File.h"
#include "tests/engine/FullSong.h"
#include "tests/engine/MarksSong.h"
#include "tests/engine/UseSong.h"

#include <climits>
#include <map>
#include <random>
#include <set>

#include <gtest/gtest.h>

using namespace NE;

namespace {

using Bytes = std::vector<std::uint8_t>;

SongPtr Load(const Bytes& bytes, std::string* reason = nullptr)
{
    std::string error;
    SongPtr song = LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, error);
    EXPECT_TRUE(song || !error.empty());
    if (reason)
        *reason = error;
    return song;
}

struct CClassCounter : CArchiveObserver
{
    void OnClass(const CRuntimeClass& c, int, std::uint32_t) override
    {
        classes.insert(std::string(c.name));
    }
    std::set<std::string> classes;
};

TEST(SongFile, KeepsOneOfEveryClass)
{
    const Bytes bytes = SongToBytes(*MakeFullSong());

    CClassCounter counter;
    CArchive ar(bytes.data(), bytes.size());
    ar.SetObserver(&counter);
    std::unique_ptr<CSong> song(static_cast<CSong*>(ar.ReadObject(CSong::Class)));
    // Those that others derive from, and those that lie in other records without their class.
    const std::set<std::string> never = { "CEngrave",
                                          "CEngraveManyToOneEvent",
                                          "CTrackMeasureSliceEngrave",
                                          "CEngraveSpanningObject",
                                          "CEngraveOrnament",
                                          "CEngraveTextCell",
                                          "CEvent",
                                          "CEventOneToManyEngrave",
                                          "CTrackPosition",
                                          "CLayoutItem",
                                          "CTrackMeasureLayoutItem",
                                          "CConductorMeasureLayoutItem",
                                          "CPickupBeatsOptions",
                                          "CUndoableObArray",
                                          "CEngraveUpbeat",
                                          "CEventContinuous",
                                          "CGrownMark" };
    std::string missing;
    for (const CRuntimeClass* c = CRuntimeClass::First(); c; c = c->Next()) {
        const std::string name(c->name);
        if (c->factory && !c->IsAddition() && c->IsDerivedFrom(CUndoObj::Class) &&
            !never.count(name) && !counter.classes.count(name))
            missing += name + ' ';
    }
    EXPECT_EQ(missing, "") << "Programs elsewhere cannot open a song with a class that they do not "
                              "know. A new mark says so with CRuntimeClass::Addition in place of "
                              "513; SongFile.h tells where other new things go.";
    EXPECT_EQ(SongToBytes(*Load(bytes)), bytes);
}

// Other programs read these bytes: whoever sees this fail has changed the record of a class, which
// loses what users have saved, or has an addition that writes something for songs without it.
// SongFile.h tells where new things go.
TEST(SongFile, RecordsAreFrozen)
{
    const Bytes stored = ReadFile(TEST_FILES "/every-class.qsf");
    std::string error;
    const SongPtr song = Load(stored, &error);
    ASSERT_TRUE(song) << error;
    EXPECT_TRUE(SongToBytes(*song) == stored);
}

// A mark as programs of tomorrow may have it.
class CNewMark : public CTrackMeasureSliceEngrave
{
    OBJECT_CLASS(CNewMark)

public:
    explicit CNewMark(CUndoManager* undo = nullptr) : CTrackMeasureSliceEngrave(undo) {}
    CNewMark(CUndoManager* undo, CTrackMeasureSlice* slice) : CNewMark(undo)
    {
        JoinSlice(undo, slice);
    }
    void Serialize(CArchive& ar) override
    {
        CTrackMeasureSliceEngrave::Serialize(ar);
        ar.Text(text);
    }

    std::string text;
    UNDO_STATE(CNewMark, CTrackMeasureSliceEngrave, text)
};
PERSISTENT_CLASS(CNewMark, CTrackMeasureSliceEngrave, CRuntimeClass::Addition)

TEST(SongFile, KeepsNewMarksWhereOlderProgramsPassOverThem)
{
    const SongPtr song = MakeFullSong();
    CTrack* track = song->GetTracks()[1];
    const CLocation places[] = { track->GetFirstSlice()->GetLocation(), { 1, CSlice(777) } };
    for (const CLocation& place : places)
        track->MakeSlice(nullptr, place); // also one with nothing else in it
    const Bytes before = SongToBytes(*song);
    for (const CLocation& place : places)
        track->MakeMark<CNewMark>(nullptr, place)->text = "new";

    Bytes bytes = SongToBytes(*song);
    ASSERT_GT(bytes.size(), before.size());
    EXPECT_TRUE(std::equal(before.begin(), before.end(), bytes.begin())) << "older programs differ";
    const SongPtr opened = Load(bytes);
    for (const CLocation& place : places) {
        const auto* mark = opened->GetTracks()[1]->FindMark<CNewMark>(place);
        ASSERT_TRUE(mark);
        EXPECT_EQ(mark->text, "new");
    }
    EXPECT_TRUE(SongToBytes(*opened) == bytes);

    // A newer program's: the song opens without it.
    const std::string name = "CNewMark";
    *std::search(bytes.begin(), bytes.end(), name.begin(), name.end()) = 'X';
    const SongPtr older = Load(bytes);
    EXPECT_FALSE(older->GetTracks()[1]->FindMark<CNewMark>(places[0]));
    EXPECT_TRUE(older->GetTracks()[1]->FindMark<CNewMark>(places[1]));
}

// An old mark with a field that its record never had.
class CGrownMark : public CTrackMeasureSliceEngrave
{
    OBJECT_CLASS(CGrownMark)

public:
    explicit CGrownMark(CUndoManager* undo = nullptr) : CTrackMeasureSliceEngrave(undo) {}
    CGrownMark(CUndoManager* undo, CTrackMeasureSlice* slice) : CGrownMark(undo)
    {
        JoinSlice(undo, slice);
    }
    void SerializeAddition(CArchive& ar) override
    {
        if (ar.IsLoading() || size)
            ar.Int32(size);
    }

    int size = 0;
    UNDO_STATE(CGrownMark, CTrackMeasureSliceEngrave, size)
};
PERSISTENT_CLASS(CGrownMark, CTrackMeasureSliceEngrave, 513)

TEST(SongFile, KeepsNewFieldsOfMarksWhereOlderProgramsPassOverThem)
{
    const SongPtr song = MakeFullSong();
    CTrack* track = song->GetTracks()[1];
    const CLocation place = track->GetFirstSlice()->GetLocation(), other(1);
    track->MakeMark<CGrownMark>(nullptr, other);
    auto* mark = track->MakeMark<CGrownMark>(nullptr, place);
    const Bytes before = SongToBytes(*song);
    mark->size = 7;
    const Bytes bytes = SongToBytes(*song);
    ASSERT_GT(bytes.size(), before.size());
    EXPECT_TRUE(std::equal(before.begin(), before.end(), bytes.begin())) << "older programs differ";
    const SongPtr opened = Load(bytes);
    EXPECT_EQ(opened->GetTracks()[1]->FindMark<CGrownMark>(place)->size, 7);
    EXPECT_EQ(opened->GetTracks()[1]->FindMark<CGrownMark>(other)->size, 0);
    EXPECT_TRUE(SongToBytes(*opened) == bytes);
}

TEST(SongFile, KeepsEventsThatAreTooLongForTheirRecord)
{
    const SongPtr song = MakeFullSong();
    const CEventPassThrough::Data data(70000, 7);
    CEventStream* stream = song->GetTracks()[1]->GetEventStream();
    new CEventPassThrough(nullptr, stream, 1000000, 1, data);
    const SongPtr opened = Load(SongToBytes(*song));
    CEventPassThrough* last = nullptr;
    for (auto* event = opened->GetTracks()[1]->GetEventStream()->GetFirstOf<CEventPassThrough>();
         event; event = event->GetNextOf<CEventPassThrough>())
        last = event;
    ASSERT_TRUE(last);
    EXPECT_TRUE(last->GetData() == data);
}

TEST(SongFile, KeepsEveryTextOfTheSong)
{
    const SongPtr song = MakeFullSong();
    const auto nameOf = [](int text) { return "Text " + std::to_string(text); };
    for (int i = 0; i < static_cast<int>(SongText::Count); ++i)
        song->SetText(nullptr, static_cast<SongText>(i), nameOf(i));
    const SongPtr opened = Load(SongToBytes(*song));
    for (int i = 0; i < static_cast<int>(SongText::Count); ++i)
        EXPECT_EQ(opened->GetText(static_cast<SongText>(i)), nameOf(i))
            << "A new text is an addition: see SongFile.cpp.";
}

TEST(SongFile, KeepsTextsThatOlderReadersDoNotKnow)
{
    SongPtr song = Load(SongToBytes(*MakeFullSong()));
    EXPECT_EQ(song->GetText(SongText::Lyricist), "Łucja");
    auto* comment = song->GetTracks()[1]->GetEventStream()->GetFirstOf<CEventComment>();
    ASSERT_TRUE(comment);
    EXPECT_EQ(comment->GetTexts()[0], "Slower here");

    Bytes followed = SongToBytes(*song);
    followed.insert(followed.end(), { 250, 1, 2 }); // by something that is not ours
    EXPECT_TRUE(Load(followed));

    Bytes cut = SongToBytes(*song);
    std::string warning;
    EXPECT_TRUE(Load(cut, &warning));
    EXPECT_EQ(warning, "");
    cut.resize(cut.size() - 4);
    EXPECT_TRUE(Load(cut, &warning));
    EXPECT_NE(warning, "") << "the next save would lose the comment for good";
}

// Each version that changed the file, written as that version had it, opens, and settles: what is
// written from there comes back as it is.
TEST(SongFile, OpensEveryOlderVersion)
{
    for (int version = 409; version <= CSong::FileVersion; ++version) {
        SCOPED_TRACE(version);
        SongPtr song = Load(SongToBytes(*MakeFullSong(), version));
        ASSERT_TRUE(song);
        EXPECT_EQ(song->GetFileVersion(), version);
        const Bytes now = SongToBytes(*song);
        SongPtr again = Load(now);
        ASSERT_TRUE(again);
        EXPECT_EQ(SongToBytes(*again), now);
    }
}

TEST(SongFile, GivesOlderSongsWhatTheyDoNotSay)
{
    auto open = [](int version) { return Load(SongToBytes(*MakeFullSong(), version)); };
    EXPECT_EQ(open(418)->GetTitle(), "-- Song Title --");
    EXPECT_EQ(open(419)->GetTitle(), "Träumerei");
    EXPECT_EQ(open(436)->GetTempoGraphRange().last, 240);
    EXPECT_EQ(open(437)->GetTempoGraphRange().last, 200);
    EXPECT_EQ(open(440)->GetCurrentStaffArrangement()->GetPageSetup().topOfFirstPage, 1500);
    EXPECT_EQ(open(442)->GetCurrentStaffArrangement()->GetPageSetup().topOfFirstPage, 750);
    EXPECT_EQ(open(459)->GetStaffArrangements().Size(), 1u);
    EXPECT_EQ(open(460)->GetStaffArrangements().Size(), 2u);
    EXPECT_TRUE(open(504)->eventListFilter.pitchBend);
    EXPECT_FALSE(open(505)->eventListFilter.pitchBend);
    // The play order follows from the repeat signs.
    EXPECT_EQ(open(471)->GetConductor()->ListPlayOrder(BranchList::InEffect).jumps.size(), 2u);
}

// The measure named here may be a blank one, which is gone after the load.
TEST(SongFile, PutsNothingAboveAMeasure)
{
    struct Damage : CTrackMeasure
    {
        static auto Parent() { return &Damage::m_parent; }
    };
    const SongPtr song = MakeFullSong();
    CTrack* track = song->GetTracks()[1];
    track->GetTrackMeasure(0)->*Damage::Parent() = track->GetTrackMeasure(1);
    const SongPtr damaged = Load(SongToBytes(*song));
    ASSERT_TRUE(damaged);
    EXPECT_EQ(damaged->GetTracks()[1]->GetTrackMeasure(0)->GetParent(), nullptr);
}

TEST(SongFile, RefusesAChordBeforeItsMeasure)
{
    const SongPtr song = MakeFullSong();
    CTrackMeasureSlice* chord = song->GetTracks()[1]->GetFirstSlice();
    chord->MoveToMeasure(nullptr, chord->GetTrackMeasure(), CSlice(-480));
    EXPECT_FALSE(Load(SongToBytes(*song)));
}

// A newer program may have made it, or a byte may be damaged.
TEST(SongFile, LosesOnlySignsWithValuesThatNobodyKnows)
{
    constexpr int Unknown = 77;
    const auto song = MakeMarksSong();
    for (CTrack* track : song->GetTracks()) {
        track->GetTrackMeasure(1, nullptr, true)->SetClef(nullptr, ClefCode(Unknown));
        for (auto* slice = track->GetFirstSlice(); slice; slice = track->GetNextSlice(slice)) {
            for (CEngrave* mark : slice->GetMarks()) {
                if (auto* dynamic = As<CEngraveDynamicMark>(mark))
                    dynamic->SetType(nullptr, Unknown);
                if (auto* text = As<CEngraveTextCell>(mark))
                    text->SetFontIndex(nullptr, Unknown);
            }
            for (const int voice : AllVoices)
                if (const auto* record = track->GetSliceVoice(slice->GetLocation(), voice);
                    record && record->GetArticulation())
                    record->GetArticulation()->SetKind(nullptr, Unknown, 1);
        }
    }
    for (int i = 0; i < song->GetConductor()->GetMeasureCount(); ++i)
        if (auto* barline = song->GetConductor()->GetConductorMeasure(i)->GetBarline())
            barline->SetBarlineStyle(nullptr, Unknown);

    const SongPtr opened = Load(SongToBytes(*song));
    ASSERT_TRUE(opened);
    CScore score(*opened);
    EngraveSong(score, score.GetMeasuringDC());
    score.StartLayout({ .pageView = true });
    score.LayOutAll();
    CPicture picture(40, 40);
    CNotateDC dc(picture.DC(), score.GetMusicFontSize(), 64);
    for (const auto& page : score.GetPages())
        DrawObjectAndDescendents(*page, dc);
}

TEST(SongFile, PutsEventsInOrderAndWithinReach)
{
    const SongPtr song = MakeFullSong();
    CEventStream& tempos = *song->GetConductor()->GetEventStream();
    for (const int tick : { 480, 960, 1440 })
        new CEventTempo(nullptr, &tempos, tick, 500000);
    tempos.GetLast()->SetTime(nullptr, 100, false);
    auto* note = song->GetTracks()[1]->GetEventStream()->GetFirstOf<CEventNoteOn>();
    note->SetNoteOffTime(nullptr, INT_MAX);
    note->GetNextOf<CEventNoteOn>()->SetTime(nullptr, INT_MAX, false);

    const SongPtr opened = Load(SongToBytes(*song));
    ASSERT_TRUE(opened);
    for (const CEvent* event = opened->GetConductor()->GetEventStream()->GetFirst();
         event->GetNext(); event = event->GetNext())
        EXPECT_LE(event->GetTick(), event->GetNext()->GetTick());
    bool tooManyTracks = false, karaoke = false;
    CSong again({}, nullptr);
    EXPECT_TRUE(ImportMidiFile(SaveSongAsMidiFile(*opened, tooManyTracks), again, nullptr, karaoke))
        << GetLastWarning().text;
}

// Damage anywhere gives a message or a song that can be used, saved and closed.
TEST(SongFile, SurvivesDamage)
{
    const Bytes bytes = SongToBytes(*MakeSongWithLines());
    std::string error;
    EXPECT_FALSE(Load({}, &error));
    EXPECT_EQ(error, "The file is empty.");
    for (std::size_t length = 1; length < bytes.size(); length += 1 + length / 40)
        Load(Bytes(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)));

    std::mt19937 random(1);
    for (int i = 0; i < 600; ++i) {
        SCOPED_TRACE(i);
        Bytes damaged = bytes;
        for (unsigned n = 1 + random() % 3; n; --n)
            damaged[random() % damaged.size()] = static_cast<std::uint8_t>(random());
        if (SongPtr song = Load(damaged))
            UseSong(*song);
    }
}

}
