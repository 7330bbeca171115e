#pragma once
#include "engine/model/values/Location.h"
#include "platform/ui/Form.h"

class CUndoManager;

namespace NE {
class CSong;
class CTrack;
}

// A range of a song as dialogs ask for it: up to the start of a measure or beat, or to the song's
// end.
struct CSongStretch
{
    CSongStretch(const NE::CSong& song, const NE::CLocation& from, const NE::CLocation& to);
    NE::CLocation GetEnd() const { return toEnd ? end : until; }

    NE::CLocation from, until;
    const NE::CLocation end; // of the song
    bool toEnd;
};

std::string GetKeyName(int fifths, bool isMinor); // "E flat major"

// A dialog about a song: a form (see platform/ui/Form.h) with fields for staves, measures and places,
// which changes the song itself.
//
//     std::vector<NE::CTrack*> staves = selected;
//     int first = 0, last = 7, steps = 2;
//     CSongForm form(song, "Transpose");
//     form.Staves("Staves", staves);
//     form.Measures("Measures", first, last);
//     form.Number("Steps up", steps, { -12, 12 });
//     form.EditLive([&](CUndoManager* undo) {
//         for (NE::CTrack* track : staves)
//             track->Transpose(undo, steps, first, last);
//     });
//
// When its field is created, a variable must hold the song's present value. Assign a mere
// suggestion afterwards; otherwise OK finds nothing changed, and the suggestion never reaches the
// song:
//
//     form.Text("Composer", composer);
//     if (composer.empty())
//         composer = lastComposer;
//
// With EditLive, the score behind the dialog shows each change at once, and Cancel rolls it back.
// If the song refuses a change, the user is told why and the dialog stays open.
class CSongForm : public CForm
{
public:
    // The edit has the title as its name, unless another is given.
    CSongForm(NE::CSong& song, const std::string& title, const std::string& editName = {});

    using Which = std::function<bool(const NE::CTrack&)>;
    std::vector<NE::CTrack*> FindStaves(const Which& which = {}) const; // from top to bottom
    void OfferHiddenStaves() { m_withHidden = true; } // in the fields that are made from now on
    // Offers the staves that the current part shows, without the conductor. At least one must be
    // chosen.
    CFormField& Staves(const std::string& label, std::vector<NE::CTrack*>& tracks,
                       const Which& which = {});
    CFormField& Staff(const std::string& label, NE::CTrack*& track, const Which& which = {});
    // Like Staff, but as a list with all staves visible, for dialogs that ask for little else.
    CFormField& StaffList(const std::string& label, NE::CTrack*& track, const Which& which = {});
    // The variables count from 0; the user sees the song's own numbers.
    CFormField& Measure(const std::string& label, int& measure);
    CFormField& Measures(const std::string& label, int& first, int& last);
    // Measure, beat and tick.
    CFormField& Place(const std::string& label, NE::CLocation& place);
    void Stretch(CSongStretch& stretch); // three fields

    // These show the dialog and, if any field was changed, run `work` as one edit. Setters record also
    // what stays the same: compare before you set. They return false on Cancel.
    using Work = std::function<void(CUndoManager*)>;
    bool Edit(const Work& work);
    // `onShown` is called each time the song has been updated from the fields, or rolled back.
    bool EditLive(const Work& work, const std::function<void()>& onShown = {});
    // Gives OK more to do in the same edit, such as keeping the choice for other songs. When no field
    // was changed, there is no edit, and `work` gets null.
    void OnOK(Work work) { m_onOK = std::move(work); }

private:
    std::optional<std::string> Commit(const Work& work);
    CNumberRange GetMeasureNumbers() const;
    CFormVariable<double> AsNumber(int& measure) const;

    NE::CSong& m_song;
    const std::string m_editName;
    bool m_withHidden = false;
    Work m_onOK = [](CUndoManager*) {};
};
