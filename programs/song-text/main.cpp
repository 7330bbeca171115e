// song-text FILE.mid [STYLE] [-n | -t | -f]: what the program makes of a MIDI file, as text: -n the
// written notes of the song, -t only how long each step took, -f facts that can be compared with a
// printed edition (PrintedFacts.h), else the notation. For developers.
#include "engine/engrave/EngraveSong.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/notation/NotationText.h"
#include "engine/notation/Score.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/core/File.h"
#include "platform/graphics/Picture.h"
#include "programs/song-text/PrintedFacts.h"

#include <chrono>
#include <cstdio>
#include <utility>

using namespace NE;

namespace {

std::string PitchName(int pitch)
{
    static const char* names[] = {
        "c", "c#", "d", "d#", "e", "f", "f#", "g", "g#", "a", "a#", "b"
    };
    return names[pitch % 12] + std::to_string(pitch / 12 - 1);
}

void PrintMeasure(const CTrackMeasure& measure)
{
    const CMeterDef& meter = measure.GetMeter();
    std::printf("  %d (%s/%d key %d clef %d):", measure.GetMeasureIndex() + 1,
                meter.FormatNumerator().c_str(), meter.denominator,
                measure.GetConcertKey().GetFifths(), measure.GetClef());
    for (auto* zone = measure.GetFirstZone(); zone; zone = zone->GetNext()) {
        if (zone->GetVoiceKind() || zone->IsTuplet())
            std::printf(" {%d v%d t%d}", zone->GetStart().ToUnits(), zone->GetVoiceKind(),
                        zone->GetTupletKind());
    }
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        if (!slice->GetFirstNote())
            continue;
        std::printf(" %d[", slice->GetPosition().ToUnits());
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            std::printf("%s%s%s", note == slice->GetFirstNote() ? "" : " ",
                        note->IsAttack() ? "" : "~", PitchName(note->GetPitch()).c_str());
            if (note->GetVoice())
                std::printf("/%d", note->GetVoice());
            std::printf(":%d", note->GetPieceLength());
        }
        std::printf("]");
    }
    std::printf("\n");
}

void PrintNotes(const CSong& song)
{
    for (CTrack* track : song.GetTracks()) {
        std::printf("%s, %d measures\n", track->GetName().c_str(), track->GetMeasureCount());
        for (int i = 0; i < track->GetMeasureCount(); ++i)
            if (const CTrackMeasure* measure = track->FindTrackMeasure(i);
                measure && !track->IsConductor())
                PrintMeasure(*measure);
    }
}

class CStopwatch
{
public:
    int Lap() // milliseconds
    {
        const auto now = std::chrono::steady_clock::now();
        return static_cast<int>((now - std::exchange(m_start, now)) / std::chrono::milliseconds(1));
    }

private:
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};
}

int main(int argc, char** argv)
{
    const char *file = nullptr, *style = "Standard";
    char form = 'p';
    for (int i = 1; i < argc; ++i) {
        if (argv[i][0] == '-')
            form = argv[i][1];
        else
            (file ? style : file) = argv[i];
    }
    if (!file) {
        std::fprintf(stderr, "song-text FILE.mid [STYLE] [-n | -t | -f]\n");
        return 2;
    }
    try {
        CSong song({}, nullptr);
        bool karaoke = false;
        CRhythmStyleOptions options(style);
        options.splitVoices = true;
        CStopwatch watch;
        if (!ImportMidiFile(ReadFile(file), song, nullptr, karaoke))
            throw CNotationException();
        const int import = watch.Lap();
        if (!TranscribeSong(song, options))
            throw CNotationException();
        const int transcription = watch.Lap();
        song.SyncWithTracks(nullptr);
        song.HideStavesOfEmptyTracks(nullptr);
        if (form == 'n') {
            PrintNotes(song);
            return 0;
        }
        CPicture picture(10, 10);
        CNotateDC dc(picture.DC(), 90, 64);
        CScore score(song);
        watch.Lap();
        EngraveSong(score, dc);
        const int engraving = watch.Lap();
        if (form == 't')
            std::printf("read %d ms, transcribed %d ms, engraved %d ms\n", import, transcription,
                        engraving);
        else if (form == 'f')
            PrintFacts(score);
        else
            std::printf("%s", ToText(score).c_str());
        return 0;
    } catch (const CNotationException& refusal) {
        std::fprintf(stderr, "%s\n", refusal.what());
        return 1;
    }
}
