#pragma once
#include "engine/playback/devices/MidiConfigNode.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace NE {
class CMidiBank;
class CMidiDevice;

// The sounds of an instrument: banks hold programs, and a program that is a drum kit says which
// drum each pitch plays. The program "Default Patch" supplies the drum notes for all programs of
// its bank that have none of their own.
class CDrumNote : public CMidiConfigNode
{
    OBJECT_CLASS(CDrumNote)

public:
    static constexpr int DefaultNotehead = 220;

    using CMidiConfigNode::CMidiConfigNode;
    void Serialize(CArchive& archive) override;

    std::string name;
    int notehead = DefaultNotehead;
    std::uint8_t playbackPitch = 60;  // is sent
    std::uint8_t recordingPitch = 60; // comes in
};
const char* GetNoteheadName(int notehead);
// No command uses these two.
int ParseNoteheadName(std::string_view name);
int GetNoteheadGlyph(int kind); // for kinds 1 to 4 a character of the music font

class CListDrumNote : public CMidiNodeList<CDrumNote>
{
    OBJECT_CLASS(CListDrumNote)

public:
    using CMidiNodeList::CMidiNodeList;
    CDrumNote* InsertDrumNote(const CDrumNote* before = nullptr);
    void CopyDrumNotesFrom(const CListDrumNote& other);
};

class CMidiProgram : public CMidiConfigNode
{
    OBJECT_CLASS(CMidiProgram)

public:
    static constexpr int DefaultPatch = 128; // as a number

    CMidiProgram() = default; // for the archive
    CMidiProgram(CMidiConfigNode* list, int number, std::string name);
    void Serialize(CArchive& archive) override;

    int GetNumber() const { return m_number; }
    const std::string& GetName() const { return m_name; }
    void SetName(std::string name);
    CMidiBank* GetBank() const;

    CListDrumNote& GetDrumNotes() const { return *m_drumNotes; }
    bool HasDrumNotes() const { return !m_drumNotes->IsEmpty(); }
    // With fallback the bank's default patch is asked too.
    const CDrumNote* FindDrumNote(int pitch, bool fallback = true) const;
    const CDrumNote* FindDrumNoteByRecordingPitch(int pitch) const; // No command uses this.
    void FillGeneralMidiDrumNotes();

    void GetOwned(Nodes& owned) const override { owned.push_back(m_drumNotes.get()); }
    void ForgetOwned() override { m_drumNotes.release(); }

private:
    int m_number = 0;
    std::string m_name;
    std::unique_ptr<CListDrumNote> m_drumNotes;
};

class CListMidiProgram : public CMidiNodeList<CMidiProgram>
{
    OBJECT_CLASS(CListMidiProgram)
    using CMidiNodeList::CMidiNodeList;
};

class CMidiBank : public CMidiConfigNode
{
    OBJECT_CLASS(CMidiBank)

public:
    CMidiBank() = default; // for the archive
    CMidiBank(CMidiConfigNode* list, int value, std::string name);
    void Serialize(CArchive& archive) override;

    const std::string& GetName() const { return m_name; }
    void SetName(std::string name);
    int GetValue() const { return m_value; } // 14 bits
    void SetValue(int value);
    CMidiDevice* GetDevice() const;

    CListMidiProgram& GetPrograms() const { return *m_programs; }
    CMidiProgram* FindProgram(int number) const;
    CMidiProgram* AddProgram(int number, std::string name);
    CMidiProgram* GetDefaultPatch(bool create);
    const CDrumNote* FindDrumNote(int program, int pitch) const; // No command uses this.
    bool HasDrumNotes() const;
    void CopyProgramsFrom(const CMidiBank& other);
    // 128 programs and the drum kit; channel 10 becomes the device's only one for drums.
    void FillGeneralMidi();

    // As the user types the number: "1,2" or "130", as the device counts banks.
    std::string FormatNumber() const;
    // "(001,002d)* Name": d for drums, the star for the device's first bank.
    std::string FormatBankText(bool number, bool markDefault) const;

    void GetOwned(Nodes& owned) const override { owned.push_back(m_programs.get()); }
    void ForgetOwned() override { m_programs.release(); }

private:
    std::string m_name;
    int m_value = 0;
    std::unique_ptr<CListMidiProgram> m_programs;
};

class CListMidiBank : public CMidiNodeList<CMidiBank>
{
    OBJECT_CLASS(CListMidiBank)
    using CMidiNodeList::CMidiNodeList;
};
}
