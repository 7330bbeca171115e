#pragma once

class CArchive;

namespace NE {
class CSong;

// Marks of classes that older programs do not know, as their PERSISTENT_CLASS says with
// CRuntimeClass::Addition. Their slices leave them out of their records, and they stand behind the
// song: an addition of engine/model/SongFile.cpp.
void SerializeAddedMarks(CArchive& archive, CSong& song);
}
