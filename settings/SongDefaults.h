#pragma once

namespace NE {
class CSong;
}

// What new songs take from the user's settings. A dialog or command that changes one of these in a song
// keeps it for the next songs:
//
//     if (form.EditLive(...))
//         KeepAsDefault(SongDefault::MeasureNumbers, song);
//
// To add such a default, add a row in SongDefaults.cpp.
enum class SongDefault {
    PageTurns,
    Spacing, // of notes
    StaffDistances,
    CollapsedRests,
    EmptyStaves,
    MeasureNumbers,
    InstrumentNames,
    ChordNameStyles,
    PickupBeats,
    TempoGraph,
    DurationAdjustments
};

// Some defaults apply only to songs that are imported from a MIDI file.
void ApplyDefaults(NE::CSong& song, bool isImported);
void KeepAsDefault(SongDefault what, const NE::CSong& song);
