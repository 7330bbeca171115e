#pragma once

class CBVView;

namespace NE {
class CTrack;
}

// Asks for one staff's names, its sound, and how drums are written. Works while music plays, too. The
// command "Staff setup" shows all staves in a table.
void RunOneStaffSetup(CBVView& view, NE::CTrack& track);
