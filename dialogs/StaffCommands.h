#pragma once
#include "view/SongForm.h"

class CBVView;

// For commands that work on one staff: the only staff in the region, or else one that the user
// chooses from those that fit. The result is null if the user cancelled, or has been told that no
// staff fits.
//
//     if (NE::CTrack* track = ChooseStaff(view, "Clone Staff")) ...
struct CStaffQuestion
{
    CSongForm::Which fits = {};
    std::string noneFits = "The part shows no staff.";
    std::function<void(CSongForm&)> more = {}; // adds further fields
};
NE::CTrack* ChooseStaff(CBVView& view, const std::string& title,
                        const CStaffQuestion& question = {});
