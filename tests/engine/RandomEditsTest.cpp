// A song in the hands of somebody who tries everything: random edits, some of which are refused, mixed
// with printing, pasting, undo and redo, while two windows show the song. After each step the song's
// bytes must be those that belong to this place in its history, and both windows must show what a new
// one would show of the saved song.
//
// Tests run a few short ones. Longer ones, also on files:
//
//     RANDOM_EDITS="FIRST-SEED LAST-SEED STEPS [FILE.mid]..." engine_tests --gtest_filter=RandomEdits.*
//
// "3,7,8" or "3," instead of a number of steps does only those: each does the same when others are left out.
#include "engine/engrave/NoteEdits.h"
#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/Tuplets.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveCrescendo.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveTempo.h"
#include "engine/layout/NewSongPages.h"
#include "engine/layout/Page.h"
#include "engine/layout/System.h"
#include "engine/model/Clipboard.h"
#include "engine/model/EditSong.h"
#include "engine/model/SongFile.h"
#include "engine/model/events/StartControllers.h"
#include "engine/model/parts/PaperSize.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/TrackSplits.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/core/File.h"
#include "tests/engine/Music.h"
#include "tests/engine/Performance.h"

#include <cstdlib>
#include <fstream>
#include <functional>
#include <numeric>
#include <random>
#include <sstream>

#include <gtest/gtest.h>

using namespace NE;

namespace {

using Bytes = std::vector<std::uint8_t>;

// ---- The edits ----------------------------------------------------------------------------------

class CRandomEdits
{
public:
    CRandomEdits(CSong& song, unsigned seed) : m_song(song), m_random(seed) {}

    void Seed(unsigned seed) { m_random.seed(seed); }
    int Pick(int count) { return count > 0 ? static_cast<int>(m_random() % count) : 0; }
    bool Chance(int percent) { return Pick(100) < percent; }

    struct Kind
    {
        const char* name;
        void (CRandomEdits::*run)(CUndoManager* undo);
    };
    static const std::vector<Kind> Kinds;

    void Run(CUndoManager* undo, const Kind& kind)
    {
        m_track = m_song.GetTracks()[1 + Pick(static_cast<int>(m_song.GetTracks().Size()) - 1)];
        m_measure = Pick(Conductor().GetMeasureCount());
        m_last = std::min(m_measure + Pick(3), Conductor().GetMeasureCount() - 1);
        (this->*kind.run)(undo);
    }

private:
    CConductor& Conductor() { return *m_song.GetConductor(); }
    CLocation Place(int grid = 240)
    {
        const int length = Conductor().GetMeter(m_measure).GetMeasureLength();
        return CLocation(m_measure, grid * Pick(length / grid));
    }
    CLocation From() { return CLocation(m_measure); }
    CLocation To() { return CLocation(m_last + 1); }
    CMeterDef Meter()
    {
        static const CMeterDef meters[] = { { 2, 4 }, { 3, 4 }, { 4, 4 },
                                            { 5, 4 }, { 6, 8 }, { 3, 8 } };
        return meters[Pick(std::size(meters))];
    }
    CEngraveNote* Note()
    {
        const auto notes = CollectNotesInRange(*m_track, From(), To());
        return notes.empty() ? nullptr : notes[Pick(static_cast<int>(notes.size()))];
    }
    template <class Work>
    void WithNote(Work work)
    {
        if (CEngraveNote* note = Note())
            work(*note);
    }

