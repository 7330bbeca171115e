#include "tests/engine/FullSong.h"

#include "engine/engrave/EngraveSong.h"
#include "engine/engrave/marks/EngraveAdjustmentBarline.h"
#include "engine/engrave/marks/EngraveArpeggio.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveCrescendo.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveFingering.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveMordent.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngravePedal.h"
#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/engrave/marks/EngraveShape.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveSpelling.h"
#include "engine/engrave/marks/EngraveTempo.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/engrave/marks/EngraveTremelo.h"
#include "engine/engrave/marks/EngraveTrill.h"
#include "engine/engrave/marks/EngraveTurn.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/PickupBeatsOptions.h"
#include "engine/model/events/EventChordName.h"
#include "engine/model/events/EventComment.h"
#include "engine/model/events/EventControlChange.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventKeySig.h"
#include "engine/model/events/EventLyric.h"
#include "engine/model/events/EventMarker.h"
#include "engine/model/events/EventPassThrough.h"
#include "engine/model/events/EventPitchBend.h"
#include "engine/model/events/EventPressure.h"
#include "engine/model/events/EventProgramChange.h"
#include "engine/model/events/EventRPNorNRPN.h"
#include "engine/model/events/EventSysEx.h"
#include "engine/model/events/EventTempo.h"
#include "engine/model/events/NamedSysEx.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMidMeasureClef.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Slur.h"

using namespace NE;

