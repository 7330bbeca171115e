#pragma once
#include "engine/model/events/Event.h"

namespace NE {
class CEngraveInstrumentSoundChange;

// A change of sound that the score shows as a text: a bank and program, a key switch (a short note
// that chooses how a sampled instrument plays) or another channel for what follows.
class CEventInstrumentSoundChange : public CEvent
{
    OBJECT_CLASS(CEventInstrumentSoundChange)
    UNDO_STATE(CEventInstrumentSoundChange, CEvent, m_kind, m_value, m_program, m_engrave, m_text)

public:
    enum Kind : int { BankProgram = 0, KeySwitch = 1, ChannelSwitch = 2 };

    CEventInstrumentSoundChange() = default;
    // The value is the bank, the key or the channel. Put next to the neighbour, when there is one.
    CEventInstrumentSoundChange(CUndoManager* undo, CEventStream* stream, int tick, int kind,
                                int value, int program, CEngraveInstrumentSoundChange* engrave,
                                CEvent* neighbour = nullptr);
    void Serialize(CArchive& archive) override;

    int GetKind() const { return m_kind; }
    const char* GetKindName() const;
    int GetValue() const { return m_value; }
    int GetBank() const { return m_value; }
    int GetKey() const { return m_value & 0xFF; }
    int GetChannel() const { return m_value; }
    int GetProgram() const { return m_program; }
    const std::string& GetText() const { return m_text; }
    CEngraveInstrumentSoundChange* GetEngrave() const { return m_engrave; }

    void SetBankProgram(CUndoManager* undo, int bank, int program);
    void SetKeySwitch(CUndoManager* undo, int pitch);
    void SetChannelSwitch(CUndoManager* undo, int channel);
    void SetKind(CUndoManager* undo, int kind);
    void SetText(CUndoManager* undo, const std::string& text); // No command uses this.
    void SetEngrave(CUndoManager* undo, CEngraveInstrumentSoundChange* engrave);

    CEvent* CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const override;
    void Delete(CUndoManager* undo) override; // with the text in the score
    void DetachEngraves(CUndoManager* undo) override;
    int GetTime() const override; // one tick before the notes that it stands over
    CNotation* GetNotation() const override;
    bool IsDuplicateOf(const CEvent& other) const override;
    bool IsStateEvent() const override { return true; }
    bool Supersedes(const CEvent& other) const override;
    bool IsChasedEvent() const override { return true; }
    bool IsCopiedWithNotation() const override { return true; }
    void SchedulePlayback(CTrack* track, int offset, CPlaybackSchedule& schedule,
                          int channel) override;
    void WriteToMidiFile(CMidiFile& file, int channel) override;
    bool PassesFilter(const CEventListFilter& filter) const override;

    std::optional<std::string> GetListCellText(int column, NumberMode mode) const override;
    std::optional<std::uint32_t> GetListRowColour(bool marked) const override;
    bool EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                      const std::string& text, std::string& error) override;

private:
    bool EditBank(CSong& song, CUndoManager* undo, NumberMode mode, const std::string& text,
                  std::string& error);
    bool EditProgram(CSong& song, CUndoManager* undo, NumberMode mode, const std::string& text,
                     std::string& error);

    std::int32_t m_kind = BankProgram;
    std::uint16_t m_value = 0;
    std::uint8_t m_program = 0;
    CEngraveInstrumentSoundChange* m_engrave = nullptr;
    std::string m_text;
};
}
