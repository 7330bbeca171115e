#pragma once
#include <string>

// What the user has chosen, one row each: where it is kept and what holds until something is
// chosen.
//
//     int percent = Setting::ZoomPercentage;
//     Setting::ZoomPercentage.Set(150);

struct CIntSetting
{
    const char* section;
    const char* key;
    int absent;

    int Get() const;
    void Set(int value) const;
    operator int() const { return Get(); }
};

struct CTextSetting
{
    const char* section;
    const char* key;
    const char* absent;

    std::string Get() const;
    void Set(const std::string& value) const;
    operator std::string() const { return Get(); }
};

// Colours are 0x00BBGGRR.
namespace Setting {
#define SETTING(section, key, absent) inline constexpr CIntSetting key{ section, #key, absent };
#define TEXT_SETTING(section, key, absent)                                                         \
    inline constexpr CTextSetting key{ section, #key, absent };

// View
SETTING("SetupOptions", ZoomPercentage, 100)
SETTING("SetupOptions", MinPixelsPerRulerMark, 8)
SETTING("SetupOptions", HideEmptyStaves, 1)
SETTING("SetupOptions", HideEmptyStavesOpt2, 0) // not while the staff controls show
SETTING("SetupOptions", PlaySelectedNotes, 1)
SETTING("SetupOptions", ShowKaraokeLineBreaks, 1)
SETTING("SetupOptions", ShowMidiDisplayButtons, 0)
SETTING("SetupOptions", DragNotePitches, 0)
SETTING("SetupOptions", LowMemoryPercentage2, 95)
SETTING("ShowHide", PlayToolBar, 1)
SETTING("ShowHide", StatusBar, 1)
SETTING("ShowHide", DetailPalette, 1)
SETTING("ShowHide", TrackControls, 1)

// New and imported songs
SETTING("SetupOptions", DoesEveryNthMeasureNumbering, 1)
SETTING("SetupOptions", EveryNthMeasureNumbering, 5)
SETTING("SetupOptions", CollapseMultipleMeasureRests, 0)
SETTING("SetupOptions", HideInstrumentNames, 0)
SETTING("SetupOptions", ShowInstNameWindowFirstSystem, 0)
SETTING("SetupOptions", ShowInstNameWindowSecondSystem, 1)
SETTING("SetupOptions", ShowInstNamePrintFirstSystem, 0)
SETTING("SetupOptions", ShowInstNamePrintSecondSystem, 1)
SETTING("SetupOptions", StretchPercentage, 100)
SETTING("SetupOptions", MinVertSpacingBetweenStaves, 64)
SETTING("SetupOptions", MaxVertSpacingBetweenStaves, 96)
SETTING("SetupOptions", TempoGraphMin, 20)
SETTING("SetupOptions", TempoGraphMax, 240)
SETTING("Practice", DefaultPageTurnAnticipation, 0)

// Transcription
SETTING("SetupOptions", MinRestNotRemoved, 7680)
SETTING("SetupOptions", RemoveOverlappingNotes, 1)
SETTING("SetupOptions", TranscribeSplitVoices, 1)
SETTING("SetupOptions", TranscribeGraceNotes, 1)
SETTING("SetupOptions", TranscribeTrills, 1)
SETTING("SetupOptions", TranscribeTremelos, 1)
SETTING("SetupOptions", RemoveInaudibleNotesLessThanTick, 0)
SETTING("SetupOptions", RemoveInaudibleNotesLessThanVelocity, 0)
TEXT_SETTING("Transcription", RhythmStyle, "?")

// Counting in, and past the end
SETTING("SetupOptions", CountPartialStartMeasure, 1)
SETTING("SetupOptions", FullMeasures, 2)
SETTING("SetupOptions", AdditionalPickupBeats, 0)
SETTING("SetupOptions", CountHangoverBeats, 1)
SETTING("SetupOptions", AdditionalHangoverMeasures, 1)
SETTING("SetupOptions", PlayPickupBeatsBeforePlaybackOrRecordingEvenIfNoMetronome, 1)
SETTING("SetupOptions", PickupRecordingOnlyOrElseBothPlaybackAndRecording, 1)
SETTING("SetupOptions", PickupMeasureCountForPractice, 1)

// Playback and what shows it
SETTING("SetupOptions", PlaybackNoteColor, 0xFF00FF)
SETTING("SetupOptions", PlaybackCursorColor, 0xFF0000)
SETTING("SetupOptions", PlaybackLyricsColor, 0x0000FF)
SETTING("SetupOptions", HighlightActiveNotes, 1)
SETTING("SetupOptions", ShowVerticalCursor, 1)
SETTING("SetupOptions", HighlightLyrics, 1)
SETTING("SetupOptions", TickLyricsAnticipation, 240)
SETTING("SetupOptions", HighlightChordNames, 1)
SETTING("SetupOptions", HearMetronomeDuringPlayback, 1)
SETTING("SetupOptions", HearMetronomeDuringRecording, 1)
SETTING("Practice", RepeatCount, 3)
SETTING("Practice", InitialPause, 5)
SETTING("Practice", PauseBetweenLoops, 4)
SETTING("Practice", StartTempoPercent, 100)
SETTING("Practice", StartEndPercent, 100)
SETTING("Practice", EnablePitchToCommand, 1)
SETTING("Practice", PitchToCommandTriggerKey, 108)
TEXT_SETTING("PlayAlongSound", MidiDevice, "?")
TEXT_SETTING("PlayAlongSound", BankName, "?")
SETTING("PlayAlongSound", MidiProgram, 0)
SETTING("PlayAlongSound", Channel, 0)
SETTING("PlayAlongSound", DrumSound, 0)

// Chord names
SETTING("ChordNames", DisplayDim, 0)
SETTING("ChordNames", DisplayDim7, 0)
SETTING("ChordNames", DisplayHalfDim, 0)
SETTING("ChordNames", DisplayAug, 0)
SETTING("ChordNames", DisplayMaj7, 0)

// Files
TEXT_SETTING("Songs", Directory, "")
TEXT_SETTING("Songs", Templates, "")
SETTING("Songs", EnableAutoSave, 1)
SETTING("Songs", AutoSaveFrequencyInMinutes, 10)
SETTING("PageSetupOptions", UseMidiFileDefaultPageSetup, 1)
SETTING("Browse", UseInternalBrowser, 1)

// Windows: number of the side where a bar is docked (top, left, right, bottom), and placements
SETTING("ControlBarDockPosition", MainToolBar, 59419)
SETTING("ControlBarDockPosition", MainPalette, 59421)
TEXT_SETTING("WindowAndToolBarPositions", WindowPos, "")
TEXT_SETTING("WindowAndToolBarPositions", MidiConfigWindowPos, "")

#undef SETTING
#undef TEXT_SETTING
}

// The page for new parts. Lengths are in thousandths of an inch, or of a centimetre.
struct CPageSetupOptions
{
    bool inches;
    int paperSize; // 1 letter, 9 A4
    bool portrait;
    int left, right, top, bottom, firstPageTop, gutter;
    bool oddPagesOnLeft;
};
CPageSetupOptions GetPageSetupOptions();
void SetPageSetupOptions(const CPageSetupOptions& options);
// Inches where the user's region measures so, unless chosen otherwise.
bool UsesInches();
