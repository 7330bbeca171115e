#pragma once
#include "engine/model/values/Location.h"
#include "engine/playback/MidiSystem.h"

#include <QTimer>

class CBVView;

// Plays the song of a score view, which follows the music, and runs practice loops. The program has
// one player: CBVApp::GetPlayer.
//
//     player.StartOrStopPlayback(view);                what Space does: from the cursor
//     player.Play(view, NE::CLocation(12));
//     player.MoveTo(view, place);              the cursor; music that plays goes on there
//     player.SetTempoPercent(80);              at once, and for all that is played later
class CPlayer final : private NE::CPlaybackListener
{
public:
    CPlayer();
    ~CPlayer();

    // ---- The instruments ------------------------------------------------------------------------
    NE::CMidiSystem& GetMidi() { return m_midi; }
    // Saves the MIDI set-up if it has changed. Called in idle time.
    void Save();
    // Makes the configuration the current one; call it also after each change in it. Stops
    // playback.
    void ActivateMidiDeviceConfig(NE::CMidiDeviceConfig& config);
    void TakeOver(std::unique_ptr<NE::CMidiDeviceConfigManager> backup);
    void TurnOffStuckNotes();
    // The sound of the user's MIDI keyboard. Activating a configuration resets it to the sound in
    // the settings.
    using Sound = NE::CMidiDeviceConfig::Echo;
    const Sound& GetPlayAlongSound() const { return m_playAlong; }
    void SetPlayAlongSound(const Sound& sound);

    // ---- Playing --------------------------------------------------------------------------------

    bool IsPlaying() { return m_midi.GetPlayer().IsPlaying(); }
    // Returns the view that is playing or practising, or null.
    CBVView* GetView() const { return m_view; }
    void Play(CBVView& view, const NE::CLocation& from);
    void PlayAndClose(CBVView& view); // for a temporary song: closes the view afterwards
    // Sounds the selected notes if they all begin at one place and nothing else is playing.
    void PlaySelectedNotes(const CBVView& view);
    void StartOrStopPlayback(CBVView& view);
    void Stop();
    void MoveTo(CBVView& view, const NE::CLocation& place);

    bool ignoresRepeats = false; // and endings; until the program ends

    void Practise(CBVView& view);
    bool IsPractising() const { return m_loop >= 0; } // also in the pauses

    static constexpr int SlowestPercent = 10, FastestPercent = 300;
    int GetTempoPercent() const { return m_tempoPercent; }
    void SetTempoPercent(int percent);
    bool IsFastForward() const { return m_fast; }
    void SetFastForward(bool fast);
    // 50 is the song's own volume. The staves of a region stand out from the others.
    int GetVolume() const { return m_volume; }
    void SetPlaybackVolume(int volume);
    void UpdateSounds(); // after staves got other instruments, or the metronome other clicks
    void UpdateTracks(); // after staves were muted, or another region was chosen
    void SetMetronome(bool sounds);

    // The length of a beat at the cursor, in ticks, and the beats per minute.
    struct Beat
    {
        int ticks, perMinute;
    };
    Beat GetBeat(const CBVView& view);

private:
    void ReopenPorts();
    void LoadPlayAlongSound();
    bool PlayFromTick(CBVView& view, const NE::CLocation& from, int endTick);
    void OnHighlight(NE::CNotation& object, bool on) override;
    void OnBeat(int measure, int position, int nextMeasure) override;
    void OnPlaybackStopped(bool atEnd) override;
    void OnNoChannel() override;

    void LeaveView();
    void StopPractice();
    void WaitForLoop(int seconds);
    void ShowLoops(int countDown = 0) const;
    void CountDown();
    void StartPracticeLoop();
    void ApplySpeed();
    void TellProblem();
    void TellSilence();

    NE::CMidiSystem m_midi;
    Sound m_playAlong;
    WindowHandle m_watcher = 0; // is notified when an instrument is connected
    QTimer m_connected;         // delays the use of newly connected instruments
    bool m_cannotSave = false;
    bool m_knowsProblem = false;    // the user has been told that nothing can be heard
    bool m_knowsClosedPort = false; // the user has been told that an instrument does not answer
    bool m_usesSynthesizer = false, m_isSilent = false; // while music plays
    CBVView* m_view = nullptr;
    std::optional<NE::CLocation> m_countedInTo; // the chosen start, until the music gets there
    bool m_closesView = false;
    int m_tempoPercent = 100, m_volume = 50;
    bool m_fast = false;

    int m_loop = -1; // the loop that is playing or comes next; below 0: not practising
    int m_countDown = 0;
    int m_percentBefore = 100;
    int m_loopPercent = 100; // of the last loop, as it was set up
    QTimer m_second;
};
