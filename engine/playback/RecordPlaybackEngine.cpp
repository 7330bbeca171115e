#include "engine/playback/RecordPlaybackEngine.h"

#include "engine/model/values/Error.h"
#include "engine/playback/PlaybackContext.h"
#include "engine/playback/devices/MidiDeviceConfigManager.h"

#include <utility>

namespace NE {
namespace {
constexpr unsigned Notice = 1, EndNotice = 2;
}

CRecordPlaybackEngine::CRecordPlaybackEngine() = default;

CRecordPlaybackEngine::~CRecordPlaybackEngine()
{
    m_listener = nullptr;
    End();
}

bool CRecordPlaybackEngine::StartPlayback(CSong& song, CMidiDeviceConfig& config,
                                          const PlaybackOptions& options,
                                          CPlaybackListener* listener)
{
    StopPlayback();
    m_song = &song;
    m_config = &config;
    m_options = options;
    m_listener = listener;
    return Begin();
}

bool CRecordPlaybackEngine::Begin()
{
    m_window = RegisterWindow([this](unsigned message, std::intptr_t a, std::intptr_t b) {
        return OnMessage(message, a, b);
    });
    // A notice is two numbers and what it is about; that travels in the message's number.
    m_context = std::make_unique<CPlaybackContext>(
        *m_song, *m_config, m_options, [window = m_window](const auto& notice) {
            if (notice == CPlaybackPerformer::Ended)
                PostMessage(window, EndNotice);
            else
                PostMessage(window, Notice + 2 + static_cast<unsigned>(notice[0]), notice[1],
                            notice[2]);
        });
    if (!ContinuePlayback()) {
        End();
        return false;
    }
    m_context->GetPerformer().Start();
    return true;
}

// A song that does not hang together ends the music, not the program.
bool CRecordPlaybackEngine::ContinuePlayback()
{
    try {
        return m_context->PrepareAhead();
    } catch (const CNotationException&) {
        return false;
    }
}

void CRecordPlaybackEngine::End()
{
    UnregisterWindow(std::exchange(m_window, 0));
    if (m_context)
        m_context->GetPerformer().Stop();
    if (std::exchange(m_context, nullptr)) {
        // The song has chosen banks itself, and nobody knows which one is on now.
        for (CMidiDevice* device : m_config->GetManager()->GetDevices())
            device->ResetLastBanks();
    }
    PutOutLights();
}

// Only what is lit can be put out: muted notes never were.
void CRecordPlaybackEngine::Light(const CNotationPtr& handle, bool on)
{
    const bool changed =
        !handle.IsEmpty() && (on ? m_lit.insert(handle).second : m_lit.erase(handle) > 0);
    CNotation* object = changed && m_listener ? handle.GetNotation() : nullptr;
    if (object)
        m_listener->OnHighlight(*object, on);
}

void CRecordPlaybackEngine::PutOutLights()
{
    for (const CNotationPtr& lit : std::exchange(m_lit, {})) {
        CNotation* object = m_listener ? lit.GetNotation() : nullptr;
        if (object)
            m_listener->OnHighlight(*object, false);
    }
}

void CRecordPlaybackEngine::StopPlayback()
{
    if (!IsPlaying())
        return;
    End();
    if (m_listener)
        m_listener->OnPlaybackStopped(false);
}

const CSong* CRecordPlaybackEngine::GetSong() const { return IsPlaying() ? m_song : nullptr; }

std::intptr_t CRecordPlaybackEngine::OnMessage(unsigned message, std::intptr_t a, std::intptr_t b)
{
    if (message == EndNotice) {
        End();
        if (m_listener)
            m_listener->OnPlaybackStopped(true);
        return 0;
    }
    switch (message - Notice - 2) {
    case CPlaybackContext::Highlight: Light(m_context->TakeHighlight(a, b != 0), b != 0); break;
    case CPlaybackContext::Beat:
        if (!ContinuePlayback()) {
            StopPlayback();
            break;
        }
        if (m_listener)
            m_listener->OnBeat(static_cast<int>(a), static_cast<int>(b & 0x7FFFFFFF),
                               static_cast<int>(b >> 32));
        break;
    case CPlaybackContext::NoChannel:
        if (m_listener)
            m_listener->OnNoChannel();
        break;
    default: break;
    }
    return 0;
}

// ---- While it plays -----------------------------------------------------------------------------
void CRecordPlaybackEngine::Seek(int tick, int countInTicks)
{
    if (!IsPlaying())
        return;
    m_options.startTick = std::max(tick, 0);
    m_options.countInTicks = countInTicks;
    m_options.passes.reset();
    Restart();
}

void CRecordPlaybackEngine::PrepareAnew()
{
    if (!IsPlaying())
        return;
    const CPlaybackPerformer::Time now = CPlaybackPerformer::Now();
    const int runTick = m_context->GetPerformer().GetRunTick(now);
    m_options.passes = m_context->GetPassesAt(runTick);
    m_options.countInTicks = std::max(m_options.startTick - runTick, 0);
    if (m_options.countInTicks == 0)
        m_options.startTick = GetTickAt(now);
    Restart();
}

void CRecordPlaybackEngine::Restart()
{
    End();
    if (!Begin() && m_listener)
        m_listener->OnPlaybackStopped(true);
}

void CRecordPlaybackEngine::ChangeTempoWhilePlaying(double speed)
{
    m_options.speed = speed;
    if (m_context)
        m_context->SetSpeed(speed);
}

void CRecordPlaybackEngine::SetMetronome(bool sounds)
{
    m_options.metronome = sounds;
    if (m_context)
        m_context->GetPerformer().SetMetronome(sounds);
}

void CRecordPlaybackEngine::UpdateTracks()
{
    if (m_context)
        m_context->UpdateTracks();
}

int CRecordPlaybackEngine::GetCurrentTick() const { return GetTickAt(CPlaybackPerformer::Now()); }

int CRecordPlaybackEngine::GetTickAt(std::int64_t time) const
{
    return m_context ? m_context->GetPerformer().GetSongTick(time) : m_options.startTick;
}

}
