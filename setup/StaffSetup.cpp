#include "setup/StaffSetup.h"

#include "engine/model/tracks/ChannelSettings.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Utility.h"
#include "grid/DialogGrid.h"
#include "platform/ui/Command.h"
#include "setup/SoundFields.h"
#include "view/BVView.h"
#include "view/Program.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"
#include "view/player/Player.h"

#include <set>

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
    bool hasNotes;

    bool operator==(const CStaffChoice&) const = default;
};

static constexpr int ThreeOctaves = 36; // the most that a staff transposes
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
    choice.hasNotes = track.ContainsNotes();
    return choice;
}

// The staves of a dialog, and behind them all other tracks: a new sound may concern these, too.
struct CStaffChoices
{
    CStaffChoices(const NE::CSong& song, std::vector<NE::CTrack*> staves,
                  NE::CMidiDeviceConfig& config)
        : tracks(std::move(staves))
    {
        for (NE::CTrack* track : song.GetTracks()) {
            if (!track->IsConductor() && !std::count(tracks.begin(), tracks.end(), track))
                tracks.push_back(track);
        }
        for (const NE::CTrack* track : tracks)
            before.push_back(Read(*track, config));
        now = before;
    }
    void Write(CUndoManager* undo) const;

    std::vector<NE::CTrack*> tracks;
    std::vector<CStaffChoice> before, now;
};

// Drums sound only on a drum channel, and notes only on another one. A staff that is written as at
// first again gets its first sound back. Returns whether the sound changed.
static bool FitSoundToForm(CStaffChoice& staff, const CSoundChoice& atFirst)
{
    CSoundChoice& sound = staff.sound;
    if (sound.drums == (staff.form != Pitched))
        return false;
    sound.drums = !sound.drums;
    if (sound.drums == atFirst.drums && sound.device == atFirst.device) {
        sound = atFirst;
        return true;
    }
    sound.program = 0; // the standard kit, or the piano
    if (!sound
             .drums) // a fixed channel could be that of another staff, whose sound would change too
        sound.channel = CSoundChoice::AutomaticChannel;
    else if (sound.device && sound.channel != CSoundChoice::AutomaticChannel)
        sound.channel = sound.device->GetDrumChannel(sound.channel);
    return true;
}

static bool IsSameSound(const CSoundChoice& a, const CSoundChoice& b)
{
    return a.device == b.device && a.bank == b.bank && a.program == b.program;
}

// Returns whether playing finds a channel for one more staff.
static bool IsChannelLeft(const std::vector<CStaffChoice>& staves, const CSoundChoice& sound)
{
    const NE::CMidiDevice& device = *sound.device;
    int left = 0;
    for (int channel = 0; channel < NE::CMidiDevice::Channels; ++channel)
        left += device.GetValidChannel(channel) == channel &&
                device.GetDrumChannels()[channel] == sound.drums &&
                std::none_of(staves.begin(), staves.end(), [&](const CStaffChoice& staff) {
                    return staff.sound.device == &device && staff.sound.channel == channel;
                });
    return left > std::count_if(staves.begin(), staves.end(), [&](const CStaffChoice& staff) {
               return staff.hasNotes && staff.sound.device == &device &&
                      staff.sound.channel == CSoundChoice::AutomaticChannel &&
                      staff.sound.drums == sound.drums;
           });
}

// A channel has one sound. So a staff that gets another sound than those on its channel leaves it; when no
// other channel is left, they all change. A staff that gets its first sound back returns. Returns whether
// the staff's channel changed.
static bool FitChannelToSound(std::vector<CStaffChoice>& staves, CSoundChoice& sound,
                              const CSoundChoice& atFirst)
{
    const int before = sound.channel;
    if (before == CSoundChoice::AutomaticChannel && IsSameSound(sound, atFirst))
        sound.channel = atFirst.channel;
    if (!sound.device || sound.channel == CSoundChoice::AutomaticChannel)
        return false;
    std::vector<CSoundChoice*> others;
    for (CStaffChoice& staff : staves) {
        if (staff.hasNotes && staff.sound.device == sound.device &&
            staff.sound.channel == sound.channel && !IsSameSound(staff.sound, sound))
            others.push_back(&staff.sound);
    }
    if (!others.empty() && IsChannelLeft(staves, sound))
        sound.channel = CSoundChoice::AutomaticChannel;
    else
        for (CSoundChoice* other : others) {
            other->bank = sound.bank;
            other->program = sound.program;
        }
    return sound.channel != before;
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
        if (now.sound.device != before.sound.device || now.sound.channel != before.sound.channel)
            NE::TakeChannelSettingsAlong(undo, track);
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

void CStaffChoices::Write(CUndoManager* undo) const
{
    for (std::size_t i = 0; i < tracks.size(); ++i)
        ::Write(undo, *tracks[i], before[i], now[i]);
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

void RunOneStaffSetup(CBVView& view, NE::CTrack& track)
{
    CPlayer& player = GetProgram()->GetPlayer();
    NE::CMidiDeviceConfig& config = *player.GetMidi().GetConfig();
    CStaffChoices staves(*view.GetSong(), { &track }, config);
    const CStaffChoice& before = staves.before.front();
    CStaffChoice& choice = staves.now.front();
    CSongForm form(*view.GetSong(), "Staff Setup");
    form.Text("Name", choice.name);
    form.Text("Short name", choice.shortName);
    form.Gap();
    AddSoundFields(form, config, choice.sound);
    form.Gap();
    form.Number("Sounds", choice.transposition,
                { -ThreeOctaves, ThreeOctaves, "semitones from written" })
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
        if (FitSoundToForm(choice, before.sound) ||
            (!IsSameSound(choice.sound, heard) &&
             FitChannelToSound(staves.now, choice.sound, before.sound)))
            form.Changed();
        if (std::exchange(heard, choice.sound) != choice.sound)
            ListenTo(config, choice.sound);
        staves.Write(undo);
    });
    if (answered && choice.sound != before.sound)
        player.UpdateSounds();
}

