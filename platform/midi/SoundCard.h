#pragma once
#include <vector>

using snd_pcm_t = struct _snd_pcm;

// What makes sound audible: the desktop's sound server or, without one, the card itself.
//
//     CSoundCard card;
//     card.Open();                      false: there is none, or not yet
//     int room = card.WaitForRoom();    frames that it takes now
//     card.Play(samples);               left and right in turn; 1 is the loudest
class CSoundCard
{
public:
    static constexpr int SampleRate = 48000; // that of most servers: they need not convert it
    static constexpr int BufferSize = 2048;  // frames; what is played is heard so much later
    static constexpr int Gone = -1;

    CSoundCard() = default;
    ~CSoundCard() { Close(); }
    CSoundCard(const CSoundCard&) = delete;
    CSoundCard& operator=(const CSoundCard&) = delete;

    bool Open();
    // Returns 0 after a while in which nothing was taken, and Gone if the server or the card has gone.
    int WaitForRoom();
    void Play(const std::vector<float>& samples);
    void Rest();  // stops until something is played: others need not keep pace with silence
    void Sleep(); // the same for long: the card behind a server can rest as well

private:
    bool SetUp();
    bool GoOnAfter(long error); // closes the card when it cannot
    void Close();

    snd_pcm_t* m_handle = nullptr;
};