    // Notes
    void AddNote(CUndoManager* undo)
    {
        static const int lengths[] = { 120, 240, 480, 720, 960, 1920, 2880, 160, 320, 60 };
        const int length = lengths[Pick(std::size(lengths))];
        const bool triplet = length % 60 != 0 || length == 160;
        const CLocation start = Place(triplet ? 160 : 120);
        m_track->AddNote(undo, { .start = start,
                                 .duration = length,
                                 .pitch = 48 + Pick(36),
                                 .voice = Pick(3),
                                 .tupletKind = triplet ? 3 : 0 });
    }
    void DeleteNote(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) { note.GetFirstPieceOfEvent()->DeleteNote(undo); });
    }
    void SetPitch(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) { note.SetPitch(undo, note.GetPitch() + Pick(25) - 12); });
    }
    void SetDuration(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) {
            note.GetFirstPieceOfEvent()->SetNotatedDuration(
                undo, 120 * (1 + Pick(12)), static_cast<CEngraveNote::Release>(Pick(3)));
        });
    }
    void DoubleValues(CUndoManager* undo)
    {
        for (CEngraveNote* note : CollectNotesInRange(*m_track, From(), To()))
            note->GetFirstPieceOfEvent()->SetNotatedDuration(
                undo, note->GetNotatedDurationTicks(false) * 2, CEngraveNote::Release::Follow);
    }
    void MoveNote(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) {
            note.GetFirstPieceOfEvent()->ReplaceAtNewStart(undo, Place(120), {});
        });
    }
    // The notes of some chords, as a user selects them.
    std::vector<CEngraveNote*> SomeNotes()
    {
        std::vector<CEngraveNote*> notes = CollectNotesInRange(*m_track, From(), To());
        std::erase_if(notes, [](const CEngraveNote* note) { return !note->IsAttack(); });
        const std::size_t first = Pick(static_cast<int>(notes.size()));
        const std::size_t count = 1 + Pick(6);
        return { notes.begin() + first, notes.begin() + std::min(first + count, notes.size()) };
    }
    void StepNotes(CUndoManager* undo)
    {
        const bool later = Chance(50), withEnd = Chance(50);
        const auto step = [&](CEngraveNote& note) -> CEngraveNote& {
            const auto to = AdvanceLocToNextOrPrevAttackOrRelease(
                *note.GetTrack(), note.GetLocation(), 60, note.GetVoice(), later);
            return to ? MoveWrittenStart(undo, note, *to, withEnd) : note;
        };
        ChangeNoteTimes(undo, SomeNotes(), later ? NoteOrder::FromLast : NoteOrder::FromFirst,
                        step);
    }
    void SetLengths(CUndoManager* undo)
    {
        const int length = 60 << Pick(6);
        ChangeNoteTimes(undo, SomeNotes(), NoteOrder::FromFirst,
                        [&](CEngraveNote& note) -> CEngraveNote& {
                            SetWrittenLength(undo, note, length);
                            return note;
                        });
    }
    void SetVoice(CUndoManager* undo) { SetVoiceOfNotes(undo, SomeNotes(), Pick(3)); }
    void ToOtherStaff(CUndoManager* undo)
    {
        CTrack* other =
            m_song.GetTracks()[1 + Pick(static_cast<int>(m_song.GetTracks().Size()) - 1)];
        if (other != m_track)
            MoveNotesToTrack(undo, SomeNotes(), *other, Chance(50));
    }
    void JoinInChord(CUndoManager* undo)
    {
        const auto notes = SomeNotes();
        if (!notes.empty())
            MakeChord(undo, notes, notes.front()->GetLocation());
    }
    void SetPlayedTimes(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) {
            const int attack = std::max(0, note.GetAttackTick() + Pick(41) - 20);
            note.SetAttackTick(undo, attack);
            note.SetReleaseTick(undo, attack + 60 + Pick(960));
        });
    }
    void SetNoteHead(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) {
            note.SetNoteHeadShape(undo, Chance(50) ? 120 : 0);
            note.SetCourtesyAccidental(undo, Chance(50));
        });
    }
    void MarkNote(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) {
            CTrackMeasureSlice* slice = note.GetFirstPieceOfEvent()->GetSlice();
            slice->MakeVoice(undo, note.GetVoice())->MakeArticulation(undo);
        });
    }
    void AddOrnament(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) {
            MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(
                undo, *m_track, note.GetFirstPieceOfEvent()->GetLocation(),
                { .type = CEngraveOrnament::Trill + Pick(CEngraveOrnament::TremoloBetweenChords -
                                                         CEngraveOrnament::Trill + 1),
                  .resolution = 15 << Pick(4),
                  .lowerVoice = note.GetVoice() == LowerVoice });
        });
    }
    void WithOrnament(CUndoManager* undo,
                      void (CRandomEdits::*work)(CUndoManager*, CEngraveNote&, CEngraveOrnament&))
    {
        for (CEngraveNote* note : CollectNotesInRange(*m_track, From(), To()))
            if (auto* ornament = FindEngraveOrnamentAt(*m_track, note->GetLocation(), false,
                                                       nullptr, note->GetVoice());
                ornament && Chance(50) &&
                (ornament->SpanIncludesEnd() ||
                 ornament->GetStartLocation() == note->GetLocation())) // what is shown
                return (this->*work)(undo, *note, *ornament);
    }
    void WriteOrnamentPlain(CUndoManager* undo) { WithOrnament(undo, &CRandomEdits::WritePlain); }
    void WritePlain(CUndoManager* undo, CEngraveNote&, CEngraveOrnament& ornament)
    {
        ornament.ConvertToNotes(undo);
    }
    void DeleteOrnamentedNote(CUndoManager* undo)
    {
        WithOrnament(undo, &CRandomEdits::DeleteWithOrnament);
    }
    void DeleteWithOrnament(CUndoManager* undo, CEngraveNote& note, CEngraveOrnament& ornament)
    {
        ornament.DeleteWrittenNote(undo, note);
    }
    void AddGraceNotes(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& any) {
            const CEngraveNote& note = *any.GetFirstPieceOfEvent();
            CLocation start = note.GetLocation(), end = note.GetNotatedEnd();
            const bool onBeat =
                m_track->RoundToNotatableEnd(start, CLocation(start.measure + 1)) > end;
            if (ValidateGraceNoteSpan(*m_track, undo, onBeat, start, end))
                CreateGraceNoteGroup(*m_track, undo, start, end, onBeat,
                                     CEngraveGraceNoteGroup::AutomaticStem, Chance(50));
        });
    }
    void MoveGraceNotes(CUndoManager* undo)
    {
        for (auto* slice = m_track->GetTrackMeasure(m_measure)->GetFirstSlice(); slice;
             slice = slice->GetNext())
            if (auto* group = slice->FindGraceNoteGroup())
                return group->ConvertType(undo, !group->IsOnBeat());
    }
    void RemoveOrnaments(CUndoManager* undo)
    {
        RemoveEngraveOrnamentsInRange(*m_track, undo, From(), To(), false, true, false);
    }
    void SplitNotes(CUndoManager* undo) { m_track->SplitNotesAt(undo, Place(480)); }
    void MakeTuplet(CUndoManager* undo)
    {
        const CLocation start = Place(480);
        CLocation end = start;
        end.AddUnits(480, Conductor().GetMeter(m_measure));
        ConvertToTuplet(
            *m_track, undo,
            { .measure = m_measure, .start = start, .end = end, .count = 3, .voice = SingleVoice });
    }
    void SetVoices(CUndoManager* undo)
    {
        SetVoiceOfRange(*m_track, undo, From(), To(), 55 + Pick(20), Pick(3), Chance(50));
    }
    void AdjustLengths(CUndoManager* undo)
    {
        AdjustNotatedLengthsInRange(*m_track, undo, From(), To(), AnyVoice,
                                    { Chance(50), Chance(50), 240 });
    }
    void RemoveSoftNotes(CUndoManager* undo)
    {
        RemoveInaudibleNotes(*m_track, undo, From(), To(), 60, {});
    }
    void Transpose(CUndoManager* undo)
    {
        m_track->Transpose(undo, Pick(13) - 6, m_measure, m_last);
    }
    void Transcribe(CUndoManager* undo)
    {
        CRhythmStyleOptions options("Standard");
        options.splitVoices = Chance(50);
        RetranscribeRange(undo, options, *m_track, From(), To());
    }

    // Ranges
    void ClearRange(CUndoManager* undo)
    {
        m_track->ClearRange(undo, { EventSelection::All }, Place(480), To());
    }
    void CopyRange(CUndoManager* undo)
    {
        CTrack* source =
            m_song.GetTracks()[1 + Pick(static_cast<int>(m_song.GetTracks().Size()) - 1)];
        CTrack::RangeCopy range;
        range.events.kind = EventSelection::All;
        range.from = From();
        range.to = To();
        m_measure = Pick(Conductor().GetMeasureCount());
        range.destination = CLocation(m_measure);
        m_track->ClearRange(undo, range.events, range.destination,
                            CLocation(m_measure + range.to.measure - range.from.measure));
        m_track->CopyRangeFrom(undo, *source, range);
    }
    CClipboard::Range Selection()
    {
        CClipboard::Range range{ Place(480), To(), Chance(10), m_track, m_track };
        if (Chance(30))
            range.start = From();
        if (Chance(30))
            range.end = CLocation(m_last, 480 * (1 + Pick(3)));
        return range;
    }
    void Cut(CUndoManager*)
    {
        const auto range = Selection();
        if (range.start < range.end)
            m_clipboard.CutRange(m_song, *m_song.GetCurrentStaffArrangement(), range);
    }
    void Copy(CUndoManager*)
    {
        const auto range = Selection();
        if (range.start < range.end)
            m_clipboard.CopyRange(m_song, *m_song.GetCurrentStaffArrangement(), range);
    }
    void Paste(CUndoManager*)
    {
        m_clipboard.Paste(m_song, *m_song.GetCurrentStaffArrangement(), Selection());
    }

    // Measures
    void InsertMeasures(CUndoManager* undo)
    {
        const CMeterDef meter = Meter();
        Conductor().InsertMeasures(
            undo, { .meter = meter, .grouping = meter, .index = m_measure, .count = 1 + Pick(2) });
    }
    void DeleteMeasures(CUndoManager* undo)
    {
        if (Conductor().GetMeasureCount() > 6)
            Conductor().DeleteMeasures(undo, m_measure, m_last - m_measure + 1);
    }
    void AppendMeasures(CUndoManager* undo) { Conductor().AppendMeasures(undo, 1 + Pick(2)); }
    void ChangeMeter(CUndoManager* undo)
    {
        Conductor().ChangeMeter(undo, m_measure, m_last, Meter());
    }
    void SplitMeasure(CUndoManager* undo)
    {
        Conductor().SplitMeasure(undo, m_measure, CSlice(480 * (1 + Pick(3))));
    }
    void MergeMeasures(CUndoManager* undo)
    {
        if (m_measure + 1 < Conductor().GetMeasureCount())
            Conductor().MergeMeasures(undo, m_measure, Meter(), 4);
    }
    void SetRepeats(CUndoManager* undo)
    {
        Conductor().GetConductorMeasure(m_measure)->SetRepeatStart(undo, Chance(50));
        Conductor().GetConductorMeasure(m_last)->SetRepeatEnd(undo, Chance(50));
    }
    void SetEnding(CUndoManager*)
    {
        if (Chance(50))
            Conductor().SetEnding(m_measure, 1 + Pick(3), 1 + Pick(2), 0);
        else
            Conductor().RemoveEnding(m_measure);
    }
    void SetTempo(CUndoManager*)
    {
        const int start = Conductor().LocationToTicks(Place());
        Conductor().SetTempoInRange(m_song.GetUndoManager(), 300000 + Pick(500000), start,
                                    start + 960, 10);
    }
    void SetLayoutMark(CUndoManager* undo)
    {
        using Mark = CConductorMeasureLayoutItem;
        static const Mark::Mark marks[] = { Mark::PageBreak, Mark::SystemBreak,
                                            Mark::KeepMeasureWithPrevious,
                                            Mark::KeepSystemWithPrevious };
        Conductor().GetConductorMeasure(m_measure)->SetLayoutMark(
            undo, m_song.GetCurrentStaffArrangement(), marks[Pick(std::size(marks))], Chance(70));
    }

    // What is written around notes
    void SetKey(CUndoManager* undo)
    {
        m_track->SetKeySignatureForMeasures(undo, m_measure, m_last,
                                            CKeyDef::FromFifths(Pick(11) - 5), true, true);
    }
    void SetClef(CUndoManager* undo)
    {
        const ClefCode clef = Chance(50) ? ClefBass : ClefTreble;
        if (Chance(50))
            m_track->SetClefForMeasures(undo, m_measure, m_last, clef);
        else
            m_track->GetTrackMeasure(m_measure)->SetMidMeasureClef(undo, Place(480).slice, clef);
    }
    void SetLyric(CUndoManager* undo)
    {
        WithNote([&](CEngraveNote& note) {
            m_track->MakeMark<CEngraveLyric>(undo, note.GetFirstPieceOfEvent()->GetLocation())
                ->SetText(undo, Chance(80) ? "la-" : "");
        });
    }
    void ShiftLyrics(CUndoManager* undo)
    {
        CLocation from = From(), to = To();
        ShiftLyricsOfVerse(*m_track, undo, Chance(50), from, to, 0);
    }
    void AddSpan(CUndoManager* undo)
    {
        if (Chance(50))
            m_track->AddSpan<CEngraveSlur>(undo, Place(480));
        else
            m_track->AddSpan<CEngraveCrescendo>(undo, Place(480), 300);
    }
    void AddMark(CUndoManager* undo)
    {
        if (Chance(50))
            m_track->MakeMark<CEngraveDynamicMark>(undo, Place(480));
        else
            m_track->MakeMark<CEngraveTempo>(undo, Place(480))->SetText(undo, "Lento");
    }

    // Tracks and parts
    void AddTrack(CUndoManager* undo)
    {
        if (m_song.GetTracks().Size() < 5)
            m_song.GetTracks().AddTrack(undo, true, Chance(50) ? m_track : nullptr);
    }
    void DuplicateTrack(CUndoManager* undo)
    {
        if (m_song.GetTracks().Size() < 5)
            m_song.GetTracks().DuplicateTrack(undo, m_track);
    }
    void DeleteTrack(CUndoManager* undo)
    {
        if (m_song.GetTracks().Size() > 3)
            m_song.GetTracks().DeleteTrack(undo, m_track);
    }
    void SplitMelody(CUndoManager* undo)
    {
        if (m_song.GetTracks().Size() < 5)
            SplitMelodyAndNonMelody(*m_track, undo, Chance(50));
    }
    void HideStaff(CUndoManager* undo)
    {
        CStaffArrangement& part = *m_song.GetCurrentStaffArrangement();
        if (CStaffDescription* staff = part.FindStaffOfTrack(m_track))
            staff->SetHidden(undo, Chance(40));
    }
    void MoveStaves(CUndoManager* undo)
    {
        CStaffArrangement& part = *m_song.GetCurrentStaffArrangement();
        const int count = static_cast<int>(part.GetStaves().Size());
        part.MoveStaffRange(undo, 1 + Pick(count - 1), count - 1, 1 + Pick(count));
    }
    void ChangePart(CUndoManager* undo)
    {
        CListStaffArrangement& parts = m_song.GetStaffArrangements();
        if (parts.Size() < 3)
            m_song.GetCurrentStaffArrangement()->Duplicate(undo, &parts);
        m_song.SetCurrentStaffArrangement(undo, parts[Pick(static_cast<int>(parts.Size()))]);
    }
    void SetOptions(CUndoManager* undo)
    {
        m_song.SetTitle(undo, std::string(Pick(20), 'x'));
        m_song.SetCollapseMultiMeasureRests(undo, Chance(50));
        m_song.SetHideEmptyStaves(undo, Chance(50));
        m_song.SetFirstMeasureNumber(undo, Pick(5));
    }
    void SetFormat(CUndoManager* undo)
    {
        CStaffArrangement& part = *m_song.GetCurrentStaffArrangement();
        CPageSetup page = part.GetPageSetup();
        page.right = static_cast<std::int16_t>(300 + Pick(4) * 250);
        page.bottom = static_cast<std::int16_t>(300 + Pick(4) * 500);
        CSongFontManager& fonts = m_song.GetFonts();
        CFontDescription font = fonts.GetDefaultFontDescription(part);
        font.size = 60 + 10 * Pick(8);
        switch (Pick(6)) {
        case 0: part.SetPageSetup(undo, page); break;
        case 1: part.SetHorizontalSpacing(undo, 80 + Pick(50)); break;
        case 2: part.SetStaffSizes(undo, { static_cast<std::int16_t>(32 + Pick(100)) }); break;
        case 3: part.SetInstrumentNameDisplay(undo, Pick(2)); break;
        case 4: part.SetOrientation(undo, Chance(50) ? Landscape : Portrait); break;
        case 5: part.SetDefaultFontIndex(undo, fonts.FindOrAddFont(font)); break;
        }
    }
    void MoveSystem(CUndoManager* undo)
    {
        CStaffArrangement* part = m_song.GetCurrentStaffArrangement();
        for (int i = m_measure; i <= m_last; ++i) {
            CConductorMeasure& measure = *Conductor().GetConductorMeasure(i);
            measure.SetStretchPercent(undo, part, 80 + Pick(60));
            measure.SetStaffSpan(undo, part, Chance(50) ? 0 : 700 + Pick(600));
            measure.SetSystemOffset(undo, part, Chance(50) ? 0 : Pick(400) - 200);
        }
    }
    void AddBracket(CUndoManager* undo)
    {
        CTrack* last = m_song.GetTracks()[static_cast<int>(m_song.GetTracks().Size()) - 1];
        Conductor().AddEngraveBracket(
            undo, m_track, last, Chance(50) ? CEngraveBracket::Brace : CEngraveBracket::Square);
    }
    void SetViewRange(CUndoManager* undo)
    {
        m_song.SetViewRangeStart(undo, Chance(50) ? 0 : m_measure);
        m_song.SetViewRangeEnd(undo, Chance(70) ? CSong::ToTheEnd : m_last);
    }
    void SetInstrument(CUndoManager* undo)
    {
        m_track->SetName(undo, "Part " + std::to_string(Pick(9)));
        m_track->SetTransposition(undo, Pick(5) - 2);
        SetStartVolume(*m_track, undo, Pick(128));
    }

    CSong& m_song;
    std::mt19937 m_random;
    CClipboard m_clipboard;
    CTrack* m_track = nullptr;
    int m_measure = 0, m_last = 0;
};

