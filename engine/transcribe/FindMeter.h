#pragma once

namespace NE {
class CSong;

// For music that was played without a metronome: finds the beats in the performance itself, and puts
// measures, a meter and tempo changes in the place of those of the file. It sounds as before, but for
// a millisecond here and there. For a song that is not written down yet: call TranscribeSong
// afterwards. False, and nothing is changed, when there are too few notes.
bool FindMeter(CSong& song);

}
