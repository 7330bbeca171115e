#pragma once
#include "engine/notation/Notation.h"

#include <climits>
#include <cstdint>
#include <vector>

namespace NE {
class CBeam;
class CChord;

// A chord's place in a beam: how many beams come from the left, go on to the right, and are its
// own.
class CBeamNode
{
public:
    ~CBeamNode(); // leaves beam and chord

    static constexpr std::int32_t NotComputed = INT_MIN;

    CBeam& GetBeam() const { return *m_beam; }
    CChord& GetChord() const { return m_chord; }
    CBeamNode* GetNext() const { return m_next; }
    CBeamNode* GetPrevious() const { return m_previous; }

    std::int8_t joinedLeft = -1; // shared with the node before, as that one has them
    std::int8_t left = -1;
    std::int8_t right = -1;
    std::int8_t own = -1; // more than right: short partial beams
    std::int32_t stemEnd = NotComputed;

    int GetStemEnd() const; // the chord's own until it is computed

private:
    friend class CBeam;
    CBeamNode(CBeam& beam, CChord& chord);

    CBeam* m_beam;
    CChord& m_chord;
    CBeamNode* m_next = nullptr;
    CBeamNode* m_previous = nullptr;
};

// One beam over chords of a voice in a measure:
//
//     for (CBeamNode* node : CChain(beam->GetFirstNode()))
class CBeam : public CNotation
{
    OBJECT_CLASS(CBeam)

public:
    explicit CBeam(CMeasure& measure);
    ~CBeam() override;

    CBeamNode* GetFirstNode() const { return m_first; }
    CBeamNode* GetLastNode() const { return m_last; }
    bool IsTremoloWithoutStems() const; // between whole notes
    int GetNodeCount() const;
    int GetMaxBeamCount() const;
    bool HasTwoNoteChords() const;

    bool stemsUp = false;
    void ApplyStemDirection();                               // to the chords
    std::vector<const CChord*> GetGraceChordsWithin() const; // of its voice

    // `shared`: beams in common with the chord before.
    CBeamNode& AddNode(CChord& chord, int shared, int own);
    CBeamNode& PrependChord(CChord& chord);
    void Merge(CBeam& other); // takes its nodes over and deletes it
    // Two beams, or flags for a chord that is left alone. Deletes this beam when nothing is left.
    void BreakBefore(CBeamNode& node);
    void ComputeSlope(CNotateDC& dc); // and every stem end

    std::string GetTypeName() const override { return "Beam"; }
    CNotation* GetParent() const override;
    CMeasure* GetMeasure() const override { return &m_measure; }
    void Draw(CNotateDC& dc) override;
    bool GetKey(CNotationKey& key) const override;

private:
    friend class CBeamNode;
    void AppendNode(CBeamNode& node);
    bool IsAlternatingPattern() const;
    void PlaceBetweenHeads();
    struct Line; // of the stem ends
    Line ChooseLine(CNotateDC& dc) const;
    int GetShortfall(CNotateDC& dc, const Line& line) const;
    int GetWayPastOtherVoice(CNotateDC& dc, const Line& line) const;
    int AvoidSlits(int y, int rise) const;

    CMeasure& m_measure;
    CBeamNode* m_first = nullptr; // owned
    CBeamNode* m_last = nullptr;
};

// The chord before or after it that a beam can join with it: short notes that follow each other, with
// rests only in a tuplet. Null when there is none.
CChord* FindBeamNeighbour(const CChord& chord, bool after);
}