const std::vector<CRandomEdits::Kind> CRandomEdits::Kinds = {
#define KIND(name)                                                                                 \
    {                                                                                              \
#name, &CRandomEdits::name                                                                 \
    }
    KIND(AddNote),
    KIND(AddNote),
    KIND(AddNote),
    KIND(DeleteNote),
    KIND(SetPitch),
    KIND(SetDuration),
    KIND(DoubleValues),
    KIND(MoveNote),
    KIND(StepNotes),
    KIND(SetLengths),
    KIND(SetVoice),
    KIND(ToOtherStaff),
    KIND(JoinInChord),
    KIND(SetPlayedTimes),
    KIND(SetNoteHead),
    KIND(MarkNote),
    KIND(AddOrnament),
    KIND(RemoveOrnaments),
    KIND(SplitNotes),
    KIND(MakeTuplet),
    KIND(SetVoices),
    KIND(AdjustLengths),
    KIND(RemoveSoftNotes),
    KIND(Transpose),
    KIND(Transcribe),
    KIND(ClearRange),
    KIND(CopyRange),
    KIND(Cut),
    KIND(Copy),
    KIND(Paste),
    KIND(Paste),
    KIND(InsertMeasures),
    KIND(DeleteMeasures),
    KIND(AppendMeasures),
    KIND(ChangeMeter),
    KIND(SplitMeasure),
    KIND(MergeMeasures),
    KIND(SetRepeats),
    KIND(SetEnding),
    KIND(SetTempo),
    KIND(SetLayoutMark),
    KIND(SetKey),
    KIND(SetClef),
    KIND(SetLyric),
    KIND(ShiftLyrics),
    KIND(AddSpan),
    KIND(AddMark),
    KIND(AddTrack),
    KIND(DuplicateTrack),
    KIND(DeleteTrack),
    KIND(SplitMelody),
    KIND(HideStaff),
    KIND(MoveStaves),
    KIND(ChangePart),
    KIND(SetOptions),
    KIND(SetFormat),
    KIND(MoveSystem),
    KIND(AddBracket),
    KIND(SetViewRange),
    KIND(SetInstrument),
    KIND(AddOrnament),
    KIND(AddOrnament),
    KIND(WriteOrnamentPlain),
    KIND(DeleteOrnamentedNote),
    KIND(AddGraceNotes),
    KIND(AddGraceNotes),
    KIND(MoveGraceNotes),
#undef KIND
};

