#pragma once
#include "engine/model/events/PlaybackSchedule.h"
#include "engine/notation/NotationPtr.h"
#include "engine/playback/PlaybackPerformer.h"
#include "engine/playback/RecordPlaybackEngine.h"

#include <unordered_map>

namespace NE {

// One playback run of a song: goes through the measures in the order in which they are played, and
// hands their events to the performer. The song may be edited between two calls of PrepareAhead.
//
//     CPlaybackContext run(song, config, options, notify);
//     if (run.PrepareAhead()) run.GetPerformer().Start();   and PrepareAhead again at each beat
class CPlaybackContext final : private CPlaybackSchedule
{
public:
    // The kinds of notices. A notice is {kind, value, value}, or CPlaybackPerformer::Ended. The
    // first value of a Beat is its measure; the second holds its position in the lower half and the
    // measure that is played next in the upper half.
    enum Notice : int { Highlight, Beat, NoChannel };

    CPlaybackContext(CSong& song, CMidiDeviceConfig& config, const PlaybackOptions& options,
                     CPlaybackPerformer::Notify notify);

    CPlaybackPerformer& GetPerformer() { return m_performer; }
    // Prepares the music up to some seconds ahead of what sounds. Returns false if the song has
    // nothing to play.
    bool PrepareAhead();
    void PrepareAll();
    // Returns the object that a Highlight notice refers to; each can be taken once. Muted tracks
    // highlight nothing.
    CNotationPtr TakeHighlight(std::int64_t number, bool on);
    void UpdateTracks(); // mutes and volumes
    void SetSpeed(double speed);
    // Returns which repeats have been taken at that tick of the run.
    CBranchWalker GetPassesAt(int runTick) const;

private:
    // What the run knows of a track.
    struct Player
    {
        CTrack* track;
        CMidiDevice* device = nullptr;
        bool hasNotes = false;
        // For each voice: single, upper, lower. -1: nothing can be heard.
        std::array<int, 3> channels{ -1, -1, -1 };
        int channelChange = -1; // set by an event of the song; applies to all voices
        unsigned revision = 0;  // the stream's revision when `settings` was filled
        bool settingsKnown = false;
        std::vector<CEvent*> settings; // the events to resend ("chase") after a jump
        CNotationPtr lyric, chordName; // the ones highlighted last
    };

    static std::vector<PlaybackTrack> ReadTracks(const CSong& song);
    void AddPlayers();
    void ChooseChannels(Player& player);
    int FindEndOfSetUp();
    void SendSound(const Player& player, int tick);
    void PrepareCountIn();
    bool PrepareMeasure(); // false after the last one
    void PreparePass(int from, int to, int nextMeasure);
    void PrepareTrack(Player& player, int from, int to, int leftOutMeasure);
    std::vector<Player*> ListPlayers();
    int ChooseNextMeasure(int measureEnd);
    void LetPedalsGo(int tick);
    bool Finish(int tick);
    void ResetLaterSettings(Player& player);
    void ResetSetting(const Player& player, const CEvent& later);
    void ResetLaterSounds(const std::vector<Player*>& players);
    void ChaseSettings(const std::vector<Player*>& players);
    const std::vector<CEvent*>& FindSettings(Player& player);
    void LightWritten(Player& player, int measure, int from, int to);
    void LightOrnaments(CTrack* track, const CTrackMeasureSlice& slice, int tick);
    void LightText(CTrack* track, CNotationPtr& lit, CNotation* text, int tick);
    void AddTempos(int from, int to);
    void AddBeats(int measure, int measureStart, int from, int to, int next);
    void AddClick(int tick, int position, bool countIn);
    void Hand(int preparedTo);

    void ScheduleEvent(CTrack* track, int tick, const CEvent& event, std::uint32_t message,
                       int voice) override;
    void ScheduleSysEx(CTrack* track, int tick, const CEventSysEx& event) override;
    void ScheduleShortNote(CTrack* track, int tick, int pitch) override;
    void ScheduleChannelChange(CTrack* track, int tick, int channel) override;
    void ScheduleHighlight(int tick, CTrack* track, CNotation* notation, bool on) override;
    bool HighlightsNotes() const override { return m_options.highlightNotes; }
    void AddHighlight(int tick, CTrack* track, CNotationPtr object, bool on);
    bool IsMuted(const CTrack* track) const;
    CPlaybackObject& AddObject(CPlaybackObject::Kind kind, CTrack* track, int tick);
    Player* FindPlayer(const CTrack* track);

    CSong& m_song;
    CMidiDeviceConfig& m_config;
    PlaybackOptions m_options;
    std::vector<Player> m_players;
    std::unordered_map<const CTrack*, int> m_playerOfTrack;
    CMidiDevice* m_clickDevice = nullptr;
    int m_clickAnticipation = 0;
    int m_clickChannel = 0;

    int m_measure = 0;        // the next one
    int m_from = 0;           // the tick of the song at which to begin in m_measure
    int m_offset = 0;         // added to the song's ticks to get the run's
    int m_firstMeasure;       // nothing before it is played
    int m_passStart = 0;      // tick of the run: nothing comes before it
    int m_lastBeat = 0;       // tick of the run: the last beat that is prepared
    bool m_jumped = true;     // settings must be chased
    bool m_hasJumped = false; // at any time in this run
    CBranchWalker m_walker;   // at the measure that is prepared next
    struct Branch
    {
        int runTick, measure;
    };
    std::vector<Branch> m_branches; // where the walker has taken an instruction
    bool m_first = true;
    bool m_toldNoChannel = false;
    bool m_finished = false;

    // These two have not been handed to the performer yet.
    std::vector<CPlaybackObject> m_objects;
    std::vector<CPlaybackPerformer::Tempo> m_tempos;
    struct Light
    {
        CNotationPtr object;
        const CTrack* track;
    };
    std::unordered_map<std::int64_t, Light> m_highlights; // those still to come
    std::int64_t m_nextHighlight = 0;
    CPlaybackPerformer m_performer; // last, so that its thread is stopped first
};
}
