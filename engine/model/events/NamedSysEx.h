#pragma once
#include "Undo/src/UndoableList.h"

#include <cstdint>
#include <string>
#include <vector>

namespace NE {
class CMidiFile;

// A SysEx message with a name. Events of the song may refer to it, and it can be sent at the start of
// its device's track in a MIDI file.
class CNamedSysEx : public CUndoObj
{
    OBJECT_CLASS(CNamedSysEx)

public:
    explicit CNamedSysEx(CUndoManager* undo = nullptr) : CUndoObj(undo) {}

    const std::string& GetName() const { return m_name; }
    void SetName(CUndoManager* undo, std::string name);
    // The whole message, from F0 to F7.
    const std::vector<std::uint8_t>& GetData() const { return m_data; }
    void SetData(CUndoManager* undo, std::vector<std::uint8_t> data);
    bool IsSentAtStart() const { return m_sentAtStart; }
    void SetSentAtStart(CUndoManager* undo, bool sent);
    const std::string& GetDeviceName() const { return m_deviceName; }
    void SetDeviceName(CUndoManager* undo, std::string name);

    void Serialize(CArchive& archive) override;

private:
    friend class CNamedSysExList;

    std::string m_name = "unnamed";
    std::string m_deviceName;
    std::vector<std::uint8_t> m_data;
    bool m_sentAtStart = false;
    bool m_written = false; // by the MIDI export that is running

    UNDO_STATE(CNamedSysEx, CUndoObj, m_name, m_deviceName, m_data, m_sentAtStart)
};

// The song's named messages.
class CNamedSysExList : public CUndoableList<CNamedSysEx>
{
    OBJECT_CLASS(CNamedSysExList)

public:
    using CUndoableTyped::CUndoableTyped;

    CNamedSysEx* AddNew(CUndoManager* undo);
    CNamedSysEx* FindByName(const std::string& name) const;
    // The one with that name and these bytes, made if there is none: for events that come from another
    // song.
    CNamedSysEx* FindOrAddCopyOf(CUndoManager* undo, const CNamedSysEx& source);

    // For the MIDI export: each message goes into the first track of its device only.
    void ClearWrittenFlags();
    void WriteBatchesForDevice(CMidiFile& file, const std::string& deviceName);

    void OnUndoableDelete(CUndoManager* undo) override;
};
}