// ---- The song with its windows ------------------------------------------------------------------

class CSession
{
public:
    CSession(const Bytes& midiFile, unsigned seed)
        : m_song(std::make_unique<CSong>(
              CSongHost{ {}, [this](CSong&, int) { return ShowAfterEdit(); } }, &m_undo)),
          m_edits(*m_song, seed)
    {
        m_song->SetUndoEnabled(false);
        bool karaoke = false;
        CRhythmStyleOptions options("Standard");
        options.splitVoices = true;
        if (!ImportMidiFile(midiFile, *m_song, nullptr, karaoke) ||
            !TranscribeSong(*m_song, options))
            throw CNotationException();
        m_song->SetUndoEnabled(true);
        for (auto& window : m_windows)
            window = std::make_unique<CScore>(*m_song);
        JoinStaves(*m_song);
        Show();
        m_states.push_back(SongToBytes(*m_song));
    }

    // One step. Fails the test when the song or a window is not what it should be.
    void Step(unsigned seed)
    {
        m_edits.Seed(seed);
        if (m_edits.Chance(20))
            Undo();
        else if (m_edits.Chance(20))
            Redo();
        else if (m_edits.Chance(4))
            Forget();
        else
            Edit();
        Check();
    }

    const std::string& GetLog() const { return m_log; }
    int done = 0, refused = 0;

private:
    void Engrave(CScore& score, bool onDemand = false)
    {
        const auto [first, last] = m_song->GetViewRange();
        const auto& hidden = m_song->GetCurrentStaffArrangement()->GetHiddenTypes();
        EngraveSong(score, score.GetMeasuringDC(),
                    { first, last, CEngravingFilter(hidden), nullptr, onDemand });
    }

