#pragma once
#include "view/SongForm.h"

class CBVView;

// The one staff in the region. Without it the user chooses one of those that fit. Null: cancelled, or the
// user has been told that no staff fits.
//
//     if (NE::CTrack* track = ChooseStaff(view, "Clone Staff")) ...
struct CStaffQuestion
{
    CSongForm::Which fits = {};
    std::string noneFits = "The part shows no staff.";
    std::function<void(CSongForm&)> more = {}; // fields
};
NE::CTrack* ChooseStaff(CBVView& view, const std::string& title,
                        const CStaffQuestion& question = {});
