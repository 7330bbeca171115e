#pragma once
#include <string>
#include <vector>

class CBVView;

namespace NE {
class CEngraveNote;
class CNotateDC;
}

// How the notes are played, for those who want to see it: View > Show MIDI data. Boxes from attack to
// release and strokes for the loudness stand on the page; the numbers of the selected notes in the status
// bar.
class CPlayedNotes
{
public:
    enum Numbers { NoNumbers, Loudness, Timing };
    static Numbers GetNumbers();
    static bool IsPianoRollShown();
    static void ShowPianoRoll(bool show); // from the next painting on
    static void ShowNumbers(const std::vector<NE::CEngraveNote*>& notes, Numbers which);
    // Returns the numbers of the selected notes as a line; empty when none are shown.
    static std::string DescribeSelection(CBVView& view);

    static void SetUp(NE::CNotateDC& dc); // for drawing a page
    static void HideAll();                // as when the program starts
};