    void Show()
    {
        Engrave(*m_windows[0]);
        Engrave(*m_windows[1], true);
        m_song->ClearEngravingMarks();
        // One shows pages, the other what its user wants to see.
        static const CLayoutRequest requests[] = {
            { .pageView = true },
            { .windowWidth = 7000, .windowHeight = 5000 },
            { .windowWidth = 5000, .windowHeight = 900 }, // too low for two lines
            { .windowWidth = 7000, .windowHeight = 5000, .pageIndent = 900, .staffDistance = 300 },
            { .windowWidth = 9000, .windowHeight = 9000, .allStavesFirst = true },
            { .windowWidth = 9000, .windowHeight = 5000, .rulerSpacing = 1800 },
        };
        if (m_edits.Chance(30))
            m_requests[1] = requests[m_edits.Pick(std::size(requests))];
        for (std::size_t i = 0; i < std::size(m_windows); ++i) {
            m_requests[i].neededMeasure = m_edits.Pick(m_song->GetConductor()->GetMeasureCount());
            m_requests[i].shownFrom = std::max(m_requests[i].neededMeasure - m_edits.Pick(9), 0);
            m_requests[i].shownIndex = m_edits.Pick(5);
            m_windows[i]->StartLayout(m_requests[i]);
        }
        m_song->GetConductor()->ClearLayoutDirtyFlags();
    }

