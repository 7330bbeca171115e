#pragma once

class CArchive;

namespace NE {
class CSong;

// Reads or writes what older programs do not know about marks, as one of the additions that follow
// the song (engine/model/SongFile.cpp). That is two things: whole marks whose PERSISTENT_CLASS says
// CRuntimeClass::Addition, which slices leave out of their records; and what other marks write in
// SerializeAddition.
void SerializeAddedMarks(CArchive& archive, CSong& song);
}