namespace {

void AddEvents(CSong& song, CTrack& track)
{
    CEventStream* stream = track.GetEventStream();
    new CEventPitchBend(nullptr, stream, 10, 0, 70);
    new CEventChordName(nullptr, stream, 20, "Am7");
    (new CEventComment(nullptr, stream, 30))->SetTexts(nullptr, { { "Slower here" } });
    new CEventControlChange(nullptr, stream, 40, 64, 127 << 7);
    new CEventKeySig(nullptr, stream, 50, CKeyDef::FromFifths(-3));
    new CEventLyric(nullptr, stream, 60, "la");
    new CEventMarker(nullptr, stream, 70, "Verse");
    new CEventPassThrough(nullptr, stream, 80, 0x7F, { 1, 2, 3 });
    new CEventPressure(nullptr, stream, 90, CEventPressure::KeyPressure, 60, 99);
    new CEventProgramChange(nullptr, stream, 100, 12);
    new CEventRPNorNRPN(nullptr, stream, 110, 101, 0, 256);
    CNamedSysEx* reset = song.GetNamedSysExList().AddNew(nullptr);
    reset->SetName(nullptr, "Reset");
    reset->SetData(nullptr, { 0xF0, 0x7E, 0x7F, 9, 1, 0xF7 });
    (new CEventSysEx(nullptr, stream, 120))->SetNamedSysEx(nullptr, reset);
    (new CEventSysEx(nullptr, stream, 130))->SetData(nullptr, { 0xF0, 0x43, 0xF7 });
    new CEventTempo(nullptr, song.GetConductor()->GetEventStream(), 0, 600000);
}

// A quarter note on each beat of the first measures, the last of them tied over the barline.
void AddNotes(CTrack& track)
{
    for (int i = 0; i < 8; ++i) {
        const int tick = i * 480;
        CTrackMeasureSlice* slice = track.MakeSlice(nullptr, CLocation(i / 4, CSlice(tick % 1920)));
        slice->AddNewNote(nullptr, CLocation((i + 1) / 4, (tick + 480) % 1920), 0, 60 + i, tick, 80,
                          tick + 460, 64);
    }
    CTrackMeasureSlice* last = track.MakeSlice(nullptr, CLocation(2, CSlice(1440)));
    last->AddNewNote(nullptr, CLocation(3, 480), 0, 72, 5280, 80, 6200, 64);
    track.MakeSlice(nullptr, CLocation(3));
    last->GetFirstNote()->SetNoteHeadShape(nullptr, 120);
}

void AddMarks(CTrack& track)
{
    CTrackMeasureSlice& slice = *track.MakeSlice(nullptr, CLocation(0));
    slice.MakeMark<CEngraveLyric>(nullptr)->SetText(nullptr, "Lul-\nSleep");
    slice.MakeMark<CEngraveSpelling>(nullptr)->SetText(nullptr, "C#");
    slice.MakeMark<CEngraveChordName>(nullptr)->SetText(nullptr, "Cm");
    slice.MakeMark<CEngraveTempo>(nullptr)->SetText(nullptr, "Allegro");
    slice.MakeMark<CEngraveDynamicMark>(nullptr);
    slice.MakeMark<CEngraveRehearsalMark>(nullptr);
    slice.MakeMark<CEngraveFingering>(nullptr);
    slice.MakeMark<CEngraveInstrumentSoundChange>(nullptr);
    slice.MakeMark<CEngraveTie>(nullptr);
    CTrackMeasureSliceVoice* voice = slice.MakeVoice(nullptr, SingleVoice);
    voice->MakeBeamGroup(nullptr);
    voice->MakeArticulation(nullptr);
    track.GetTrackMeasure(0)->SetMidMeasureClef(nullptr, CSlice(960), ClefBass);

    auto* text = new CEngraveFreeText(nullptr, track.GetTrackMeasure(1), CSlice(480));
    text->SetText(nullptr, "dolce");
    track.AddSpan<CEngraveSlur>(nullptr, CLocation(0, CSlice()), 0);
    track.AddSpan<CEngraveCrescendo>(nullptr, CLocation(0, CSlice(480)), 300);
    track.AddSpan<CEngraveShape>(nullptr, CLocation(1, CSlice()), -100);
    track.AddSpan<CEngraveOctave>(nullptr, CLocation(1, CSlice()), -200);
    GetEngravePedal(track, CLocation(1), nullptr, true);
    track.GetTrackMeasure(0)->SetLayoutValue(nullptr, track.GetSong()->GetCurrentStaffArrangement(),
                                             32);
}

void AddOrnaments(CTrack& track)
{
    int at = 0;
    auto next = [&] {
        at += 480;
        return track.MakeSlice(nullptr, CLocation(at / 1920, CSlice(at % 1920)));
    };
    auto place = [&](int ticks) { return CLocation((at + ticks) / 1920, (at + ticks) % 1920); };
    CTrackMeasureSlice* slice = next();
    new CEngraveArpeggio(nullptr, slice, place(0), place(480), CEngraveOrnament::ArpeggioUp);
    slice = next();
    new CEngraveMordent(nullptr, slice, place(0), place(480), CEngraveOrnament::MordentUp);
    slice = next();
    new CEngraveTurn(nullptr, slice, place(0), place(480), CEngraveOrnament::TurnAtNote);
    slice = next();
    new CEngraveTrill(nullptr, slice, place(0), place(480));
    slice = next();
    new CEngraveTremelo(nullptr, slice, place(0), place(480), CEngraveOrnament::SingleTremolo);
    slice = next();
    new CEngraveGraceNoteGroup(nullptr, slice, place(0), place(480), true);
}

void AddMeasureSettings(CSong& song)
{
    CConductor& conductor = *song.GetConductor();
    CStaffArrangement* part = song.GetCurrentStaffArrangement();
    conductor.SetRepeatStart(0, true);
    conductor.SetEnding(1, 1, 1, 0);
    conductor.SetRepeatEnd(1, true);
    conductor.SetEnding(2, 2, 1, 0);
    conductor.GetEngraveBarline(1, nullptr, true);
    conductor.AddEngraveBracket(nullptr, song.GetTracks()[1], song.GetTracks()[2],
                                CEngraveBracket::Brace);
    CConductorMeasure& measure = *conductor.GetConductorMeasure(1);
    measure.SetLayoutMark(nullptr, part, CConductorMeasureLayoutItem::SystemBreak, true);
    measure.AddHorizontalSpace(nullptr, 64, CSlice(), CSlice(480));
    new CEngraveAdjustmentBarline(nullptr, &measure, CSlice(960));
}

template <class T>
T* AddSpan(CTrack& track, const CLocation& start, const CLocation& end, int height = 0)
{
    T* span = track.AddSpan<T>(nullptr, start, height);
    span->SetEndHeight(nullptr, height);
    span->SetEnd(nullptr, end);
    return span;
}

// On the piano's staff: each kind of line in each of its variants, some of them over line breaks.
void AddLines(CTrack& track)
{
    for (int i = 0; i < 24; ++i)
        track.MakeSlice(nullptr, CLocation(i / 4, CSlice(i % 4 * 480)))
            ->AddNewNote(nullptr, CLocation((i + 1) / 4, (i + 1) % 4 * 480), 0, 72 - i % 5, i * 480,
                         80, i * 480 + 460, 64);
    using Hairpin = CEngraveCrescendo;
    AddSpan<Hairpin>(track, CLocation(0), CLocation(0, 960), 480);
    AddSpan<Hairpin>(track, CLocation(0, 960), CLocation(0, 1440), 480)
        ->SetKind(nullptr, Hairpin::Diminuendo);
    AddSpan<Hairpin>(track, CLocation(0, 1440), CLocation(3), 480);
    for (int kind : { CEngraveOctave::Up8, CEngraveOctave::Down8, CEngraveOctave::Up15 })
        AddSpan<CEngraveOctave>(track, CLocation(kind * 2), CLocation(kind * 2 + 1, 960))
            ->SetOctaveKind(nullptr, kind);
    for (int style : { CEngravePedal::Line, CEngravePedal::Signs })
        AddSpan<CEngravePedal>(track, CLocation(style * 3, 480), CLocation(style * 3 + 2))
            ->SetPedalStyle(nullptr, style);
    for (int kind = CEngraveShape::Solid; kind <= CEngraveShape::Portamento; ++kind) {
        auto* line = AddSpan<CEngraveShape>(track, CLocation(kind / 2 + 2, kind % 2 * 960),
                                            CLocation(kind / 2 + 2, kind % 2 * 960 + 480), -120);
        line->SetShapeKind(nullptr, kind);
        line->SetEndHeight(nullptr, -180);
    }
    AddSpan<CEngraveShape>(track, CLocation(0), CLocation(0, 960))->SetVerticalAnchor(nullptr, 15);
}

// They are fitted to notes on a page.
void AddSlurs(CSong& song)
{
    CScore score(song);
    EngraveSong(score, score.GetMeasuringDC());
    score.StartLayout({ .pageView = true, .neededMeasure = 1000 });
    const CTrack &flute = *song.GetTracks()[1], &piano = *song.GetTracks()[2];
    const struct
    {
        const CTrack& track;
        CLocation from, to;
        SlurSide side;
    } slurs[] = {
        { flute, CLocation(0), CLocation(0, 960), SlurSide::Above },
        { flute, CLocation(1), CLocation(1, 480), SlurSide::Below },
        { piano, CLocation(0), CLocation(0, 960), SlurSide::Above },
        { piano, CLocation(0, 1440), CLocation(1), SlurSide::Above },
        { piano, CLocation(1, 480), CLocation(2, 960), SlurSide::Above },
        { piano, CLocation(3), CLocation(3, 1440), SlurSide::Below },
        { piano, CLocation(4), CLocation(5, 1440), SlurSide::Above },
    };
    for (const auto& slur : slurs)
        score.AddSlurAt(nullptr, slur.track, slur.from, slur.to, slur.side);
}

}

