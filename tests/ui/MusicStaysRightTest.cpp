// Asks whether the music is still right after each command for a whole song: what sounds is held against
// what must sound, which is worked out here from what sounded before.
//
//     MUSIC_FOLDER=folder-or-file ui_tests --gtest_filter=MusicStaysRight.*      with other pieces

#include "app/BVDocManager.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Score.h"
#include "engine/transcribe/RhythmStyle.h"
#include "settings/Settings.h"
#include "tests/engine/Performance.h"
#include "tests/ui/Answers.h"
#include "tests/ui/Shell.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <functional>
#include <map>
#include <set>
#include <sstream>
#include <tuple>

using namespace NE;

namespace {

// -- What sounds ------------------------------------------------------------------------------

struct Note
{
    int pitch = 0, attack = 0, release = 0, velocity = 0;
    const CTrack* track = nullptr;
    bool drum = false, unwritten = false;
    int start = 0, end = 0; // ticks of the written note that it belongs to
    int main = 0;           // of a grace note the tick of its main note, else the start
    // Where a command may choose.
    int attackLeeway = 0;
    bool anyRelease = false, anyVelocity = false, mayLack = false;
};
using Sound = std::vector<Note>;

Note Describe(const CEventNoteOn& on, const CTrack& track)
{
    Note note{ on.GetPitch(), on.GetTick(),         on.GetEndTime(),         on.GetVelocity(),
               &track,        track.IsPercussion(), on.GetOwner() != nullptr };
    const CEngraveNote* written = on.GetWrittenNote();
    EXPECT_TRUE(written) << note.pitch << '@' << note.attack << " belongs to no written note";
    EXPECT_GE(note.release, note.attack) << note.pitch << '@' << note.attack;
    if (!written)
        return note;
    const CConductor& conductor = *track.GetConductor();
    note.main = note.start = conductor.LocationToTicks(written->GetLocation());
    note.end = conductor.LocationToTicks(written->GetNotatedEnd());
    if (const CGraceNoteGroups groups(*written->GetTrackMeasure()); groups.IsGraceNote(*written))
        note.main =
            conductor.LocationToTicks(groups.Find(written->GetLocation())->GetEndLocation());
    return note;
}

Sound Listen(const CSong& song)
{
    Sound sound;
    for (const CTrack* track : song.GetTracks())
        for (auto* on = track->GetEventStream()->GetFirstOf<CEventNoteOn>(); on;
             on = on->GetNextOf<CEventNoteOn>())
            sound.push_back(Describe(*on, *track));
    return sound;
}

// The attacks of a MIDI file. An attack is no note when no release follows, or when its key is struck
// again at once, as by two voices in unison.
Sound Listen(const std::string& path)
{
    struct Later
    {
        bool release = false;
        int attack = INT_MAX;
        std::size_t note = 0;
    };
    Sound sound;
    for (const MidiTrack& track : ReadMidiTracks(ReadFile(path)).tracks) {
        std::map<std::pair<int, int>, Later> keys; // by channel and pitch
        for (auto event = track.rbegin(); event != track.rend(); ++event) {
            const int kind = event->status & 0xF0;
            Later& later = keys[{ event->GetChannel(), event->data1 }];
            if (kind == MidiEvent::NoteOn && event->data2) {
                sound.push_back({ event->data1, event->tick, event->tick, event->data2 });
                if (later.attack <= event->tick + 1) // the louder of the two counts
                    sound.back().mayLack = sound.back().anyVelocity =
                        sound[later.note].anyVelocity = true;
                sound.back().mayLack |= !later.release;
                later.attack = event->tick;
                later.note = sound.size() - 1;
            } else if (kind == MidiEvent::NoteOn || kind == MidiEvent::NoteOff) {
                later.release = true;
            }
        }
    }
    return sound;
}

// Returns the first few notes that are lost or added. A note that was changed is both.
std::string Compare(Sound expected, const Sound& heard)
{
    std::multimap<std::pair<int, int>, const Note*> left;
    for (const Note& note : heard)
        left.emplace(std::pair(note.pitch, note.attack), &note);
    const auto getFreedom = [](const Note& note) {
        return std::tuple(note.mayLack, note.attackLeeway, note.anyRelease, note.anyVelocity);
    };
    std::stable_sort(expected.begin(), expected.end(),
                     [&](const Note& a, const Note& b) { return getFreedom(a) < getFreedom(b); });
    constexpr int Told = 4;
    std::ostringstream text;
    const auto tell = [&](const char* what, const Note& note, int& count) {
        if (count++ < Told)
            text << what << note.pitch << '@' << note.attack << '-' << note.release << ' ';
    };
    int lost = 0, added = 0;
    for (const Note& note : expected) {
        const auto last = left.upper_bound({ note.pitch, note.attack + note.attackLeeway });
        const auto found =
            std::find_if(left.lower_bound({ note.pitch, note.attack - note.attackLeeway }), last,
                         [&](const auto& other) {
                             return (note.anyRelease || other.second->release == note.release) &&
                                    (note.anyVelocity || other.second->velocity == note.velocity);
                         });
        if (found != last)
            left.erase(found);
        else if (!note.mayLack)
            tell("lost ", note, lost);
    }
    for (const auto& [key, note] : left)
        tell("added ", *note, added);
    if (lost + added)
        text << '(' << lost << " lost, " << added << " added)";
    return text.str();
}

// -- What must sound --------------------------------------------------------------------------

Sound Transposed(Sound sound, int semitones)
{
    for (Note& note : sound)
        note.pitch += note.drum ? 0 : semitones;
    return sound;
}

Sound WithStaffTwice(const Sound& sound, const CTrack* staff)
{
    Sound twice = sound;
    std::copy_if(sound.begin(), sound.end(), std::back_inserter(twice),
                 [&](const Note& note) { return note.track == staff; });
    return twice;
}

// One staff has one note of a pitch at a time: notes in unison become one, and a note ends before its
// key is struck again.
Sound Merged(Sound sound, const std::vector<CTrack*>& staves)
{
    std::stable_sort(sound.begin(), sound.end(),
                     [](const Note& a, const Note& b) { return a.attack < b.attack; });
    std::map<int, std::pair<Note*, int>> held; // of each pitch the last note, and until when
    for (Note& note : sound) {
        if (!std::count(staves.begin(), staves.end(), note.track))
            continue;
        auto& [before, until] = held[note.pitch];
        if (before && (until > note.attack || before->attack == note.attack))
            before->anyRelease = note.anyRelease = true;
        if (before && before->attack == note.attack)
            before->anyVelocity = note.anyVelocity = note.mayLack = true;
        before = &note;
        until = std::max(until, note.release);
    }
    return sound;
}

// Adds the music that is written from one tick to another, as it sounds when it begins at a third. A
// note that is held into it is struck anew, and one that is held beyond it may be cut short.
void AddStretch(Sound& result, const Sound& sound, int from, int to, int at)
{
    for (Note note : sound) {
        const bool leadsIn = note.start < from && note.main == from;
        if (note.start >= to || (note.end <= from && !leadsIn))
            continue;
        const bool cutBefore = note.start < from && !leadsIn;
        // A further stroke goes with that part of its note in which it is played.
        if (note.unwritten &&
            ((cutBefore && note.attack < from) || (note.end > to && note.attack >= to)))
            continue;
        if (cutBefore && !note.unwritten)
            note.attack = from;
        note.anyRelease |= cutBefore || note.end > to || note.attack + at < from;
        // A key that is held for measures beyond its note is let go with what is played there.
        note.anyRelease |= note.release > note.end + 4 * CSlice::Whole;
        // Grace notes at a seam go with their main note, or stay where they are played.
        if (leadsIn || (note.main == to && note.start < to))
            note.mayLack = note.anyRelease = true;
        if (leadsIn)
            note.attackLeeway = 480;
        note.attack = std::max(note.attack + at - from, 0);
        note.release += at - from;
        result.push_back(note);
    }
}

constexpr int Forever = 1 << 29;

Sound WithoutStretch(const Sound& sound, int from, int to)
{
    Sound result;
    AddStretch(result, sound, 0, from, 0);
    AddStretch(result, sound, to, Forever, from);
    return result;
}

Sound WithStretchTwice(const Sound& sound, int from, int to)
{
    Sound result;
    AddStretch(result, sound, 0, to, 0);
    AddStretch(result, sound, from, Forever, to);
    return result;
}

// -- The commands -----------------------------------------------------------------------------

class MusicStaysRight : public Shell
{
protected:
    CBVView& View() { return *app->GetActiveScoreView(); }
    CSong& Song() { return *View().GetSong(); }
    CConductor& Conductor() { return *Song().GetConductor(); }
    int TickOf(int measure) { return Conductor().LocationToTicks(CLocation(measure)); }

