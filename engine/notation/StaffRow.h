#pragma once
#include "engine/engrave/OctaveLines.h"
#include "engine/model/tracks/TrackMeasureArray.h"
#include "engine/notation/Measure.h"

#include <memory>
#include <vector>

namespace NE {
class CStaffDescription;
class CTrack;

// All measures of one staff of the part, from the first to the last that the score shows. Systems
// show pieces of rows, one above the other.
//
// A measure in which nothing is written has no object: that is most of a big score. FindMeasure
// returns null for it, GetMeasure makes one.
class CStaffRow
{
public:
    CStaffRow(CScore& score, CStaffDescription& description, int index);

    CScore& GetScore() const { return m_score; }
    CStaffDescription& GetStaffDescription() const { return *m_description; }
    CTrack& GetTrack() const { return m_track; }
    bool IsConductor() const { return m_conductor; }
    int GetIndex() const { return m_index; } // from the top; also of the staff in each system
    int GetLineCount() const;

    CMeasure* FindMeasure(int number) const; // null when blank or not shown
    CMeasure* GetMeasure(int number);        // null when not shown
    // Deletes the object with all that is in it; the measure is blank.
    void ClearMeasure(int number);

    CMeasureMarks due; // of this staff; see CScore
    COctaveLines octaveLines;

private:
    friend class CScore;

    CScore& m_score;
    CStaffDescription* m_description; // of the part that is shown
    CTrack& m_track;
    std::vector<std::unique_ptr<CMeasure>> m_measures; // by the score's slots
    int m_index;
    bool m_conductor;
};
}