std::unique_ptr<CSong> MakeFullSong(CUndoManager* undo)
{
    auto song = std::make_unique<CSong>(CSongHost(), undo);
    song->SetUndoEnabled(false);
    CConductor& conductor = *song->GetConductor();
    conductor.AppendMeasures(nullptr, 6 - conductor.GetMeasureCount());
    for (const char* name : { "Flute", "Piano" }) {
        CTrack* track = song->GetTracks().AddTrack(nullptr, true, nullptr, true);
        track->SetName(nullptr, name);
        track->EnsureMeasureCount(nullptr, conductor.GetMeasureCount());
    }
    song->SyncWithTracks(nullptr);
    CTrack& flute = *song->GetTracks()[1];
    AddNotes(flute);
    AddEvents(*song, flute);
    AddMarks(flute);
    AddOrnaments(flute);
    AddMeasureSettings(*song);

    (new CEngravePageText(nullptr, song.get()))->SetText(nullptr, "Page <page>");
    song->GetCurrentStaffArrangement()->SetName(nullptr, "Score");
    song->GetCurrentStaffArrangement()->Duplicate(nullptr, &song->GetStaffArrangements());
    song->SetTitle(nullptr, "Träumerei");
    song->SetText(nullptr, SongText::Lyricist, "Łucja"); // no letter of the Western code page
    song->SetMeasureNumbering(nullptr, 1, 5);
    song->SetTempoGraphRange(nullptr, 40, 200);
    song->eventListFilter.pitchBend = false;
    song->SetUndoEnabled(undo != nullptr);
    return song;
}

std::unique_ptr<CSong> MakeSongWithLines(CUndoManager* undo)
{
    auto song = MakeFullSong(undo);
    song->SetUndoEnabled(false);
    AddLines(*song->GetTracks()[2]);
    AddSlurs(*song);
    song->SetUndoEnabled(undo != nullptr);
    return song;
}
