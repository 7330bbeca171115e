#pragma once
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"

#include <vector>

namespace NE {
class CConductorMeasure;
class CEngraveOctave;
class CEngravingFilter;
class CNotateDC;
class CPitchSpeller;
class CScore;
class CStaffDescription;

// The stages of engraving, in their order. Each works on one staff measure and says in its name
// what is true afterwards; EngraveSong (EngraveSong.h) runs them over the measures that changed.

// ---- What stands where (PopulateMeasureCells.cpp) -----------------------------------------------
// Creates chords with their note heads, rests, and the ties between the heads of one note.
// Ornaments become signs, or are written out as they are played.
void PopulateMeasureCells(CMeasure& measure, const CTrackMeasure& source,
                          bool ornamentsAsSigns = true);
// Returns whether the measure shows its meter: where the meter changes, unless the user has chosen
// otherwise.
bool ShowsMeter(const CVerticalMeasure& column, const CEngravingFilter& filter);
void ShowMeter(CMeasure& measure);
// Ties notes on into the next measure, when that one was engraved before.
void TieIntoNextMeasure(CMeasure& measure, bool ornamentsAsSigns);

// ---- Values and beams ---------------------------------------------------------------------------
// Each chord and rest lasts until the next one of its voice (ChordDurations.cpp).
void SetChordDurations(CMeasure& measure);
// Every chord has a written value; what no single value can hold goes on in tied chords. Short
// notes stand in beams, tuplets have their number (ValuesAndBeams.cpp).
void NotateValuesAndBeams(CMeasure& measure, const CTrackMeasure& source);
// Beams that the user joined or broke (BeamEdits.cpp).
void ApplyBeamEdits(CMeasure& measure, const CTrackMeasure& source);

// ---- Pitches ------------------------------------------------------------------------------------
void AssignClefsToChords(CMeasure& measure);
// Sets letters, staff steps and accidentals (SpellPitches.cpp). Returns true if any of them
// changed.
bool SpellMeasurePitches(CMeasure& measure, CPitchSpeller& speller);
// Returns the transposition from sounding to shown pitch, in steps on the circle of fifths.
int GetShownFifths(const CMeasure& measure);
// Gives the signs of new ornaments, and of those whose notes changed, the accidentals of the
// neighbour notes that are played (OrnamentAccidentals.cpp).
void ChooseOrnamentAccidentals(const CMeasure& measure, const CTrackMeasure& source);

// ---- Stems, rests, heads ------------------------------------------------------------------------
// Directions, by beam or chord (Stems.cpp).
void ComputeStemDirections(CMeasure& measure);
void ComputeStemEnds(CMeasure& measure, CNotateDC& dc);
// Two voices that would run into each other stand side by side.
void OffsetVoices(CMeasure& measure, CNotateDC& dc);
// Hides the rests that the user has hidden (PlaceRests.cpp).
void HideRests(CMeasure& measure, const CTrackMeasure& source, const CEngravingFilter& filter);
void PlaceRests(CMeasure& measure);
// Chooses the kinds of heads, and puts the notes of a second on opposite sides of the stem
// (NoteHeads.cpp).
void ChooseNoteHeads(CMeasure& measure);
void PlaceNoteHeads(CMeasure& measure);

// ---- Around the heads ---------------------------------------------------------------------------
void PlaceAccidentals(CMeasure& measure, CNotateDC& dc); // PlaceAccidentals.cpp
void PlaceDots(CMeasure& measure, CNotateDC& dc);        // PlaceDots.cpp
// Which ties bow up and which down; needs the stems of the next measure too.
void SetTieDirections(CMeasure& measure, CNotateDC& dc);

// ---- Everything else that is written ------------------------------------------------------------
// Lyrics, chord names, dynamics, fingerings, texts, articulations (ShowMarks.cpp).
void ShowMarks(CScore& score, const CStaffDescription& staff, CTrackMeasure& source,
               const CEngravingFilter& filter);

// The chord cells of a measure in order of time. Do not add or delete cells while iterating.
//
//     for (CChordCell* cell : ChordCells(measure))
class ChordCells
{
public:
    explicit ChordCells(const CMeasure& measure) : m_cells(measure.GetCells(CCell::StaffBody)) {}

    struct Iterator
    {
        CCell* const* cell;
        CCell* const* last;
        CChordCell* operator*() const { return static_cast<CChordCell*>(*cell); }
        Iterator& operator++()
        {
            ++cell;
            return SkipOthers();
        }
        Iterator& SkipOthers()
        {
            while (cell != last && !(*cell)->IsExactly(CChordCell::Class))
                ++cell;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return cell != other.cell; }
    };
    Iterator begin() const
    {
        return Iterator{ m_cells.data(), m_cells.data() + m_cells.size() }.SkipOthers();
    }
    Iterator end() const { return { m_cells.data() + m_cells.size(), nullptr }; }

private:
    std::span<CCell* const> m_cells;
};

// All chords of a measure, rests too, cell by cell.
template <class Function>
void ForEachChord(const CMeasure& measure, Function function)
{
    for (CChordCell* cell : ChordCells(measure))
        for (CChord* chord : cell->GetChords())
            if (chord)
                function(*chord);
}
}
