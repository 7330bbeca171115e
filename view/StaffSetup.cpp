#include "view/StaffSetup.h"

#include "engine/model/TrackList.h"
#include "engine/model/Utility.h"
#include "view/BVView.h"
#include "view/Player.h"
#include "view/Program.h"
#include "view/SongForm.h"
#include "view/SoundFields.h"

// How the staff is written. Drums on one line all stand at one pitch.
enum StaffForm { Pitched, DrumsOnFiveLines, DrumsOnOneLine };

struct CStaffChoice
{
    std::string name, shortName;
    CSoundChoice sound;
    int transposition;
    int form;
    int drum;     // on one line
    int notehead; // 0: what the drum has

    bool operator==(const CStaffChoice&) const = default;
};

static constexpr int Noteheads[] = { 0, 4, 220, 222, 224, 226, 228 };

static CStaffChoice Read(const NE::CTrack& track, NE::CMidiDeviceConfig& config)
{
    constexpr int Snare = 38;
    const NE::InstrumentSettings& instrument = track.GetInstrument();
    CStaffChoice choice;
    choice.name = track.GetName();
    choice.shortName = track.GetShortName();
    NE::CMidiDevice* device = config.FindDevice(instrument.deviceName);
    choice.sound = { device ? device : config.GetDefaultOutputDevice(), instrument.bank,
                     instrument.program, instrument.channel, track.IsPercussion() };
    choice.transposition = track.GetTransposition();
    choice.form = !track.IsPercussion()                              ? Pitched
                  : track.GetStaffKind() == NE::CTrack::OneLineStaff ? DrumsOnOneLine
                                                                     : DrumsOnFiveLines;
    choice.drum = track.GetPercussionDisplayPitch();
    if (choice.form == Pitched || choice.drum == NE::CTrack::NoDisplayPitch)
        choice.drum = Snare;
    choice.notehead = track.IsNoteheadFromDrumMap() ? 0 : track.GetPercussionNotehead();
    return choice;
}

static void Write(CUndoManager* undo, NE::CTrack& track, const CStaffChoice& before,
                  const CStaffChoice& now)
{
    if (now.name != before.name)
        track.SetName(undo, now.name);
    if (now.shortName != before.shortName)
        track.SetShortName(undo, now.shortName);
    if (now.name != before.name || now.shortName != before.shortName)
        track.GetSong()->GetConductor()->MarkAllMeasuresForRelayout(undo);
    if (now.sound.device && now.sound != before.sound) {
        track.SetMidiDeviceName(undo, now.sound.device->GetName());
        track.SetMidiProgram(undo, now.sound.device, now.sound.bank, now.sound.program, true);
        track.SetMidiChannel(undo, now.sound.channel);
    }
    if (now.transposition != before.transposition) {
        track.SetTransposition(undo, now.transposition);
        track.MarkAllMeasuresForEngraving(undo);
    }
    if (now.form != before.form || now.drum != before.drum)
        track.SetPercussionStaff(undo, now.form != Pitched,
                                 now.form == DrumsOnOneLine ? NE::CTrack::OneLineStaff
                                                            : NE::CTrack::NormalStaff,
                                 false, now.drum);
    if (now.notehead != before.notehead) {
        track.SetNoteheadFromDrumMap(undo, !now.notehead);
        if (now.notehead)
            track.SetPercussionNotehead(undo, now.notehead);
        else
            track.UpdatePercussionNotehead(undo);
        track.MarkAllMeasuresForEngraving(undo);
    }
}

static CForm::Texts GetNoteheadNames()
{
    CForm::Texts names{ "as the drum has it" };
    for (const int notehead : Noteheads) {
        if (notehead)
            names.push_back(NE::GetNoteheadName(notehead));
    }
    return names;
}

void SetUpStaff(CBVView& view, NE::CTrack& track)
{
    constexpr int Octaves = 36;
    CPlayer& player = GetProgram()->GetPlayer();
    NE::CMidiDeviceConfig& config = *player.GetMidi().GetConfig();
    const CStaffChoice before = Read(track, config);
    CStaffChoice choice = before;
    CSongForm form(*view.GetSong(), "Staff Setup");
    form.Text("Name", choice.name);
    form.Text("Short name", choice.shortName);
    form.Gap();
    AddSoundFields(form, config, choice.sound);
    form.Gap();
    form.Number("Sounds", choice.transposition, { -Octaves, Octaves, "semitones from written" })
        .Tip("-2 for an instrument in B flat, -9 for one in E flat");
    form.DropDown("Written as", choice.form, { "Notes", "Drums", "Drums on one line" });
    const auto oneLine = [&] { return choice.form == DrumsOnOneLine; };
    CForm::Texts drums;
    for (int pitch = 0; pitch < 128; ++pitch)
        drums.push_back(NE::FormatPitchName(pitch, true) + "  " + NE::GetGMDrumName(pitch));
    form.DropDown("Drum", choice.drum, drums).EnabledIf(oneLine);
    const std::vector<int> heads(std::begin(Noteheads), std::end(Noteheads));
    form.DropDown("Head", PlaceIn(heads, choice.notehead), GetNoteheadNames()).EnabledIf(oneLine);

    CSoundChoice heard = before.sound;
    const bool answered = form.EditLive([&](CUndoManager* undo) {
        choice.sound.drums = choice.form != Pitched;
        if (std::exchange(heard, choice.sound) != choice.sound)
            ListenTo(config, choice.sound);
        Write(undo, track, before, choice);
    });
    if (answered && choice.sound != before.sound)
        player.UpdateSounds();
}