// ---- All staves in a table ----------------------------------------------------------------------

// "B♭  −2": the note that a written C sounds, and how far it is away.
static std::string DescribeTransposition(int semitones)
{
    static constexpr const char* Notes[] = { "C",  "D♭", "D",  "E♭", "E",  "F",
                                             "F♯", "G",  "A♭", "A",  "B♭", "B" };
    constexpr int Octave = 12;
    if (!semitones)
        return {};
    return std::string(Notes[(semitones % Octave + Octave) % Octave]) +
           (semitones < 0 ? "  −" : "  +") + std::to_string(std::abs(semitones));
}

static CForm::Texts GetTranspositions()
{
    CForm::Texts texts;
    for (int semitones = ThreeOctaves; semitones >= -ThreeOctaves; --semitones)
        texts.push_back(DescribeTransposition(semitones));
    return texts;
}

namespace {

class CStaffGrid : public CDialogGrid
{
public:
    // The table has a row for each of the first `rows` staves.
    CStaffGrid(std::vector<CStaffChoice>& staves, std::size_t rows,
               const NE::CMidiDeviceConfig& config,
               std::function<void(std::size_t staff)> onChange);

private:
    enum Column { Name = 1, ShortName, Device, Bank, Patch, Channel, Transposes, Drums };

    CGridStyle ReadCellStyle(int row, int col) const override;
    bool StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode mode) override;
    bool OnCellEditFinished(int row, int col) override;

    void WidenForChoices(int col);
    CForm::Texts GetChoices(int row, int col) const;
    std::string GetText(const CStaffChoice& staff, std::size_t row, int col) const;
    void NoteSoundNames();

    std::vector<CStaffChoice>& m_staves;
    const std::vector<CStaffChoice> m_atFirst;
    const std::vector<CSoundPart> m_parts;
    std::vector<CForm::Texts> m_soundNames; // of each staff; they are looked up in long lists
    std::function<void(std::size_t)> m_onChange;
};

CStaffGrid::CStaffGrid(std::vector<CStaffChoice>& staves, std::size_t rows,
                       const NE::CMidiDeviceConfig& config,
                       std::function<void(std::size_t)> onChange)
    : m_staves(staves), m_atFirst(staves), m_parts(GetSoundParts(config)), m_soundNames(rows),
      m_onChange(std::move(onChange))
{
    NoteSoundNames();
    SetRowCount(int(rows));
    SetColCount(Drums);
    GetParam().selectionFlags = CGridParam::SelectRows | CGridParam::SelectCells;
    TintCurrentRow();
    ApplyStyleToRange(CGridCellRange::Cols(Device, Transposes),
                      { .control = CGridControlId::ComboBox });
    ApplyStyleToRange(CGridCellRange::Cols(Channel, Channel), { .alignment = Qt::AlignRight });
    ApplyStyleToRange(CGridCellRange::Cols(Transposes, Transposes),
                      { .toolTip = "How far the instrument sounds from what is written" });
    ApplyStyleToRange(CGridCellRange::Cols(Drums, Drums), { .control = CGridControlId::CheckBox });
    ResizeColWidthsToFit();
    for (int col = Device; col <= Transposes; ++col)
        WidenForChoices(col);
    constexpr int RoomToType = 40;
    SetColWidth(Name, Name, GetColWidth(Name) + RoomToType);
    MoveCurrentCell(1, Name);
}

// Makes room for the longest entry of the column's lists, so that no choice is cut in the closed cell.
void CStaffGrid::WidenForChoices(int col)
{
    constexpr int ArrowAndMargins = 34;
    std::set<std::string> choices; // most staves have the same ones
    for (int row = 1; row <= GetRowCount(); ++row) {
        const CForm::Texts offered = GetChoices(row, col);
        choices.insert(offered.begin(), offered.end());
    }
    int width = GetColWidth(col);
    for (const std::string& choice : choices)
        width = std::max(width, fontMetrics().horizontalAdvance(QString::fromStdString(choice)) +
                                    ArrowAndMargins);
    SetColWidth(col, col, width);
}

