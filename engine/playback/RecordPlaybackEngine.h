#pragma once
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/PlayOrder.h"
#include "engine/notation/NotationPtr.h"
#include "platform/core/Messages.h"

#include <memory>
#include <optional>
#include <unordered_set>

namespace NE {
class CMidiDeviceConfig;
class CPlaybackContext;
class CPlaybackPerformer;
class CSong;

// How a song is to be played. Ticks are the song's.
struct PlaybackOptions
{
    int startTick = 0;
    int endTick = CConductor::SongEndTick;
    int firstTick = 0;     // of the measures that are shown: nothing before them is played
    int loopStartTick = 0; // of a practice loop: no repeat leads to before it
    // Before the start, with clicks even when the metronome is off, and with music where there is some.
    int countInTicks = 0;
    // After the end the metronome goes on for so long, for a player who is recorded. No command uses this.
    int hangoverTicks = 0;
    double speed = 1; // 0.5: half as fast as written
    // Quarter notes in a minute, in place of the song's first tempo; later tempos keep their proportion
    // to it. 0: as the song has it. No command uses this.
    int fixedTempo = 0;
    // The repeats that an earlier run has taken, when this one goes on from there.
    std::optional<CBranchWalker> passes = {};
    bool metronome = false;
    bool ignoreRepeats = false;
    bool highlightNotes = true;
    bool highlightLyrics = true;
    bool highlightChordNames = false;
    int lyricLead = 0; // ticks that lyrics light up before they are sung
};

// The interface for showing what is played. All calls come on the user-interface thread, at the
// time of the sound.
class CPlaybackListener
{
public:
    // The object begins or ends to sound. Whatever is lit when playback stops is put out first.
    virtual void OnHighlight(CNotation& object, bool on) {}
    // A beat of the measure, in ticks from its start; measures below 0 are counted in. The next measure is
    // the one that is played after it: the measure itself when the music ends there.
    virtual void OnBeat(int measure, int position, int nextMeasure) {}
    // By itself (atEnd) or by StopPlayback. A new run may be started from here.
    virtual void OnPlaybackStopped(bool atEnd) {}
    // A staff is not heard: its device has no channel left for it. Once in a run.
    virtual void OnNoChannel() {}

protected:
    ~CPlaybackListener() = default;
};

// Plays songs. One song plays at a time; it may be edited meanwhile, and what is changed some seconds
// ahead of the sound is heard.
//
//     CRecordPlaybackEngine player;
//     player.StartPlayback(song, config, { .startTick = 1920 }, this);     the configuration's ports are open
//     player.ChangeTempoWhilePlaying(0.8);   player.Seek(tick);   player.UpdateTracks();
//     player.StopPlayback();               at the latest before the song or the listener goes
//
// It lives on the user-interface thread and needs its message loop (platform/core/Messages.h), nothing else:
// music is prepared some seconds ahead there, and sent by a thread of its own.
class CRecordPlaybackEngine
{
public:
    CRecordPlaybackEngine();
    ~CRecordPlaybackEngine(); // stops without calling the listener
    CRecordPlaybackEngine(const CRecordPlaybackEngine&) = delete;
    CRecordPlaybackEngine& operator=(const CRecordPlaybackEngine&) = delete;

    // Stops what is playing first. Returns false if the configuration has no output, or if there is
    // nothing to play.
    bool StartPlayback(CSong& song, CMidiDeviceConfig& config, const PlaybackOptions& options,
                       CPlaybackListener* listener = nullptr);
    void StopPlayback();
    bool IsPlaying() const { return m_context != nullptr; }
    // No command uses this.
    const CSong* GetSong() const; // null when none plays

    // These have an effect only during playback.
    void Seek(int tick, int countInTicks = 0); // goes on from there
    // After sounds or clicks were changed: continues from the current place, in the same pass.
    void PrepareAnew();
    void ChangeTempoWhilePlaying(double speed);
    void SetMetronome(bool sounds);
    void UpdateTracks(); // after tracks were muted or their volume percent was set
    // No command uses GetCurrentTick.
    int GetCurrentTick() const;             // of the song, where it sounds now
    int GetTickAt(std::int64_t time) const; // microseconds of the monotonic clock

private:
    bool Begin();
    void Restart();
    bool ContinuePlayback();
    void End();
    void Light(const CNotationPtr& handle, bool on);
    void PutOutLights();
    std::intptr_t OnMessage(unsigned message, std::intptr_t a, std::intptr_t b);

    CSong* m_song = nullptr;
    CMidiDeviceConfig* m_config = nullptr;
    PlaybackOptions m_options;
    CPlaybackListener* m_listener = nullptr;
    // Each run has its own window, so that late messages of an old run are dropped.
    WindowHandle m_window = 0;
    std::unique_ptr<CPlaybackContext> m_context;
    std::unordered_set<CNotationPtr> m_lit;
};
}
