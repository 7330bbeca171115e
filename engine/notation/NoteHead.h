#pragma once
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"

#include <cstdint>
#include <optional>

namespace NE {
class CEngraveNote;
class CTie;

// One note of a chord, with its accidental and dots. It shows one written piece of a note of the
// song. Engraving sets the fields.
class CNoteHead : public CNotationLinkedToEngrave
{
    OBJECT_CLASS(CNoteHead)

public:
    // Without a piece of its own, it continues the one before it in the tie.
    CNoteHead(CChord& chord, int step, int pitch, CEngraveNote* note);
    ~CNoteHead() override;

    CChord& GetChord() const { return m_chord; }
    CNoteHead* GetNext() const { return m_next; } // the next lower
    int GetPitch() const { return m_pitch; }      // MIDI
    int GetVoice() const;
    CLocation GetLocation() const;

    // ---- Set by engraving -----------------------------------------------------------------------
    std::int16_t step;                        // from the top line down, two to a staff space
    std::int16_t accidental = AccidentalNone; // an AccidentalCode
    std::int16_t accidentalOffset = 0;        // from the head; negative: left of it
    std::int16_t dotX = 0, dotY = 0;
    std::int8_t displayPitchOffset = 0; // of octave lines
    bool flipped = false;               // on the unusual side of the stem
    bool suppressed = false;            // not drawn

    bool IsLeftOfStem() const;

    // ---- Ties -----------------------------------------------------------------------------------
    CTie* GetOutgoingTie() const { return m_outgoing; }
    CTie* GetIncomingTie() const { return m_incoming; }
    CNoteHead* GetPreviousTiedNoteHead() const;
    CNoteHead* GetNextTiedNoteHead() const;
    CNoteHead* GetFirstTiedNoteHead() const; // of the chain, or itself
    CNoteHead* GetLastTiedNoteHead() const;

    // ---- The note of the song -------------------------------------------------------------------
    CEngraveNote* GetEngraveNote() const; // its own, or that of an earlier head of the chain
    CEngrave* GetEngrave() const override;
    CEvent* GetEvent() const override;
    int GetDisplayedPitch() const; // as the part shows it
    int GetHeadKind() const;       // 1 breve to 4 black, or a code of the music font
    int GetHeadGlyph() const;      // its code of the music font
    struct Name
    {
        char letter; // 'A' to 'G'; a blank on staves without pitch
        AccidentalCode accidental;
    };
    Name GetNoteName() const;

    std::string GetTypeName() const override { return "Note"; }
    CNotation* GetParent() const override;
    CRect GetRect(CNotateDC& dc, bool hit = false) const override;
    void DeleteModelObject() override; // the whole note, however it is tied
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;
    static CNotationKey MakeKey(CTrack* track, int measure, const CSlice& slice, int voice,
                                int pitch);

    // ---- Played notes ---------------------------------------------------------------------------
    // CNotateDC::AttackDisplayMode: a box from attack to release, behind the notes or over them.
    enum PerformedDisplay {
        NoPerformance,
        BehindNotes,
        OverGreyNotes,
        BehindNotesInWhite,
        ByNote, // white where the user keeps the performance apart from the notation
    };
    // The colour flags of an object of the notes: grey under the boxes.
    static int GetDrawState(const CNotateDC& dc, const CNotation& object);

private:
    friend class CChord;
    friend class CTie;
    // Returns nothing for a head that continues a tie.
    std::optional<CRect> GetPerformedRect(const CNotateDC& dc) const;
    void DrawPerformedBox(CNotateDC& dc, const CRect& box, bool filled) const;
    void DrawVelocity(CNotateDC& dc) const;
    CRect GetGlyphRect(CNotateDC& dc) const;

    std::uint8_t m_pitch;
    CChord& m_chord;
    CNoteHead* m_next = nullptr;
    CTie* m_outgoing = nullptr;
    CTie* m_incoming = nullptr;
};

// All heads at one position of a staff, from the top of the upper voice.
template <class Function>
void ForEachNoteHead(const CChordCell& cell, Function function)
{
    for (const CChord* chord : cell.GetChords())
        if (chord)
            for (CNoteHead* head : CChain(chord->GetFirstNoteHead()))
                function(*head);
}
}
