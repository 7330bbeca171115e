#pragma once
#include "engine/engrave/marks/EngraveTextCell.h"

namespace NE {
class CEventInstrumentSoundChange;
class CLocation;

// Shows where a track changes its sound, with an optional label as its text. The change itself is
// an event of the track; mark and event point to each other, and deleting one deletes the other.
class CEngraveInstrumentSoundChange : public CEngraveTextCell
{
    OBJECT_CLASS(CEngraveInstrumentSoundChange)

public:
    enum Kind { BankAndProgram, KeySwitch, ChannelSwitch };

    explicit CEngraveInstrumentSoundChange(CUndoManager* undo = nullptr) : CEngraveTextCell(undo) {}
    // Without an event, one for bank 0 and program 0 is made at the slice.
    CEngraveInstrumentSoundChange(CUndoManager* undo, CTrackMeasureSlice* slice,
                                  CEventInstrumentSoundChange* event = nullptr);

    CEventInstrumentSoundChange* GetEvent() const { return m_event; }
    // Called by the event when it is deleted.
    void DetachEvent(CUndoManager* undo);
    CLocation GetLocation() const;

    // The event's values; setting one engraves the measure anew.
    int GetChangeKind() const;
    int GetBankOrChannel() const;
    int GetKeySwitchKey() const;
    struct Sound
    {
        int bank, program;
    };
    // No command uses these two.
    Sound GetBankAndProgram() const;
    const std::string& GetEventText() const;
    void SetChangeKind(CUndoManager* undo, int kind);
    // No command uses these four.
    void SetBankAndProgram(CUndoManager* undo, int bank, int program);
    void SetKeySwitchKey(CUndoManager* undo, int key);
    void SetChannelSwitch(CUndoManager* undo, int channel);
    void SetEventText(CUndoManager* undo, const std::string& text);

    void Delete(CUndoManager* undo, bool removeFromOwner = true) override;
    CEngraveInstrumentSoundChange* CloneToSlice(CUndoManager* undo,
                                                CTrackMeasureSlice* slice) override;
    // A labelled change is always shown.
    bool IsHidden(const CStaffDescription& staff, const CEngravingFilter& filter) const override;
    void CreateNotation(CUndoManager* undo, CScore* score) override;
    void Serialize(CArchive& archive) override;

private:
    CEventInstrumentSoundChange& GetRequiredEvent() const;
    void LinkEvent(CUndoManager* undo, CEventInstrumentSoundChange* event);

    CEventInstrumentSoundChange* m_event = nullptr;

    UNDO_STATE(CEngraveInstrumentSoundChange, CEngraveTextCell, m_event)
};

// Shows every sound change of the track that is not shown yet.
void CreateInstrumentSoundChangeEngraves(CTrack& track, CUndoManager* undo);
// For a MIDI file: changes come before the notes that they are for, and key switches are notes.
void PrepareSoundChangesForExport(CTrack& track, CUndoManager* undo);
}