bool CStaffGrid::OnCellEditFinished(int row, int col)
{
    if (col == Device || col == Bank ||
        col == Drums) // the staff has other sounds to choose from now
        WidenForChoices(Patch);
    if (col == Device)
        WidenForChoices(Bank);
    m_onChange(std::size_t(row - 1));
    return true;
}

void CStaffGrid::NoteSoundNames()
{
    for (std::size_t row = 0; row < m_soundNames.size(); ++row) {
        const CSoundChoice& sound = m_staves[row].sound;
        m_soundNames[row].clear();
        for (const CSoundPart& part : m_parts) {
            const int place = part.find(sound);
            m_soundNames[row].push_back(place < 0 ? "" : part.names(sound)[std::size_t(place)]);
        }
    }
}

std::string CStaffGrid::GetText(const CStaffChoice& staff, std::size_t row, int col) const
{
    switch (col) {
    case Name: return staff.name;
    case ShortName: return staff.shortName;
    case Transposes: return DescribeTransposition(staff.transposition);
    case Drums: return staff.form == Pitched ? "0" : "1";
    default: return m_soundNames[row][std::size_t(col - Device)];
    }
}

CForm::Texts CStaffGrid::GetChoices(int row, int col) const
{
    if (col == Transposes)
        return GetTranspositions();
    return m_parts[std::size_t(col - Device)].names(m_staves[std::size_t(row - 1)].sound);
}

CGridStyle CStaffGrid::ReadCellStyle(int row, int col) const
{
    static constexpr const char* Headings[] = { "",      "Staff",   "Short name", "Device", "Bank",
                                                "Patch", "Channel", "Transposes", "Drums" };
    if (row == 0)
        return { .value = Headings[col] };
    if (col == 0)
        return {};
    const std::size_t place = std::size_t(row - 1);
    CGridStyle style{ .value = GetText(m_staves[place], place, col) };
    if (col >= Device && col <= Transposes)
        style.choiceList = [this, row, col] { return GetChoices(row, col); };
    return style;
}

bool CStaffGrid::StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode)
{
    CStaffChoice& staff = m_staves[std::size_t(row - 1)];
    const std::string text = style.value.value_or("");
    if (col == Name) {
        staff.name = text;
    } else if (col == ShortName) {
        staff.shortName = text;
    } else if (col == Drums) {
        staff.form = text == "1" ? DrumsOnFiveLines : Pitched;
        FitSoundToForm(staff, m_atFirst[std::size_t(row - 1)].sound);
    } else {
        const CForm::Texts choices = GetChoices(row, col);
        const auto found = std::find(choices.begin(), choices.end(), text);
        if (found == choices.end())
            return true;
        const auto place = found - choices.begin();
        if (col == Transposes)
            staff.transposition = ThreeOctaves - int(place);
        else
            m_parts[std::size_t(col - Device)].choose(staff.sound, std::size_t(place));
        if (col >= Device && col <= Patch)
            FitChannelToSound(m_staves, staff.sound, m_atFirst[std::size_t(row - 1)].sound);
    }
    NoteSoundNames();
    return true;
}

}

static void SetUpStaves(CBVView& view)
{
    CPlayer& player = GetProgram()->GetPlayer();
    NE::CMidiDeviceConfig& config = *player.GetMidi().GetConfig();
    CSongForm form(*view.GetSong(), "Staff Setup");
    const std::vector<NE::CTrack*> tracks = form.FindStaves();
    CStaffChoices staves(*view.GetSong(), tracks, config);
    std::vector<CStaffChoice> heard = staves.before;
    auto* grid = new CStaffGrid(staves.now, tracks.size(), config, [&](std::size_t staff) {
        const CSoundChoice& sound = staves.now[staff].sound;
        if (std::exchange(heard[staff].sound, sound) != sound)
            ListenTo(config, sound);
        form.Changed();
    });
    form.Widget("", grid, staves.now);
    form.Require([grid] { return grid->TransferCurrentCell(); }, ""); // the table says why
    const std::vector<NE::CTrack*> region = view.GetRegion().GetTracks();
    const auto chosen =
        std::find_first_of(tracks.begin(), tracks.end(), region.begin(), region.end());
    if (chosen != tracks.end())
        grid->MoveCurrentCell(int(chosen - tracks.begin()) + 1, 1);
    grid->setFocus();
    form.Note([] { return "A new sound is heard at once."; });
    const bool answered = form.EditLive([&](CUndoManager* undo) { staves.Write(undo); });
    if (answered && staves.now != staves.before)
        player.UpdateSounds();
}

static const CCommands commands = {
    { .name = "StaffSetup",
      .text = "&Staff setup...",
      .letters = "qssu",
      .status = "Choose the names and the sounds of all staves",
      .run = SetUpStaves },
    { .name = "InstrumentSound",
      .text = "&Instrument sound...",
      .status = "Choose the names and the sound of the staff",
      .run = AlsoWhilePlaying([](CBVView& view) {
          if (const NE::CStaffDescription* staff = view.GetClickedStaff())
              RunOneStaffSetup(view, *staff->GetTrack());
      }) },
};