    // Gives each command to the piece as it was opened, and then all of them one after the other.
    void TryPiece(const std::string& path)
    {
        m_piece = path;
        CBVDoc* document = Open(path);
        if (!document)
            return ExpectDamaged(path);
        if (!path.ends_with(".qsf") && std::filesystem::file_size(path))
            ExpectNotesOfFile(path);
        m_sound = Listen(Song());
        ExpectSavedSongOpens("opening");
        ExpectShowingAndPlayingChangeNothing();
        for (const bool undoes : { true, false }) {
            m_undoes = undoes;
            GiveAllCommands();
        }
        answer = IDNO;
        app->GetMainFrame()->SendCommand("CloseWindow");
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        answer = IDYES;
    }

private:
    void GiveAllCommands()
    {
        if (Staves().empty())
            return;
        ChangeMeter();
        const int measures = Conductor().GetMeasureCount();
        for (const int measure :
             std::set<int, std::greater<>>{ 0, 1, measures / 3, measures / 2, measures - 1 })
            RemoveMeasure(measure);
        Split("SplitMelodyAndAccompaniment", false, "This staff has only a melody");
        for (const auto& style : CRhythmStyleOptions::GetStyles())
            Retranscribe(style.name);
        Merge();
        Split("SplitHands", false, nullptr);
        Split("SplitDrums", true, "This staff has only one drum");
        Clone();
        Transpose();
        ExportWithRepeat();
    }

