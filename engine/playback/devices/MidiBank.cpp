#include "engine/playback/devices/MidiBank.h"

#include "engine/model/values/Utility.h"
#include "engine/playback/devices/MidiDevice.h"

#include <cstdio>

namespace NE {

PERSISTENT_CLASS(CDrumNote, CMidiConfigNode, 513)
PERSISTENT_CLASS(CListDrumNote, CMidiConfigNode, 513)
PERSISTENT_CLASS(CMidiProgram, CMidiConfigNode, 513)
PERSISTENT_CLASS(CListMidiProgram, CMidiConfigNode, 513)
PERSISTENT_CLASS(CMidiBank, CMidiConfigNode, 513)
PERSISTENT_CLASS(CListMidiBank, CMidiConfigNode, 513)

// ---- Drum notes ---------------------------------------------------------------------------------
void CDrumNote::Serialize(CArchive& ar)
{
    CMidiConfigNode::Serialize(ar);
    ar.Text(name);
    ar.UInt16(notehead);
    ar.UInt8(playbackPitch);
    ar.UInt8(recordingPitch);
}

namespace {

struct NoteheadRow
{
    int first, last;
    const char* name;
};
constexpr NoteheadRow Noteheads[] = {
    { 4, 4, "notehead" },     { 219, 220, "X" },      { 221, 222, "+" },
    { 223, 224, "triangle" }, { 225, 226, "square" }, { 227, 228, "diamond" },
};

}

const char* GetNoteheadName(int notehead)
{
    for (const NoteheadRow& row : Noteheads) {
        if (notehead >= row.first && notehead <= row.last)
            return row.name;
    }
    return "?";
}

int ParseNoteheadName(std::string_view name)
{
    for (const NoteheadRow& row : Noteheads) {
        if (row.first != row.last && EqualsIgnoringCase(name, row.name))
            return row.last;
    }
    return CDrumNote::DefaultNotehead;
}

int GetNoteheadGlyph(int kind) { return kind >= 1 && kind <= 4 ? 67 + kind : kind; }

CDrumNote* CListDrumNote::InsertDrumNote(const CDrumNote* before)
{
    return Add(new CDrumNote(this), before);
}

void CListDrumNote::CopyDrumNotesFrom(const CListDrumNote& other)
{
    for (const CDrumNote* note : other) {
        CDrumNote* copy = InsertDrumNote();
        copy->name = note->name;
        copy->notehead = note->notehead;
        copy->playbackPitch = note->playbackPitch;
        copy->recordingPitch = note->recordingPitch;
    }
}

// ---- Programs -----------------------------------------------------------------------------------
CMidiProgram::CMidiProgram(CMidiConfigNode* list, int number, std::string name)
    : CMidiConfigNode(list), m_number(number), m_drumNotes(std::make_unique<CListDrumNote>(this))
{
    SetName(std::move(name));
}

void CMidiProgram::Serialize(CArchive& ar)
{
    CMidiConfigNode::Serialize(ar);
    ar.Int16(m_number);
    ar.Text(m_name);
    SerializeOwned(ar, m_drumNotes);
}

void CMidiProgram::SetName(std::string name)
{
    SetModified();
    m_name = m_number == DefaultPatch ? "Default Patch" : std::move(name);
}

CMidiBank* CMidiProgram::GetBank() const
{
    return GetParent() ? As<CMidiBank>(GetParent()->GetParent()) : nullptr;
}

const CDrumNote* CMidiProgram::FindDrumNote(int pitch, bool fallback) const
{
    for (const CDrumNote* note : *m_drumNotes) {
        if (note->playbackPitch == pitch)
            return note;
    }
    CMidiBank* bank = fallback && m_number != DefaultPatch ? GetBank() : nullptr;
    const CMidiProgram* patch = bank ? bank->GetDefaultPatch(false) : nullptr;
    return patch ? patch->FindDrumNote(pitch, false) : nullptr;
}

const CDrumNote* CMidiProgram::FindDrumNoteByRecordingPitch(int pitch) const
{
    for (const CDrumNote* note : *m_drumNotes) {
        if (note->recordingPitch == pitch)
            return note;
    }
    return nullptr;
}

void CMidiProgram::FillGeneralMidiDrumNotes()
{
    SetModified();
    m_drumNotes->DeleteAll();
    for (int pitch = LowestGMDrum; pitch <= HighestGMDrum; ++pitch) {
        CDrumNote* note = m_drumNotes->InsertDrumNote();
        note->name = GetGMDrumName(pitch);
        note->playbackPitch = note->recordingPitch = static_cast<std::uint8_t>(pitch);
    }
}

// ---- Banks --------------------------------------------------------------------------------------
CMidiBank::CMidiBank(CMidiConfigNode* list, int value, std::string name)
    : CMidiConfigNode(list), m_name(std::move(name)), m_value(value),
      m_programs(std::make_unique<CListMidiProgram>(this))
{
}

void CMidiBank::Serialize(CArchive& ar)
{
    CMidiConfigNode::Serialize(ar);
    ar.Text(m_name);
    ar.Int16(m_value);
    SerializeOwned(ar, m_programs);
}

void CMidiBank::SetName(std::string name)
{
    SetModified();
    m_name = std::move(name);
}

void CMidiBank::SetValue(int value)
{
    SetModified();
    m_value = value;
}

CMidiDevice* CMidiBank::GetDevice() const
{
    return GetParent() ? As<CMidiDevice>(GetParent()->GetParent()) : nullptr;
}

CMidiProgram* CMidiBank::FindProgram(int number) const
{
    for (CMidiProgram* program : *m_programs) {
        if (program->GetNumber() == number)
            return program;
    }
    return nullptr;
}

CMidiProgram* CMidiBank::AddProgram(int number, std::string name)
{
    return m_programs->Add(new CMidiProgram(m_programs.get(), number, std::move(name)));
}

CMidiProgram* CMidiBank::GetDefaultPatch(bool create)
{
    CMidiProgram* patch = FindProgram(CMidiProgram::DefaultPatch);
    return patch || !create ? patch : AddProgram(CMidiProgram::DefaultPatch, {});
}

const CDrumNote* CMidiBank::FindDrumNote(int program, int pitch) const
{
    const CMidiProgram* found = FindProgram(program);
    return found ? found->FindDrumNote(pitch) : nullptr;
}

bool CMidiBank::HasDrumNotes() const
{
    return std::any_of(m_programs->begin(), m_programs->end(),
                       [](const CMidiProgram* program) { return program->HasDrumNotes(); });
}

void CMidiBank::CopyProgramsFrom(const CMidiBank& other)
{
    for (const CMidiProgram* program : other.GetPrograms())
        AddProgram(program->GetNumber(), program->GetName())
            ->GetDrumNotes()
            .CopyDrumNotesFrom(program->GetDrumNotes());
}

void CMidiBank::FillGeneralMidi()
{
    SetModified();
    m_programs->DeleteAll();
    if (CMidiDevice* device = GetDevice()) {
        CMidiDevice::ChannelFlags drums{};
        drums[9] = true;
        device->SetDrumChannels(drums);
    }
    for (int program = 0; program < 128; ++program)
        AddProgram(program, GetGMProgramNames(program).longName);
    GetDefaultPatch(true)->FillGeneralMidiDrumNotes();
}

std::string CMidiBank::FormatNumber() const
{
    const CMidiDevice* device = GetDevice();
    if (device && device->GetBankSelectMethod() != 0)
        return std::to_string(m_value);
    const int low = m_value % 128;
    return std::to_string(m_value / 128) + (low ? ',' + std::to_string(low) : std::string());
}

std::string CMidiBank::FormatBankText(bool number, bool markDefault) const
{
    const CMidiDevice* device = GetDevice();
    std::string text;
    if (number) {
        const char* drums = HasDrumNotes() ? "d" : "";
        char buffer[32];
        if (device && device->GetBankSelectMethod() != 0)
            std::snprintf(buffer, sizeof buffer, "(%03i%s)", m_value, drums);
        else
            std::snprintf(buffer, sizeof buffer, "(%03i,%03i%s)", m_value / 128, m_value % 128,
                          drums);
        text = buffer;
    }
    if (markDefault)
        text += device && device->GetDefaultBank() == this ? '*' : ' ';
    return text + ' ' + m_name;
}

}