    // As the program's document does it.
    bool ShowAfterEdit()
    {
        try {
            Show();
            return !std::exchange(m_refuses, false);
        } catch (const CNotationException&) {
            m_log += " [not shown: " + GetLastWarning().text + ']';
            return false;
        }
    }

    void Work(CUndoManager* undo)
    {
        for (int n = 1 + m_edits.Pick(3); n > 0; --n) {
            const auto& kind = CRandomEdits::Kinds[m_edits.Pick(CRandomEdits::Kinds.size())];
            m_log += std::string(" ") + kind.name;
            m_edits.Run(undo, kind);
        }
        if (m_edits.Chance(5))
            Refuse("Not today.");
    }

    void Edit()
    {
        const std::size_t count = m_undo.GetCount();
        const bool redo = m_undo.GetRedoCandidate();
        m_refuses = m_edits.Chance(5);
        m_log += "\nedit";
        const auto refusal = EditSong(*m_song, "Edit", [this](CUndoManager* undo) { Work(undo); });
        m_refuses = false;
        ++(refusal ? refused : done);
        if (refusal) {
            m_log += ": " + GetLastWarning().text;
        } else if (m_undo.GetCount() != count || redo != (m_undo.GetRedoCandidate() != nullptr)) {
            m_states.resize(++m_now);
            m_states.push_back(SongToBytes(*m_song));
            if (m_edits.Chance(15) && m_undo.GetLastCommittedTransaction())
                DoRemainder();
        }
    }