    void ChangeMeter()
    {
        const CMeterDef meter(Conductor().GetMeter(0).GetMeasureLength() == 1440 ? 2 : 3, 4);
        if (Conductor().GetEndTick() >= meter.GetMeasureLength())
            Give("another meter", m_sound, "would be divided by a barline",
                 Edit([&](CUndoManager* undo) {
                     Conductor().ChangeMeter(undo, 0, Conductor().GetMeasureCount() - 1, meter);
                 }));
    }

    void RemoveMeasure(int index)
    {
        if (index < Conductor().GetMeasureCount() && Conductor().GetMeasureCount() > 1)
            Give("removing measure " + std::to_string(index + 1),
                 WithoutStretch(m_sound, TickOf(index), TickOf(index + 1)), nullptr,
                 Edit([&](CUndoManager* undo) { Conductor().DeleteMeasures(undo, index, 1); }));
    }

    void Transpose()
    {
        Give("transposing", Transposed(m_sound, 2), "would leave the range",
             Edit([&](CUndoManager* undo) {
                 Song().TransposeAllTracks(undo, 2, 0, Conductor().GetMeasureCount() - 1);
             }));
    }

    void Retranscribe(const std::string& style)
    {
        const std::string usual = Setting::RhythmStyle;
        Setting::RhythmStyle.Set(style);
        Give("re-transcribing as " + style, m_sound, nullptr,
             Command("ReTranscribe", Staves(), true));
        Setting::RhythmStyle.Set(usual);
    }

    void Split(const char* command, bool drums, const char* goodReason)
    {
        if (CTrack* staff = FindBusiestStaff(drums))
            Give(command, m_sound, goodReason, Command(command, { staff }, false));
    }

    void Clone()
    {
        for (const bool drums : { false, true })
            if (CTrack* staff = FindBusiestStaff(drums))
                Give("cloning", WithStaffTwice(m_sound, staff), nullptr,
                     Command("CloneStaff", { staff }, false));
    }

