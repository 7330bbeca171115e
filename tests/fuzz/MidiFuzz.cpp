// Opens what libFuzzer makes up as a MIDI file, and takes it all the way to notation. Begin with a
// folder that holds a few small MIDI files.
#include "engine/engrave/EngraveSong.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/notation/Score.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/SaveMidi.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/graphics/Picture.h"

#include <cstdlib>

using namespace NE;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    CSong song({}, nullptr);
    bool karaoke = false;
    if (!ImportMidiFile({ data, data + size }, song, nullptr, karaoke))
        return 0;
    // What was read must be writable: a refusal from here on is a fault of ours.
    if (!TranscribeSong(song, CRhythmStyleOptions()))
        std::abort();
    song.SyncWithTracks(nullptr);
    bool tooManyTracks = false;
    SaveSongAsMidiFile(song, tooManyTracks);
    static CPicture picture(10, 10);
    CNotateDC dc(picture.DC(), 90, 64);
    CScore score(song);
    EngraveSong(score, dc);
    return 0;
}