    // More of the same edit, as in very long songs. Refused, it takes the whole edit back.
    void DoRemainder()
    {
        m_log += ", then";
        m_song->LeaveRemainder([this](CUndoManager* undo) {
            Work(undo);
            return false;
        });
        try {
            m_song->FinishEdit();
            m_states.back() = SongToBytes(*m_song);
        } catch (const CNotationException&) {
            m_log += ": " + GetLastWarning().text;
            m_states.pop_back();
            --m_now;
        }
    }

    // The oldest edit, or all that are undone.
    void Forget()
    {
        m_log += "\nforget";
        if (m_edits.Chance(50) || m_now == 0) {
            m_undo.DiscardRedo();
            m_states.resize(m_now + 1);
        } else {
            m_undo.TrimHistory(1);
            m_states.erase(m_states.begin());
            --m_now;
        }
    }

    void Undo()
    {
        if (!m_undo.Undo())
            return;
        m_log += "\nundo";
        --m_now;
        Show();
    }

    void Redo()
    {
        if (!m_undo.Redo())
            return;
        m_log += "\nredo";
        ++m_now;
        Show();
    }

    void Check()
    {
        ASSERT_FALSE(m_undo.IsOpen());
        ASSERT_TRUE(SongToBytes(*m_song) == m_states[m_now]) << "the song is another";
        std::string error;
        const Bytes& saved = m_states[m_now];
        const auto opened = LoadFromMemory(saved.data(), saved.size(), {}, nullptr, error);
        ASSERT_TRUE(opened) << error;
        // Somebody may look at any measure first.
        m_windows[1]->GetVerticalMeasure(m_edits.Pick(m_song->GetConductor()->GetMeasureCount()));
        for (std::size_t i = 0; i < std::size(m_windows) && m_edits.Chance(70); ++i) {
            m_windows[i]->LayOutAll();
            CScore fresh(*opened);
            Engrave(fresh);
            fresh.StartLayout(m_requests[i]);
            fresh.LayOutAll();
            ASSERT_EQ(FirstDifference(LinesOf(*m_windows[i]), LinesOf(fresh)), "")
                << "window " << i << " shows other lines";
            ASSERT_EQ(FirstDifference(TextOf(*m_windows[i]), TextOf(fresh)), "")
                << "window " << i << " shows other notes";
        }
        if (m_edits.Chance(20)) {
            CScore printed(*m_song);
            Engrave(printed);
            printed.StartLayout({ .pageView = true });
            printed.LayOutAll();
        }
        ASSERT_TRUE(SongToBytes(*m_song) == m_states[m_now]) << "printing changed the song";
    }

    static std::string TextOf(const CScore& score)
    {
        for (auto& row : score.GetRows()) // rests are made where somebody looks
            for (int i = score.GetFirstMeasureNumber(); i <= score.GetLastMeasureNumber(); ++i)
                if (CMeasure* measure = score.FindMeasure(&row->GetTrack(), i);
                    measure && !row->IsConductor())
                    measure->UpdateEndClefCell(); // as layout does
        return ToText(score);
    }

