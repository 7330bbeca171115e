#pragma once

namespace NE {
class CSong;

// The base class of objects that refer to a song without being owned by it, such as scores. The
// song notifies them just before it is destroyed.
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
