#pragma once

class CBVView;

namespace NE {
class CTrack;
}

// Asks for a staff's names, its sound, and how drums are written. Works while music plays, too.
void SetUpStaff(CBVView& view, NE::CTrack& track);