    // Where pages and lines begin, and how high they stand.
    static std::string LinesOf(const CScore& score)
    {
        std::ostringstream text;
        for (auto& page : score.GetPages())
            for (auto& system : page->GetSystems()) {
                text << "page " << page->GetIndex() + 1 << ", measures "
                     << system->GetFirstMeasureNumber() + 1 << '-'
                     << system->GetLastMeasureNumber() + 1 << ": " << system->rect.left << ' '
                     << system->measuresWidth << ", staves";
                for (auto& staff : system->GetStaves())
                    if (staff->IsShown())
                        text << ' ' << system->referenceY + staff->top;
                text << "; measures at";
                for (int n = system->GetFirstMeasureNumber(); n <= system->GetLastMeasureNumber();
                     ++n)
                    text << ' ' << system->GetVerticalMeasure(n)->left;
                text << '\n';
            }
        return text.str();
    }

    static std::string FirstDifference(const std::string& shown, const std::string& fresh)
    {
        std::istringstream a(shown), b(fresh);
        for (std::string left, right; a || b;) {
            left.clear();
            right.clear();
            std::getline(a, left);
            std::getline(b, right);
            if (left != right)
                return '\n' + left + "\n" + right;
        }
        return "";
    }

    CUndoManager m_undo;
    std::unique_ptr<CSong> m_song;
    std::unique_ptr<CScore> m_windows[2];
    CRandomEdits m_edits;
    CLayoutRequest m_requests[2] = { { .pageView = true }, { .pageView = true } };
    bool m_refuses = false; // a window, the next edit
    std::vector<Bytes> m_states;
    std::size_t m_now = 0;
    std::string m_log;
};

void RunEdits(const Bytes& midiFile, unsigned seed, const std::vector<int>& steps)
{
    SCOPED_TRACE("seed " + std::to_string(seed));
    CSession session(midiFile, seed);
    for (int step : steps) {
        session.Step(seed * 10000 + step);
        if (testing::Test::HasFatalFailure()) {
            const std::string& log = session.GetLog();
            FAIL() << "step " << step
                   << log.substr(log.size() - std::min<std::size_t>(log.size(), 4500));
        }
    }
    if (std::getenv("RANDOM_EDITS"))
        std::printf("seed %u: %d edits, %d refused%s\n", seed, session.done, session.refused,
                    session.GetLog().c_str());
}

// Two hands: a melody over held notes with a triplet now and then, and broken chords.
Bytes PianoPiece()
{
    std::string melody, chords;
    const auto add = [](std::string& hand, int key, int attack, int release) {
        hand += std::to_string(key) + '@' + std::to_string(attack) + '-' + std::to_string(release) +
                ' ';
    };
    for (int beat = 0; beat < 48; ++beat) {
        const int tick = 480 * beat, key = 72 + beat * 5 % 12;
        const int notes = beat % 7 == 3 ? 3 : 1 + beat % 2;
        for (int i = 0; i < notes; ++i)
            add(melody, key + 2 * i, tick + 480 / notes * i, tick + 480 / notes * (i + 1) - 5);
        if (beat % 4 == 0 && beat % 3)
            add(melody, 60 + beat % 7, tick, tick + 1900);
        for (int i = 0; i < 4; ++i)
            add(chords, 48 + i % 3 * 4 + beat / 4 % 3, tick + 120 * i, tick + 120 * i + 110);
    }
    return Performance({ melody, chords }).File();
}

TEST(RandomEdits, LeaveTheSongAndItsWindowsInOrder)
{
    const char* wanted = std::getenv("RANDOM_EDITS");
    std::istringstream arguments(wanted ? wanted : "1 6 60");
    unsigned first = 0, last = 0;
    std::string wantedSteps;
    arguments >> first >> last >> wantedSteps;
    std::vector<int> steps;
    std::istringstream list(wantedSteps);
    for (std::string step; std::getline(list, step, ',');)
        steps.push_back(std::stoi(step));
    if (wantedSteps.find(',') == wantedSteps.npos) {
        steps.resize(steps[0]);
        std::iota(steps.begin(), steps.end(), 0);
    }
    std::vector<Bytes> pieces;
    for (std::string file; arguments >> file;)
        pieces.push_back(ReadFile(file));
    if (pieces.empty())
        pieces.push_back(PianoPiece());
    for (const Bytes& piece : pieces)
        for (unsigned seed = first; seed <= last && !HasFatalFailure(); ++seed)
            RunEdits(piece, seed, steps);
}

}
