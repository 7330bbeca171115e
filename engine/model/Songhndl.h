#pragma once

namespace NE {
class CScore;
class CSong;

// The part of a notation handle that its song knows. Notation objects come and go with every layout:
// before that the song has all handles forget the object they have found, and when the song goes, they
// forget the song. Handles may outlive both.
class CSongHandle
{
public:
    CSongHandle() = default;
    explicit CSongHandle(CSong* song) { Join(song); }
    CSongHandle(const CSongHandle& other) { Join(other.m_song); }
    CSongHandle& operator=(const CSongHandle& other)
    {
        if (this != &other)
            Join(other.m_song);
        return *this;
    }

    CSong* GetSong() const { return m_song; } // null once it is gone

protected:
    virtual ~CSongHandle() { Leave(); }

    virtual bool IsOfScore(const CScore* score) const = 0;
    virtual void ForgetObject() = 0;

private:
    friend class CSong;
    void Join(CSong* song); // leaves the former one
    void Leave();

    CSong* m_song = nullptr;
    CSongHandle* m_next = nullptr;
    CSongHandle* m_previous = nullptr;
};
}
