// song-text FILE.mid: what the program makes of a MIDI file, as text. For developers.
#include "engine/engrave/Ennote.h"
#include "engine/engrave/Zone.h"
#include "engine/model/Conductr.h"
#include "engine/model/Error.h"
#include "engine/model/Song.h"
#include "engine/model/Track.h"
#include "engine/model/Trcklist.h"
#include "engine/model/Trmsslic.h"
#include "engine/transcribe/Import.h"
#include "engine/transcribe/Transcrb.h"
#include "platform/core/File.h"

#include <cstdio>
#include <cstdlib>

using namespace NE;

namespace {

std::string PitchName(int pitch)
{
    static const char* names[] = { "c", "c#", "d", "d#", "e", "f", "f#", "g", "g#", "a", "a#", "b" };
    return names[pitch % 12] + std::to_string(pitch / 12 - 1);
}

void PrintMeasure(const CTrackMeasure& measure)
{
    const CMeterDef& meter = measure.GetMeter();
    std::printf("  %d (%s/%d key %d clef %d):", measure.GetMeasureIndex() + 1,
                meter.FormatNumerator().c_str(), meter.denominator, measure.GetConcertKey().GetFifths(),
                measure.GetClef());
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
            std::printf("%s%s%s", note == slice->GetFirstNote() ? "" : " ", note->IsAttack() ? "" : "~",
                        PitchName(note->GetPitch()).c_str());
            if (note->GetVoice())
                std::printf("/%d", note->GetVoice());
            std::printf(":%d", note->GetPieceLength());
        }
        std::printf("]");
    }
    std::printf("\n");
}

}

int main(int argc, char** argv)
{
    if (argc < 2) {
        std::fprintf(stderr, "song-text FILE.mid [STYLE]\n");
        return 2;
    }
    CSong song({}, nullptr);
    bool karaoke = false;
    CRhythmStyleOptions options(argc > 2 ? argv[2] : "Standard");
    options.splitVoices = true;
    options.minimumRestNotRemoved = CRhythmStyleOptions::KeepAllRests;
    if (!ImportMidiFile(ReadFile(argv[1]), song, nullptr, karaoke) || !TranscribeSong(song, options)) {
        std::fprintf(stderr, "%s\n", GetLastWarning().text.c_str());
        return 1;
    }
    for (CTrack* track : song.GetTracks()) {
        std::printf("%s, %d measures\n", track->GetName().c_str(), track->GetMeasureCount());
        for (int i = 0; i < track->GetMeasureCount(); ++i) {
            if (const CTrackMeasure* measure = track->FindTrackMeasure(i); measure && !track->IsConductor())
                PrintMeasure(*measure);
        }
    }
    return 0;
}