    // The first staves that follow each other and have pitches, up to four.
    void Merge()
    {
        const auto isDrums = [](const CTrack* staff) { return staff->IsPercussion(); };
        std::vector<CTrack*> staves = Staves();
        staves.erase(staves.begin(), std::find_if_not(staves.begin(), staves.end(), isDrums));
        staves.erase(std::find_if(staves.begin(), staves.end(), isDrums), staves.end());
        staves.resize(std::min<std::size_t>(staves.size(), 4));
        if (staves.size() > 1)
            Give("merging", Merged(m_sound, staves), nullptr, Command("MergeStaves", staves, true));
    }

    void ExportWithRepeat()
    {
        if (Conductor().FindNextRepeatEnd(0))
            return; // a song file with repeats of its own
        const int first = Conductor().GetMeasureCount() / 3,
                  last = Conductor().GetMeasureCount() / 2;
        Sound expected = WithStretchTwice(m_sound, TickOf(first), TickOf(last + 1));
        for (Note& note : expected)
            note.anyRelease = true;
        Give("repeating", m_sound, nullptr, Edit([&](CUndoManager* undo) {
                 Conductor().GetConductorMeasure(first)->SetRepeatStart(undo, true);
                 Conductor().GetConductorMeasure(last)->SetRepeatEnd(undo, true);
             }),
             [&] {
                 static_cast<CBVDocManager*>(app->GetDocManager())
                     ->SetSaveOptions({ .writeRepeats = true });
                 if (View().GetSongDocument()->OnSaveDocument(Path("export.mid")))
                     Expect("exporting", Compare(expected, Listen(Path("export.mid"))));
                 else
                     Expect("exporting", "refused: " + messages);
             });
    }

    // -- Giving one ---------------------------------------------------------------------------

    using Action = std::function<void()>;

    Action Edit(std::function<void(CUndoManager*)> work)
    {
        return [this, work] { View().Edit("Edit", work); };
    }

    Action Command(const char* name, std::vector<CTrack*> staves, bool asks)
    {
        return [=, this] {
            View().GetRegion().SetStaves(*staves.front(), *staves.back());
            if (asks)
                WhenAsked([](QDialog& dialog) { dialog.accept(); });
            View().SendCommand(name);
        };
    }

    // A command may be refused only for the good reason, which lies in the music.
    void Give(const std::string& what, Sound expected, const char* goodReason,
              const Action& command, const Action& afterwards = {})
    {
        CUndoManager& undo = *Song().GetUndoManager();
        const CUndoTransaction* before = undo.GetUndoCandidate();
        messages.clear();
        command();
        Song().FinishEdit();
        if (undo.GetUndoCandidate() == before) {
            const std::string reason = messages + Status();
            if (!goodReason || reason.find(goodReason) == reason.npos)
                Expect(what, "refused: " + reason);
            return;
        }
        Sound heard = Listen(Song());
        Expect(what, Compare(std::move(expected), heard));
        std::swap(m_sound, heard);
        ExpectSavedSongOpens(what);
        if (afterwards)
            afterwards();
        if (m_undoes) {
            View().SendCommand("Undo");
            m_sound = Listen(Song());
            Expect("undoing " + what, Compare(heard, m_sound));
        }
    }

    std::vector<CTrack*> Staves()
    {
        std::vector<CTrack*> staves;
        for (const CStaffDescription* staff : View().GetStaffArrangement()->GetStaves())
            if (!staff->IsHidden() && !staff->IsConductor())
                staves.push_back(staff->GetTrack());
        return staves;
    }

    CTrack* FindBusiestStaff(bool drums)
    {
        CTrack* busiest = nullptr;
        std::ptrdiff_t most = 0;
        for (CTrack* staff : Staves()) {
            const auto notes = std::count_if(m_sound.begin(), m_sound.end(), [&](const Note& note) {
                return note.track == staff && note.drum == drums;
            });
            if (notes > most)
                std::tie(busiest, most) = std::pair(staff, notes);
        }
        return busiest;
    }

