#include "setup/DeviceTest.h"

#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Utility.h"
#include "platform/ui/MessageBox.h"
#include "platform/ui/WinApp.h"
#include "view/BVView.h"
#include "view/Program.h"
#include "view/SongDocument.h"
#include "view/player/Player.h"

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

// In a window of its own; there is nothing in it to undo or to save. Null when there is no window.
static CBVView* ShowSong(const char* title, const std::function<void(NE::CSong&)>& write)
{
    GetProgram()->GetPlayer().Stop();
    auto* document = dynamic_cast<CSongDocument*>(
        CWinApp::Get()->GetDocManager()->GetTemplates().front()->OpenDocumentFile(""));
    if (!document)
        return nullptr;
    document->SetTitle(title);
    document->GetSong()->SetUndoEnabled(false);
    write(*document->GetSong());
    document->UpdateAllViews(nullptr, HintEngrave);
    document->SetModifiedFlag(false);
    return dynamic_cast<CBVView*>(document->GetViews().front());
}

static void KeepMeasures(NE::CConductor& conductor, int count)
{
    conductor.DeleteMeasures(nullptr, count, conductor.GetMeasureCount() - count);
}

// -- A tune to hear whether it works ----------------------------------------------------------

static void WriteTune(NE::CSong& song, const NE::CMidiDevice& device)
{
    KeepMeasures(*song.GetConductor(), Measures);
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
    const NE::CMidiDeviceConnection* connection = config.FindByDevice(&device);
    const auto& channels = connection->GetChannels();
    return std::find(channels.begin(), channels.end(), true) != channels.end();
}

void TestMidiDevice(NE::CMidiDevice& device)
{
    CPlayer& player = GetProgram()->GetPlayer();
    const NE::CMidiDeviceConfig& config = *player.GetMidi().GetConfig();
    if (!config.FindByDevice(&device))
        return;
    if (!HasChannel(config, device)) {
        AfxMessageBox("Cannot test playback for this device because no MIDI channels have been "
                      "enabled for it.  Turn on at least one of the channel buttons.");
        return;
    }
    if (CBVView* view =
            ShowSong("MIDI Device Test", [&](NE::CSong& song) { WriteTune(song, device); }))
        player.PlayAndClose(*view);
}

// -- The drums of a kit -----------------------------------------------------------------------

static void WriteHeading(NE::CSong& song, const std::string& text)
{
    NE::CFontDescription font = song.GetFonts().GetRoleFontDescription(
        *song.GetCurrentStaffArrangement(), NE::FontPageText);
    font.weight = 700;
    font.size = 120;
    int title = 0; // above the music: the heading stands between them
    for (const NE::CEngravePageText* other : song.GetPageTexts())
        title = std::min(title, other->GetYOffset());
    auto* heading = new NE::CEngravePageText(nullptr, &song);
    heading->SetText(nullptr, text);
    heading->SetPlacement(nullptr, true, true, 0, title / 2);
    heading->SetJustification(nullptr, NE::CEngravePageText::Centred);
    heading->SetPageSelection(nullptr, true, false, false);
    heading->SetFontIndex(nullptr, song.GetFonts().FindOrAddFont(font));
}

// The other pitch of a drum is told where it is another one.
static std::string GetDrumText(const NE::CDrumNote& drum, bool playbackPitches)
{
    const int other = playbackPitches ? drum.recordingPitch : drum.playbackPitch;
    return drum.playbackPitch == drum.recordingPitch
               ? drum.name
               : drum.name + '\n' + (playbackPitches ? "Recording" : "Playback") +
                     " Pitch: " + NE::FormatPitchName(other);
}

static void WriteDrums(NE::CSong& song, const NE::CMidiProgram& kit, bool playbackPitches)
{
    constexpr int InMeasure = 4, Quarter = 480, MiddleC = 60, Loud = 96, Silent = 1;
    NE::CFontDescription font =
        song.GetFonts().GetRoleFontDescription(*song.GetCurrentStaffArrangement(), NE::FontLyrics);
    font.weight = 400;
    font.size = 80;
    const int fontIndex = song.GetFonts().FindOrAddFont(font);
    NE::CConductor& conductor = *song.GetConductor();
    const int measures = std::max((int(kit.GetDrumNotes().Size()) + InMeasure - 1) / InMeasure, 1);
    conductor.AppendMeasures(nullptr, measures, true);
    KeepMeasures(conductor, measures);
    NE::CTrack& track = *song.GetTracks().GetLastTrack();
    int number = 0;
    for (const NE::CDrumNote* drum : kit.GetDrumNotes()) {
        const int pitch = playbackPitches ? drum->playbackPitch : drum->recordingPitch;
        const NE::CLocation place(number / InMeasure, number % InMeasure * Quarter);
        if (number++ % InMeasure == 0)
            track.SetClefForMeasures(nullptr, place.measure, place.measure,
                                     pitch < MiddleC ? NE::ClefBass : NE::ClefTreble);
        // A pitch that plays another drum is only to be read.
        const bool plays = playbackPitches || drum->playbackPitch == drum->recordingPitch;
        track.AddNote(nullptr, { .start = place,
                                 .duration = Quarter,
                                 .pitch = pitch,
                                 .velocity = plays ? Loud : Silent });
        auto* name = track.MakeMark<NE::CEngraveLyric>(nullptr, place);
        name->SetText(nullptr, GetDrumText(*drum, playbackPitches));
        name->SetFontIndex(nullptr, fontIndex);
    }
}

void CreateDrumMapSong(NE::CMidiDevice& device, const NE::CMidiProgram& kit, bool playbackPitches)
{
    const char* title =
        playbackPitches ? "Drum Note Playback Pitches" : "Drum Note Recording Pitches";
    CBVView* view = ShowSong(title, [&](NE::CSong& song) {
        song.SetTitle(nullptr, title);
        song.SetMeasureNumbering(nullptr, 1, 0);
        NE::CTrack& track = *song.GetTracks().GetLastTrack();
        track.SetName(nullptr, "Drum Notes");
        track.SetMidiDeviceName(nullptr, device.GetName());
        track.SetMidiChannel(nullptr, device.GetDrumChannel(0));
        WriteHeading(song, "Device=" + device.GetName() + " | Bank=" + kit.GetBank()->GetName() +
                               " | Patch=" + kit.GetName());
        WriteDrums(song, kit, playbackPitches);
    });
    if (view)
        view->SetPageView(true);
}
