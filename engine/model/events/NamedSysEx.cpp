#include "engine/model/events/NamedSysEx.h"

#include "engine/model/events/MidiFile.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <utility>

namespace NE {

PERSISTENT_CLASS(CNamedSysEx, CUndoObj, 513)
PERSISTENT_CLASS(CNamedSysExList, CUndoableObList, 513)

void CNamedSysEx::SetName(CUndoManager* undo, std::string name)
{
    RecordChange(undo);
    m_name = std::move(name);
}

void CNamedSysEx::SetData(CUndoManager* undo, std::vector<std::uint8_t> data)
{
    RecordChange(undo);
    m_data = std::move(data);
}

void CNamedSysEx::SetSentAtStart(CUndoManager* undo, bool sent)
{
    RecordChange(undo);
    m_sentAtStart = sent;
}

void CNamedSysEx::SetDeviceName(CUndoManager* undo, std::string name)
{
    RecordChange(undo);
    m_deviceName = std::move(name);
}

void CNamedSysEx::Serialize(CArchive& ar)
{
    ar.Text(m_name);
    auto size = static_cast<std::uint32_t>(m_data.size());
    ar.UInt32(size);
    ar.UInt8(m_sentAtStart);
    ar.Text(m_deviceName);
    ar.Bytes(m_data, size);
}

CNamedSysEx* CNamedSysExList::AddNew(CUndoManager* undo)
{
    auto* batch = new CNamedSysEx(undo);
    Add(undo, batch);
    return batch;
}

CNamedSysEx* CNamedSysExList::FindByName(const std::string& name) const
{
    for (CNamedSysEx* batch : *this) {
        if (batch->GetName() == name)
            return batch;
    }
    return nullptr;
}

CNamedSysEx* CNamedSysExList::FindOrAddCopyOf(CUndoManager* undo, const CNamedSysEx& source)
{
    for (CNamedSysEx* batch : *this) {
        if (batch->GetName() == source.GetName() && batch->GetData() == source.GetData())
            return batch;
    }
    CNamedSysEx* copy = AddNew(undo);
    copy->SetName(undo, source.GetName());
    copy->SetData(undo, source.GetData());
    copy->SetDeviceName(undo, source.GetDeviceName());
    copy->SetSentAtStart(undo, source.IsSentAtStart());
    return copy;
}

void CNamedSysExList::ClearWrittenFlags()
{
    for (CNamedSysEx* batch : *this)
        batch->m_written = false;
}

void CNamedSysExList::WriteBatchesForDevice(CMidiFile& file, const std::string& deviceName)
{
    for (CNamedSysEx* batch : *this) {
        if (batch->m_sentAtStart && !batch->m_written && batch->m_deviceName == deviceName) {
            file.WriteSysEx(0, batch->m_data);
            batch->m_written = true;
        }
    }
}

void CNamedSysExList::OnUndoableDelete(CUndoManager* undo)
{
    for (CNamedSysEx* batch : *this)
        batch->DeleteUndoable(undo);
    RemoveAll(undo);
}

}