    // -- What must hold -----------------------------------------------------------------------

    void Expect(const std::string& after, const std::string& fault)
    {
        if (!fault.empty())
            ADD_FAILURE() << m_piece << ", " << after << (m_undoes ? "" : " in turn") << ": "
                          << fault;
    }

    void ExpectDamaged(const std::string& path)
    {
        EXPECT_THROW(ReadMidiTracks(ReadFile(path)), CNotationException)
            << path << ": " << messages;
    }

    // The song may begin sooner or later than the file, so the times are left aside.
    void ExpectNotesOfFile(const std::string& path)
    {
        Sound inFile = Listen(path), inSong = Listen(Song());
        for (Sound* sound : { &inFile, &inSong })
            for (Note& note : *sound)
                note.attack = note.release = 0;
        Expect("opening", Compare(inFile, inSong));
    }

    void ExpectSavedSongOpens(const std::string& after)
    {
        const std::vector<std::uint8_t> bytes = SongToBytes(Song());
        std::string error;
        const SongPtr saved = LoadFromMemory(bytes.data(), bytes.size(), {}, nullptr, error);
        if (!saved)
            return Expect(after, "the saved song does not open: " + error);
        Expect(after + " and opening again", Compare(m_sound, Listen(*saved)));
        if (SongToBytes(*saved) != bytes)
            Expect(after, "the saved song is mended when it is opened");
        for (CTrack* track : saved->GetTracks())
            for (int i = 0; i < track->GetMeasureCount(); ++i)
                try {
                    if (CTrackMeasure* measure = track->FindTrackMeasure(i))
                        measure->ValidateNotes();
                } catch (const CNotationException& fault) {
                    return Expect(after, "measure " + std::to_string(i + 1) + ": " + fault.what());
                }
    }

    void ExpectShowingAndPlayingChangeNothing()
    {
        const std::vector<std::uint8_t> bytes = SongToBytes(Song());
        View().GetScore()->LayOutAll();
        for (const char* command : { "StartOrEndPlayback", "StopPlayback" }) {
            EXPECT_TRUE(app->GetMainFrame()->SendCommand(command));
            QCoreApplication::processEvents();
        }
        if (SongToBytes(Song()) != bytes)
            Expect("laying out and playing", "the song has changed");
    }

    std::string m_piece;
    Sound m_sound; // of the song as it is
    bool m_undoes = true;
};

std::set<std::string> FindPieces(const std::filesystem::path& place)
{
    if (!std::filesystem::is_directory(place))
        return { place };
    std::set<std::string> pieces;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(place)) {
        const QString ending = QString::fromStdString(entry.path().extension()).toLower();
        if (QStringList{ ".mid", ".midi", ".kar", ".rmi", ".qsf" }.contains(ending))
            pieces.insert(entry.path());
    }
    return pieces;
}

struct Piece
{
    const char* name;
    std::vector<std::string> tracks;
    int beats = 4;
};

