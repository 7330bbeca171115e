#pragma once

class CArchive;

namespace NE {
class CSong;

// What older programs do not know of marks stands behind the song, as an addition of
// engine/model/SongFile.cpp: whole marks, whose PERSISTENT_CLASS says CRuntimeClass::Addition and which
// their slices leave out of their records, and what the others write in SerializeAddition.
void SerializeAddedMarks(CArchive& archive, CSong& song);
}
