#pragma once

namespace NE {
class CSong;

// The base of what stands on a song without belonging to it, its scores: the song tells them when it goes,
// while it is still whole.
class CSongHandle
{
public:
    explicit CSongHandle(CSong* song) { Join(song); }
    CSongHandle(const CSongHandle&) = delete;
    CSongHandle& operator=(const CSongHandle&) = delete;

    CSong* GetSong() const { return m_song; } // null once it is gone

protected:
    virtual ~CSongHandle() { Leave(); }

    virtual void OnSongGoing() = 0;

private:
    friend class CSong;
    void Join(CSong* song);
    void Leave();

    CSong* m_song = nullptr;
    CSongHandle* m_next = nullptr;
    CSongHandle* m_previous = nullptr;
};
}