// Each has something that a command once got wrong.
const Piece OwnPieces[] = {
    { "keys struck twice.mid",
      { "48@3-950 72@7-440 76@470-482 76@487-930 43@965-1900 74@968-1400 72@1447-1900 "
        "67@1908-1918 67@1923-2860 48@1925-3800 79@2870-2882 79@2886-4300 48@3845-5700" } },
    { "a trill in a run.mid",
      { "67@0-240 66@240-272 67@272-304 66@304-336 67@336-368 66@368-400 64@400-440 66@440-480 "
        "67@480-720 79@780-840 81@840-900 79@900-960 72@960-1920 74@1920-3840",
        "48@0-960 55@960-2400 43@2400-3840" } },
    { "grace notes behind a run.mid",
      { "72@0-1440 60@1440-1480 62@1480-1520 64@1520-1560 65@1560-1600 67@1600-1640 69@1640-1680 "
        "71@1680-1720 72@1720-1760 74@1760-1800 76@1800-1840 77@1840-1880 79@1880-1899 "
        "77@1899-1905 79@1906-1912 81@1912-1919 79@1920-2280 77@2280-2400 84@2400-3840" } },
    { "grace notes without room.mid",
      { "72@0-1360 71@1360-1376 69@1376-1392 67@1393-1409 65@1409-1425 64@1425-1440 62@1440-2880 "
        "50@1600-1680 48@1680-2080 53@2080-2160 52@2160-2880 74@2880-3840" },
      3 },
    { "grace notes before barlines.mid",
      { "60@0-480 64@480-840 65@905-931 67@932-959 69@960-1440 67@1440-1800 71@1865-1891 "
        "74@1892-1919 72@1920-2640 71@2640-2880 72@2880-3840" },
      2 },
    { "a bass under a triplet.mid",
      { "67@0-106 43@0-648 67@240-348 72@360-468 67@480-588 70@600-708 67@720-828 72@960-1066 "
        "67@1200-1344 43@1200-1657 70@1359-1432 72@1440-1548 53@1440-1657 70@1560-1668 "
        "67@1680-1788 46@1680-1897 43@1920-2568 67@2400-3800" } },
    { "one key in both voices.mid",
      { "52@1710-1746 76@1711-1742 69@1715-1746 45@1742-1793 69@1826-1902 77@1835-1878 "
        "41@1841-1883 75@1885-1922" } },
    { "a grace note before the last measure.mid",
      { "72@0-1440 74@1440-2880 76@2880-4320 77@4320-5640 80@5640-5732 80@5732-5758 81@5760-6240" },
      3 },
    { "a stroke before a tremolo.mid",
      { "72@3-950 74@965-1890 60@1903-1917 60@1922-1975 60@1984-2035 60@2046-2095 "
        "60@2102-2155 60@2164-2215 60@2226-2275 60@2282-2335 60@2344-2395 60@2406-2455 "
        "60@2462-2515 60@2524-2575 60@2586-2635 60@2642-2695 60@2704-2755 60@2766-2815 "
        "60@2822-2875 72@2887-3830" } },
    { "a turn beside another staff.mid",
      { "70@0-30 45@0-240 42@0-240 38@0-240 68@30-60 67@60-90 68@90-480 41@240-1200",
        "46@34-102 47@171-240" } },
    { "a trill under a held note.mid",
      { "48@1440-1488 49@1488-1536 48@1536-1584 49@1584-1632 48@1632-1680 44@1680-1720",
        "71@1200-3120 68@1626-1652 67@1653-1679 65@1680-2160" } },
    { "a grace note above a long chord.mid",
      { "54@1440-1680 63@1488-1536 65@1536-1584 63@1584-1632",
        "65@1200-1296 65@1296-1488 68@1296-2160 42@1440-1450 66@1440-1920 65@1488-1584 "
        "64@1760-1800 44@1760-2080" } },
    { "one key in two voices of a trill.mid",
      { "69@3450-3480 70@4560-4608 72@4608-4656 70@4656-4704 72@4704-4752 70@4752-4800 "
        "72@4800-4848 70@4848-4896 72@4896-4944 70@4944-4992 72@4992-5040 70@5040-5088 "
        "72@5088-5136 70@5424-5472",
        "72@3450-3840 72@4800-5040 59@5040-5280 76@5370-5760 41@16560-16620" } },
    { "a late last note.mid", { "60@0-950 64@965-1900 67@1925-3700 55@1930-3800 72@3822-3838" } },
};

TEST_F(MusicStaysRight, AfterEveryCommandForTheWholeSong)
{
    for (const auto& piece : OwnPieces) {
        Performance performance(piece.tracks, piece.beats);
        std::vector<MidiTrack> tracks{ performance.conductor };
        for (const std::string& notes : piece.tracks)
            tracks.push_back(performance.Track(notes));
        performance.channel = 9;
        tracks.push_back(performance.Track("36@0-100 38@462-475 38@481-580 42@960-1060"));
        const auto file = WriteMidiTracks(std::move(tracks));
        WriteFile(Path(piece.name), file.data(), file.size());
    }
    const char* const place = std::getenv("MUSIC_FOLDER");
    for (const std::string& piece : FindPieces(place ? place : Path("")))
        TryPiece(piece);
}

}
