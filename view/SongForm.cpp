#include "view/SongForm.h"

#include "engine/model/EditSong.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "platform/ui/Wnd.h"

#include <algorithm>

CSongForm::CSongForm(NE::CSong& song, const std::string& title, const std::string& editName)
    : CForm(title), m_song(song), m_editName(editName.empty() ? title : editName)
{
}

// ---- Staves -------------------------------------------------------------------------------------

std::vector<NE::CTrack*> CSongForm::FindStaves(const Which& which) const
{
    std::vector<NE::CTrack*> tracks;
    const NE::CStaffArrangement& part = *m_song.GetCurrentStaffArrangement();
    for (const NE::CStaffDescription* staff : part.GetStaves()) {
        NE::CTrack* track = staff->GetTrack();
        if ((m_withHidden || !staff->IsHidden()) && track && !track->IsConductor() &&
            (!which || which(*track)))
            tracks.push_back(track);
    }
    return tracks;
}

static CForm::Texts GetNames(const std::vector<NE::CTrack*>& tracks)
{
    CForm::Texts names;
    for (const NE::CTrack* track : tracks)
        names.push_back(track->GetName().empty() ? "Staff " + std::to_string(names.size() + 1)
                                                 : track->GetName());
    return names;
}

CFormField& CSongForm::Staves(const std::string& label, std::vector<NE::CTrack*>& tracks,
                              const Which& which)
{
    const auto staves = FindStaves(which);
    std::erase_if(tracks,
                  [&](auto* track) { return !std::count(staves.begin(), staves.end(), track); });
    Require([&tracks] { return !tracks.empty(); }, "At least one staff must be selected");
    return Several(label, ChosenFrom(staves, tracks), GetNames(staves));
}

CFormField& CSongForm::Staff(const std::string& label, NE::CTrack*& track, const Which& which)
{
    const auto staves = FindStaves(which);
    Require([&track] { return track != nullptr; }, "Please select a staff.");
    return DropDown(label, PlaceIn(staves, track), GetNames(staves));
}

CFormField& CSongForm::StaffList(const std::string& label, NE::CTrack*& track, const Which& which)
{
    const auto staves = FindStaves(which);
    Require([&track] { return track != nullptr; },
            "Please select a staff, or click the Cancel button.");
    return List(label, PlaceIn(staves, track), GetNames(staves));
}

// ---- Keys ---------------------------------------------------------------------------------------

std::string GetKeyName(int fifths, bool isMinor)
{
    constexpr int Flattest = -7, ToMinor = 3;
    static const char* const Tonics[] = { "C flat",  "G flat",  "D flat", "A flat",  "E flat",
                                          "B flat",  "F",       "C",      "G",       "D",
                                          "A",       "E",       "B",      "F sharp", "C sharp",
                                          "G sharp", "D sharp", "A sharp" };
    return Tonics[fifths - Flattest + (isMinor ? ToMinor : 0)] +
           std::string(isMinor ? " minor" : " major");
}

// ---- Measures -----------------------------------------------------------------------------------

CNumberRange CSongForm::GetMeasureNumbers() const
{
    const auto [first, last] = m_song.GetMeasureNumberRange();
    return { double(first), double(last) };
}

CFormVariable<double> CSongForm::AsNumber(int& measure) const
{
    const int first = m_song.GetFirstMeasureNumber();
    CFormVariable<double> number(measure);
    number.get = [&measure, first] { return double(measure + first); };
    number.set = [&measure, first](double shown) { measure = int(shown) - first; };
    return number;
}

CFormField& CSongForm::Measure(const std::string& label, int& measure)
{
    return Number(label, AsNumber(measure), GetMeasureNumbers());
}

CFormField& CSongForm::Measures(const std::string& label, int& first, int& last)
{
    return Range(label, AsNumber(first), AsNumber(last), GetMeasureNumbers());
}

CFormField& CSongForm::Place(const std::string& label, NE::CLocation& place)
{
    using Position = NE::CConductor::Position;
    const NE::CConductor& conductor = *m_song.GetConductor();
    // What is typed may not exist until all three numbers are there.
    auto typed = std::make_shared<std::optional<Position>>();
    const auto part = [&, typed](int Position::*number) {
        CFormVariable<double> variable;
        variable.Remember(place);
        variable.get = [&, typed, number] {
            const Position now = *typed ? **typed : conductor.LocationToMeasureBeatTick(place);
            return double(now.*number);
        };
        variable.set = [&, typed, number](double shown) {
            Position now = *typed ? **typed : conductor.LocationToMeasureBeatTick(place);
            now.*number = int(shown);
            const auto found = conductor.MeasureBeatTickToLocation(now);
            *typed = found ? std::nullopt : std::optional(now);
            if (found)
                place = *found;
        };
        return variable;
    };
    constexpr int MostBeats = 99, MostTicks = 1919;
    CFormField& field = Number(label, part(&Position::measure), GetMeasureNumbers());
    Beside().Number("beat", part(&Position::beat), { 1, MostBeats });
    Beside().Number("tick", part(&Position::tick), { 0, MostTicks });
    Require([typed] { return !*typed; }, "There is no such beat in that measure.");
    return field;
}

CSongStretch::CSongStretch(const NE::CSong& song, const NE::CLocation& from,
                           const NE::CLocation& to)
    : from(from), until(to), end(song.GetConductor()->GetEndLocation()), toEnd(to >= end)
{
    if (toEnd)
        until = NE::CLocation(std::max(song.GetConductor()->GetMeasureCount() - 1, 0));
}

void CSongForm::Stretch(CSongStretch& stretch)
{
    Place("From", stretch.from);
    Place("To the beginning of", stretch.until);
    Check("To the end of the song", stretch.toEnd);
    OnChange([&, shown = stretch.until]() mutable {
        if (std::exchange(shown, stretch.until) != stretch.until) { // who types a place means it
            stretch.toEnd = false;
            Changed();
        }
    });
    Require([&] { return stretch.from <= stretch.GetEnd(); },
            "The 'from' location must be less than the 'to' location.");
}

// ---- Edits --------------------------------------------------------------------------------------

std::optional<std::string> CSongForm::Commit(const Work& work)
{
    if (!IsChanged()) {
        m_onOK(nullptr);
        return {};
    }
    return EditSong(m_song, m_editName, [&](CUndoManager* undo) {
        work(undo);
        m_onOK(undo);
    });
}

bool CSongForm::Edit(const Work& work)
{
    return Ask([&] {
        CWaitCursor wait;
        return Commit(work);
    });
}

bool CSongForm::EditLive(const Work& work, const std::function<void()>& onShown)
{
    bool isShown = false; // as an edit that is still open
    const auto takeBack = [&] {
        if (std::exchange(isShown, false))
            m_song.AbortTransaction();
    };
    const auto show = [&] {
        takeBack();
        if (!IsChanged())
            return;
        m_song.BeginTransaction(m_editName);
        isShown = true;
        try {
            work(m_song.GetUndoManager());
            if (!m_song.ShowOpenEdit())
                takeBack();
        } catch (const NE::CNotationException&) {
            takeBack(); // OK gives the reason
        } catch (...) {
            takeBack();
            throw;
        }
    };
    OnChange([&] {
        show();
        if (onShown)
            onShown();
    });
    if (IsChanged()) // by what is suggested
        Changed();
    const bool answered = Ask([&] {
        takeBack();
        return Commit(work);
    });
    takeBack();
    return answered;
}
