#include "view/DeviceTest.h"

#include "engine/model/Conductor.h"
#include "engine/model/TrackList.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/WinApp.h"
#include "view/BVView.h"
#include "view/Player.h"
#include "view/Program.h"
#include "view/SongDocument.h"

// Up and down a chord, and the chord itself: high and low, short and held.
struct CTestNote
{
    int measure, position, duration, pitch;
};
static constexpr CTestNote Tune[] = { { 0, 0, 480, 60 },   { 0, 480, 480, 64 },
                                      { 0, 960, 480, 67 }, { 0, 1440, 480, 72 },
                                      { 1, 0, 480, 67 },   { 1, 480, 480, 64 },
                                      { 1, 960, 960, 60 }, { 1, 960, 960, 64 },
                                      { 1, 960, 960, 67 } };
static constexpr int Measures = 2;

static void WriteTune(NE::CSong& song, const NE::CMidiDevice& device)
{
    NE::CConductor& conductor = *song.GetConductor();
    conductor.DeleteMeasures(nullptr, Measures, conductor.GetMeasureCount() - Measures);
    NE::CTrack& track = *song.GetTracks().GetLastTrack();
    track.SetName(nullptr, device.GetName());
    track.SetMidiDeviceName(nullptr, device.GetName());
    track.SetMidiProgram(nullptr, &device, device.GetFirstBankValue(), 0, true);
    for (const CTestNote& note : Tune)
        track.AddNote(nullptr, { .start = NE::CLocation(note.measure, note.position),
                                 .duration = note.duration,
                                 .pitch = note.pitch,
                                 .velocity = 96 });
}

static bool HasChannel(const NE::CMidiDeviceConfig& config, const NE::CMidiDevice& device)
{
    const NE::CMidiDeviceConnection* connection = config.FindOutput(&device);
    const auto& channels = connection->GetChannels();
    return std::find(channels.begin(), channels.end(), true) != channels.end();
}

void TestMidiDevice(NE::CMidiDevice& device)
{
    CPlayer& player = GetProgram()->GetPlayer();
    const NE::CMidiDeviceConfig& config = *player.GetMidi().GetConfig();
    if (!config.FindOutput(&device))
        return;
    if (!HasChannel(config, device)) {
        AfxMessageBox("Cannot test playback for this device because no MIDI channels have been "
                      "enabled for it.  Turn on at least one of the channel buttons.");
        return;
    }
    player.Stop();
    auto* document = dynamic_cast<CSongDocument*>(
        CWinApp::Get()->GetDocManager()->GetTemplates().front()->OpenDocumentFile(""));
    if (!document)
        return;
    document->SetTitle("MIDI Device Test");
    NE::CSong& song = *document->GetSong();
    song.SetUndoEnabled(false);
    WriteTune(song, device);
    document->UpdateAllViews(nullptr, HintEngrave);
    document->SetModifiedFlag(false);
    if (auto* view = dynamic_cast<CBVView*>(document->GetViews().front()))
        player.PlayAndClose(*view);
}
