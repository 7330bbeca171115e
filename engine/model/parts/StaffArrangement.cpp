#include "engine/model/parts/StaffArrangement.h"

#include "engine/model/EngineHost.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/tracks/TrackLyrics.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"
#include "platform/graphics/DC.h"

#include <algorithm>
#include <utility>

namespace NE {

PERSISTENT_CLASS(CStaffArrangement, CUndoObj, 513)

CStaffArrangement::CStaffArrangement(CUndoManager* undo, CListStaffArrangement* list)
    : CUndoObj(undo), m_list(list)
{
    if (list)
        list->Add(undo, this);
    GetEngineHost().ApplyPageDefaults(*this);
}

void CStaffArrangement::OnUndoableDelete(CUndoManager* undo) { RemoveAllStaves(undo); }

CStaffArrangement* CStaffArrangement::Duplicate(CUndoManager* undo, CListStaffArrangement* list)
{
    auto* copy = new CStaffArrangement(undo, list);
    copy->m_settings = m_settings;
    for (const CStaffDescription* staff : m_staves)
        copy->m_staves.Add(undo, new CStaffDescription(undo, copy, *staff));
    return copy;
}

void CStaffArrangement::CopySettingsFrom(CUndoManager* undo, CStaffArrangement& source,
                                         CSongFontManager* sourceFonts)
{
    RecordChange(undo);
    std::string name = std::move(m_settings.name);
    const Settings own = std::exchange(m_settings, source.m_settings);
    m_settings.name = std::move(name);
    CSong* const song = GetSong();
    if (song && song->GetCurrentStaffArrangement() == this)
        song->MarkAllMeasuresForEngraving(undo);
    if (!sourceFonts || !song)
        return;
    CSongFontManager& fonts = song->GetFonts();
    for (int role = 0; role < FontRoles; ++role)
        m_settings.roleFonts[role] =
            fonts.FindOrAddFont(sourceFonts->GetRoleFontDescription(source, role));
    m_settings.defaultFont = static_cast<std::int16_t>(m_settings.roleFonts[0]);
}

void CStaffArrangement::Delete(CUndoManager* undo)
{
    DeleteLayoutItems(undo);
    if (m_list)
        m_list->Remove(undo, this);
    DeleteUndoable(undo);
}

CSong* CStaffArrangement::GetSong() const { return m_list ? m_list->GetSong() : nullptr; }

// ---- Staves -------------------------------------------------------------------------------------

void CStaffArrangement::OnStaffChange()
{
    if (CSong* song = GetSong())
        song->NoteTrackSetupChanged();
}

CStaffDescription* CStaffArrangement::AddStaff(CUndoManager* undo, CTrack* track, bool after,
                                               CStaffDescription* neighbour)
{
    std::size_t index = after ? m_staves.Size() : 0;
    if (neighbour) {
        index = m_staves.Find(neighbour);
        ENGINE_ASSERT(index != CUndoableObArray::NotFound, "Staffarr");
        index += after ? 1 : 0;
    }
    auto* staff = new CStaffDescription(undo, this, track);
    m_staves.InsertAt(undo, index, staff);
    OnStaffChange();
    return staff;
}

void CStaffArrangement::AddStavesForAllTracks(CUndoManager* undo, CTrackList& tracks)
{
    for (CTrack* track : tracks)
        AddStaff(undo, track);
}

void CStaffArrangement::RemoveStaff(CUndoManager* undo, CStaffDescription* staff)
{
    OnStaffChange();
    m_staves.Remove(undo, staff);
    staff->DeleteUndoable(undo);
}

void CStaffArrangement::RemoveAllStaves(CUndoManager* undo)
{
    for (CStaffDescription* staff : m_staves)
        staff->DeleteUndoable(undo);
    m_staves.RemoveAll(undo);
}

void CStaffArrangement::MoveStaff(CUndoManager* undo, CStaffDescription* staff, bool after,
                                  CStaffDescription* neighbour)
{
    const std::size_t from = m_staves.Find(staff);
    std::size_t to = m_staves.Find(neighbour);
    ENGINE_ASSERT(from != CUndoableObArray::NotFound && to != CUndoableObArray::NotFound,
                  "Staffarr");
    if (from == to)
        return;
    m_staves.RemoveAt(undo, from);
    m_staves.InsertAt(undo, m_staves.Find(neighbour) + (after ? 1 : 0), staff);
    Relayout(undo);
}

void CStaffArrangement::MoveStaffRange(CUndoManager* undo, int first, int last, int target)
{
    const int count = last - first + 1;
    ENGINE_ASSERT(first >= 0 && count > 0 && last < static_cast<int>(m_staves.Size()), "Staffarr");
    if (target >= first && target <= last)
        return;
    const CStaffDescription* const formerTop = GetFirstStaff(true);

    std::vector<CObject*> moved;
    for (int i = first; i <= last; ++i)
        moved.push_back(m_staves[i]);
    m_staves.RemoveAt(undo, first, count);
    // Downwards the run goes behind the staff that stood at the target, upwards before it.
    m_staves.InsertAt(undo, target > last ? target + 1 - count : target, std::move(moved));

    const CStaffDescription* const top = GetFirstStaff(true);
    if (top != formerTop) {
        formerTop->GetTrack()->MarkAllMeasuresForEngraving(undo);
        top->GetTrack()->MarkAllMeasuresForEngraving(undo);
        if (CSong* song = GetSong())
            song->GetConductor()->MarkAllMeasuresForEngraving(undo);
    }
    Relayout(undo);
}

// The nearest staff from that index on, which may lie outside.
CStaffDescription* CStaffArrangement::Step(std::size_t index, int step, bool skipHidden) const
{
    for (; index < m_staves.Size(); index += static_cast<std::size_t>(step)) {
        CStaffDescription* const staff = m_staves[index];
        if (!skipHidden || !staff->IsHidden())
            return staff;
    }
    return nullptr;
}

CStaffDescription* CStaffArrangement::GetFirstStaff(bool skipHidden) const
{
    return Step(0, 1, skipHidden);
}

CStaffDescription* CStaffArrangement::GetLastStaff(bool skipHidden) const
{
    return Step(m_staves.Size() - 1, -1, skipHidden);
}

CStaffDescription* CStaffArrangement::GetNextStaff(const CStaffDescription* staff,
                                                   bool skipHidden) const
{
    const std::size_t index = m_staves.Find(staff);
    return index == CUndoableObArray::NotFound ? nullptr : Step(index + 1, 1, skipHidden);
}

CStaffDescription* CStaffArrangement::GetPreviousStaff(const CStaffDescription* staff,
                                                       bool skipHidden) const
{
    const std::size_t index = m_staves.Find(staff);
    return index == CUndoableObArray::NotFound ? nullptr : Step(index - 1, -1, skipHidden);
}

CStaffDescription* CStaffArrangement::GetFirstVisibleStaff(bool skipConductor) const
{
    for (CStaffDescription* staff : m_staves) {
        if (!staff->IsHidden() && !(skipConductor && staff->IsConductor()))
            return staff;
    }
    return nullptr;
}

CStaffDescription* CStaffArrangement::GetStaffBelow(const CTrack* track, bool skipHidden) const
{
    return GetNextStaff(FindStaffOfTrack(track), skipHidden);
}

CStaffDescription* CStaffArrangement::GetStaffAbove(const CTrack* track, bool skipHidden) const
{
    return GetPreviousStaff(FindStaffOfTrack(track), skipHidden);
}

CStaffDescription* CStaffArrangement::FindStaffOfTrack(const CTrack* track) const
{
    for (CStaffDescription* staff : m_staves) {
        if (staff->GetTrack() == track)
            return staff;
    }
    return nullptr;
}

CStaffDescription* CStaffArrangement::GetPlayAlongStaff() const
{
    for (CStaffDescription* staff : m_staves) {
        if (staff->IsPlayAlong())
            return staff;
    }
    return nullptr;
}

int CStaffArrangement::GetStaffCount(bool withoutHidden, bool withoutConductor) const
{
    int count = 0;
    for (const CStaffDescription* staff : m_staves)
        count +=
            !(withoutHidden && staff->IsHidden()) && !(withoutConductor && staff->IsConductor());
    return count;
}

bool CStaffArrangement::HasVisibleTrackStaff() const { return GetFirstVisibleStaff(true); }

CTrack* CStaffArrangement::GetNeighbourTrack(const CTrack* track, bool below, bool skipHidden,
                                             bool skipEmpty) const
{
    const CStaffDescription* staff = FindStaffOfTrack(track);
    do {
        staff = below ? GetNextStaff(staff, skipHidden) : GetPreviousStaff(staff, skipHidden);
    } while (staff && skipEmpty && !staff->GetTrack()->ContainsNotes());
    return staff ? staff->GetTrack() : nullptr;
}

bool CStaffArrangement::IsTrackAbove(const CTrack* track, const CTrack* other) const
{
    for (const CStaffDescription* staff : m_staves) {
        if (staff->GetTrack() == other)
            return false;
        if (staff->GetTrack() == track)
            return true;
    }
    return false;
}

bool CStaffArrangement::CheckStaffOrder(const CTrack* top, const CTrack* between,
                                        const CTrack* bottom) const
{
    return (top == between || IsTrackAbove(top, between)) &&
           (between == bottom || IsTrackAbove(between, bottom));
}

std::set<const CTrack*> CStaffArrangement::GetVisibleTracks() const
{
    std::set<const CTrack*> tracks;
    for (const CStaffDescription* staff : m_staves) {
        if (!staff->IsHidden() && !staff->IsConductor())
            tracks.insert(staff->GetTrack());
    }
    return tracks;
}

void CStaffArrangement::SetStaffVisibilityForTracks(CUndoManager* undo,
                                                    const std::set<const CTrack*>& tracks,
                                                    bool keepConductor)
{
    for (CStaffDescription* staff : m_staves)
        staff->SetHidden(undo, !tracks.count(staff->GetTrack()) &&
                                   !(keepConductor && staff->IsConductor()));
}

bool CStaffArrangement::CheckNewStaves() const
{
    return TracksNewStaves() &&
           std::any_of(m_staves.begin(), m_staves.end(),
                       [](const CStaffDescription* staff) { return staff->IsNew(); });
}

void CStaffArrangement::ClearStaffReferences()
{
    for (CStaffDescription* staff : m_staves)
        staff->SetReferenceValue(nullptr, 0);
}

// ---- Playback -----------------------------------------------------------------------------------

bool CStaffArrangement::IsStaffSilent(const CStaffDescription* staff) const
{
    if (!staff->Plays() || staff->IsPlayAlong())
        return true;
    return !staff->IsSolo() && std::any_of(m_staves.begin(), m_staves.end(),
                                           [](const auto* other) { return other->IsSolo(); });
}

void CStaffArrangement::ApplyPlaybackSettingsToTracks(CUndoManager* undo)
{
    const bool anySolo = std::any_of(m_staves.begin(), m_staves.end(),
                                     [](const auto* staff) { return staff->IsSolo(); });
    for (const CStaffDescription* staff : m_staves) {
        const bool silent =
            !staff->Plays() || staff->IsPlayAlong() || (anySolo && !staff->IsSolo());
        staff->GetTrack()->SetMute(undo, silent);
        staff->GetTrack()->SetPlaysHidden(undo, staff->IsHidden() && !silent);
    }
}

void CStaffArrangement::TogglePlayAlongStaff(CUndoManager* undo, CStaffDescription* staff)
{
    for (CStaffDescription* other : m_staves) {
        if (other != staff && other->IsPlayAlong()) {
            other->SetPlayAlong(undo, false);
            other->SetSolo(undo, false);
        }
    }
    staff->SetPlayAlong(undo, !staff->IsPlayAlong());
    staff->SetSolo(undo, false);
    ApplyPlaybackSettingsToTracks(undo);
    Relayout(undo);
}

namespace {

// High, long notes make a melody.
double MelodyWeight(const CTrack& track)
{
    double weight = 0;
    const CEventStream& stream = *track.GetEventStream();
    for (auto* note = stream.GetFirstOf<CEventNoteOn>(); note;
         note = note->GetNextOf<CEventNoteOn>()) {
        const double product = static_cast<double>(note->GetDurationOrZero()) * note->GetPitch();
        weight += product * product;
    }
    return weight;
}

}

CTrack* CStaffArrangement::FindMelodyTrack(CTrack* track) const
{
    if (track)
        return FindBestLyricMatch(*track, LyricTolerance);
    for (const CStaffDescription* staff : m_staves) {
        const std::string& name = staff->GetTrack()->GetName();
        if (!staff->IsConductor() && (name == "Melody" || name == "Vocal"))
            return staff->GetTrack();
    }
    CTrack* best = nullptr;
    double bestWeight = 0;
    for (const CStaffDescription* staff : m_staves) {
        CTrack* const candidate = staff->GetTrack();
        if (!staff->Plays() || staff->IsConductor())
            continue;
        const double weight = MelodyWeight(*candidate);
        const bool betterThanDrums =
            best && best->IsPercussion() && !candidate->IsPercussion() && weight == bestWeight;
        if (weight > bestWeight || betterThanDrums) {
            best = candidate;
            bestWeight = weight;
        }
    }
    return best;
}

// ---- Settings -----------------------------------------------------------------------------------

void CStaffArrangement::Settings::UndoFields(CUndoFields& fields)
{
    fields(name, page, orientation, paperSize, firstPageNumber, showsTransposedPitches,
           tracksNewStaves, instrumentNames, hiddenTypes, horizontalSpacing, staffSizes,
           recordsSystemTops, recordedSystemTop, fixedSystemSpacing, fixedSystemGap, defaultFont,
           roleFonts);
}

void CStaffArrangement::Relayout(CUndoManager* undo)
{
    CSong* const song = GetSong();
    if (song && song->GetCurrentStaffArrangement() == this)
        song->MarkAllMeasuresForRelayout(undo);
}

template <class T>
void CStaffArrangement::Set(CUndoManager* undo, T& member, T value)
{
    RecordChange(undo);
    member = std::move(value);
    Relayout(undo);
}

void CStaffArrangement::SetName(CUndoManager* undo, std::string name, bool makeUnique)
{
    if (makeUnique && name.empty())
        name = "Keyboard";
    auto isTaken = [&] {
        const CStaffArrangement* other = m_list ? m_list->FindByName(name, this) : nullptr;
        return other != nullptr;
    };
    while (makeUnique && isTaken())
        IncrementTrailingNumber(name);
    RecordChange(undo);
    m_settings.name = std::move(name);
}

void CStaffArrangement::SetOrientation(CUndoManager* undo, int orientation)
{
    Set(undo, m_settings.orientation, orientation);
}

void CStaffArrangement::SetPaperSize(CUndoManager* undo, int size)
{
    Set(undo, m_settings.paperSize, size);
}

void CStaffArrangement::SetPageSetup(CUndoManager* undo, const CPageSetup& page)
{
    Set(undo, m_settings.page, page);
}

void CStaffArrangement::SetPageUnits(CUndoManager* undo, bool inInches)
{
    CPageSetup page = m_settings.page;
    if ((page.inInches != 0) == inInches)
        return;
    const auto from = inInches ? MeasurementUnit::Centimetres : MeasurementUnit::Inches;
    const auto to = inInches ? MeasurementUnit::Inches : MeasurementUnit::Centimetres;
    for (std::int16_t* distance :
         { &page.topOfFirstPage, &page.top, &page.bottom, &page.left, &page.right, &page.gutter })
        *distance = static_cast<std::int16_t>(ConvertMeasurementUnits(from, *distance, to));
    page.inInches = inInches;
    Set(undo, m_settings.page, page);
}

void CStaffArrangement::SetFirstPageNumber(CUndoManager* undo, int number)
{
    Set(undo, m_settings.firstPageNumber, static_cast<std::uint16_t>(number));
}

// Also a staff that sounds as written may have a key of its own for its player.
static bool IsWrittenAsItSounds(const CTrack& track)
{
    for (int i = 0; i < track.GetMeasureCount(); ++i)
        if (const CMeasureStart start = track.GetMeasureStart(i);
            start.writtenFifths != start.concertFifths)
            return false;
    return track.GetTransposition() == 0;
}

void CStaffArrangement::SetShowTransposedPitches(CUndoManager* undo, bool transposed)
{
    if (ShowsTransposedPitches() == transposed)
        return;
    RecordChange(undo);
    m_settings.showsTransposedPitches = transposed;
    for (CStaffDescription* staff : m_staves) {
        if (!staff->IsHidden() && !IsWrittenAsItSounds(*staff->GetTrack()))
            staff->GetTrack()->MarkAllMeasuresForEngraving(undo);
    }
    Relayout(undo);
}

void CStaffArrangement::SetNewStaffTracking(CUndoManager* undo, bool tracks)
{
    RecordChange(undo);
    m_settings.tracksNewStaves = tracks;
    if (!tracks) {
        for (CStaffDescription* staff : m_staves)
            staff->SetReferenceValue(undo, 0);
    }
}

void CStaffArrangement::SetInstrumentNameDisplay(CUndoManager* undo, int mode)
{
    if (m_settings.instrumentNames.mode != mode)
        Set(undo, m_settings.instrumentNames.mode, static_cast<std::uint8_t>(mode));
}

void CStaffArrangement::SetInstrumentNameOptions(CUndoManager* undo,
                                                 const std::array<std::int32_t, 4>& options)
{
    Set(undo, m_settings.instrumentNames.options, options);
}

void CStaffArrangement::SetHiddenTypes(CUndoManager* undo, const CHideTypesOfObjects& types)
{
    RecordChange(undo);
    m_settings.hiddenTypes = types;
    if (CSong* song = GetSong())
        song->MarkAllMeasuresForEngraving(undo);
}

void CStaffArrangement::SetHorizontalSpacing(CUndoManager* undo, int percent)
{
    Set(undo, m_settings.horizontalSpacing, static_cast<std::int16_t>(percent));
}

void CStaffArrangement::SetStaffSizes(CUndoManager* undo, StaffSizes sizes)
{
    Set(undo, m_settings.staffSizes, sizes);
}

int CStaffArrangement::GetFixedStaffHeight() const
{
    int height = 0;
    for (const CStaffDescription* staff : m_staves)
        height += staff->IsHidden() ? 0 : staff->GetFixedHeight();
    return height;
}

// ---- Fonts --------------------------------------------------------------------------------------

void CStaffArrangement::SetDefaultFontIndex(CUndoManager* undo, int index)
{
    RecordChange(undo);
    m_settings.defaultFont = static_cast<std::int16_t>(index);
}

void CStaffArrangement::SetFontIndex(CUndoManager* undo, int role, int index)
{
    RecordChange(undo);
    m_settings.roleFonts.at(role) = index;
}

void CStaffArrangement::ScaleRoleFonts(CUndoManager* undo, CSongFontManager& fonts, int oldSize,
                                       int newSize)
{
    for (int role = 1; role < FontRoles && oldSize > 0; ++role) {
        CFontDescription font = fonts.GetRoleFontDescription(*this, role);
        if (font.size == 0)
            continue; // goes with the default font
        font.size = font.size * newSize / oldSize;
        fonts.SetRoleFont(undo, *this, role, font);
    }
}

// ---- Layout decisions ---------------------------------------------------------------------------

// Every measure that holds an item of this part.
template <class ConductorAction, class TrackAction>
void CStaffArrangement::ForEachLayoutItem(ConductorAction withConductor, TrackAction withTrack)
{
    CSong* const song = GetSong();
    if (!song)
        return;
    CConductor& conductor = *song->GetConductor();
    for (int i = 0; i < conductor.GetMeasureCount(); ++i) {
        if (conductor.GetConductorMeasure(i)->GetConductorLayout().Find(this))
            withConductor(*conductor.GetConductorMeasure(i));
    }
    for (CTrack* track : song->GetTracks()) {
        for (int i = 0; i < track->GetMeasureCount(); ++i) {
            CTrackMeasure* measure = track->FindTrackMeasure(i);
            if (measure && measure->GetLayout().Find(this))
                withTrack(*measure);
        }
    }
}

void CStaffArrangement::RekeyLayoutItems(CUndoManager* undo, CStaffArrangement* newKey)
{
    ForEachLayoutItem(
        [&](CConductorMeasure& m) { m.GetConductorLayout().Find(this)->SetKey(undo, newKey); },
        [&](CTrackMeasure& m) { m.GetLayout().Find(this)->SetKey(undo, newKey); });
}

void CStaffArrangement::CopyLayoutItemsTo(CUndoManager* undo, CStaffArrangement& other)
{
    using Item = CConductorMeasureLayoutItem;
    ForEachLayoutItem(
        [&](CConductorMeasure& m) {
            const Item& own = *m.GetConductorLayout().Find(this);
            m.SetStretchPercent(undo, &other, own.GetStretchPercent());
            m.SetStaffSpan(undo, &other, own.GetStaffSpan());
            m.SetSystemOffset(undo, &other, own.GetSystemOffset());
            for (const Item::Mark mark : { own.GetMarkKind(), own.GetKeepSystemMarkKind() })
                if (mark != Item::NoMark)
                    m.SetLayoutMark(undo, &other, mark, true);
        },
        [&](CTrackMeasure& m) { m.SetLayoutValue(undo, &other, m.GetLayoutValue(this)); });
}

void CStaffArrangement::DeleteLayoutItems(CUndoManager* undo)
{
    ForEachLayoutItem([&](CConductorMeasure& m) { m.DeleteLayoutItem(undo, this); },
                      [&](CTrackMeasure& m) { m.RemoveLayoutItem(undo, this); });
}

// ---- File ---------------------------------------------------------------------------------------

void CStaffArrangement::Serialize(CArchive& ar)
{
    Settings& s = m_settings;
    m_staves.Serialize(ar);
    ar.UInt8(s.recordsSystemTops);
    ar.UInt8(s.fixedSystemSpacing);
    ar.Int16(s.recordedSystemTop);
    ar.Int16(s.fixedSystemGap);
    ar.Text(s.name);
    if (ar.From(462)) {
        ar.Int32(s.page.inInches);
        for (std::int16_t* distance : { &s.page.topOfFirstPage, &s.page.top, &s.page.bottom,
                                        &s.page.left, &s.page.right, &s.page.gutter })
            ar.Int16(*distance);
        ar.UInt8(s.page.gutterSide);
    }
    if (ar.From(465))
        ar.UInt16(s.firstPageNumber);
    if (ar.From(462))
        ar.UInt8(s.orientation);
    if (ar.From(463))
        ar.Int16(s.paperSize);
    if (ar.From(488)) {
        std::uint8_t transposed = s.showsTransposedPitches;
        ar.UInt8(transposed);
        s.showsTransposedPitches = transposed == 1;
    }
    if (ar.From(490))
        ar.UInt8(s.tracksNewStaves);
    if (ar.From(491)) {
        ar.UInt8(s.instrumentNames.mode);
        for (std::int32_t& option : s.instrumentNames.options)
            ar.Int32(option);
    }
    if (ar.From(464))
        s.hiddenTypes.Serialize(ar);
    if (ar.Before(484))
        return;
    if (ar.Before(492)) {
        CSongFontManager* dropped = nullptr;
        ar.Ref(dropped);
    }
    ar.Int16(s.defaultFont);
    ar.Int16(s.horizontalSpacing);
    ar.Int16(s.staffSizes.system);
    ar.Int16(s.staffSizes.staff);
    const int roles = ar.From(513) ? FontRoles : FontRoles - 1;
    for (int role = 0; role < roles; ++role)
        ar.Int32(s.roleFonts[role]);
}

// ---- The list -----------------------------------------------------------------------------------

void CListStaffArrangement::SyncWithTracks(CUndoManager* undo, CTrackList& tracks)
{
    if (IsEmpty()) {
        auto* first = new CStaffArrangement(undo, this);
        m_song->SetCurrentStaffArrangement(undo, first);
        if (CConductor* conductor = tracks.GetConductor())
            first->AddStaff(undo, conductor)->SetPlay(undo, false);
    }
    const std::set<const CTrack*> existing(tracks.begin(), tracks.end());
    for (std::size_t i = Size(); i-- > 0;) {
        CStaffArrangement* const part = (*this)[i];
        std::set<const CTrack*> shown;
        std::vector<CStaffDescription*> orphans;
        for (CStaffDescription* staff : part->GetStaves()) {
            if (existing.count(staff->GetTrack()))
                shown.insert(staff->GetTrack());
            else
                orphans.push_back(staff);
        }
        CTrack* previous = nullptr;
        for (CTrack* track : tracks) {
            if (!shown.count(track)) {
                CStaffDescription* staff = part->AddStaff(undo, track, previous != nullptr,
                                                          part->FindStaffOfTrack(previous));
                staff->SetReferenceValue(undo, 1);
                staff->SetHidden(undo, part != m_song->GetCurrentStaffArrangement());
                track->MarkAllMeasuresForEngraving(undo);
            }
            previous = track;
        }
        for (CStaffDescription* staff : orphans)
            part->RemoveStaff(undo, staff);
        // Its tracks are all gone. What the user hid himself stays, and so does the last part.
        if (!orphans.empty() && !part->HasVisibleTrackStaff() && Size() > 1) {
            if (part == m_song->GetCurrentStaffArrangement())
                m_song->SetCurrentStaffArrangement(undo, (*this)[part == First()]);
            part->Delete(undo);
        }
    }
}

CStaffArrangement* CListStaffArrangement::FindByName(const std::string& name,
                                                     const CStaffArrangement* skip) const
{
    for (CStaffArrangement* part : *this) {
        if (part != skip && part->GetName() == name)
            return part;
    }
    return nullptr;
}

CStaffArrangement*
CListStaffArrangement::FindArrangementForTracks(const std::set<const CTrack*>& tracks,
                                                const CStaffArrangement* skip) const
{
    for (CStaffArrangement* part : *this) {
        if (part != skip && part->GetVisibleTracks() == tracks)
            return part;
    }
    return nullptr;
}

CStaffArrangement*
CListStaffArrangement::FindArrangementLike(const CStaffArrangement& arrangement) const
{
    return FindArrangementForTracks(arrangement.GetVisibleTracks(), &arrangement);
}

template <class Setter>
void CListStaffArrangement::ForEach(CStaffArrangement* only, Setter set)
{
    for (CStaffArrangement* part : *this) {
        if (!only || part == only)
            set(*part);
    }
}

void CListStaffArrangement::SetOrientation(CUndoManager* undo, int orientation,
                                           CStaffArrangement* only)
{
    ForEach(only, [&](auto& part) { part.SetOrientation(undo, orientation); });
}

void CListStaffArrangement::SetPaperSize(CUndoManager* undo, int size, CStaffArrangement* only)
{
    ForEach(only, [&](auto& part) { part.SetPaperSize(undo, size); });
}

void CListStaffArrangement::SetPageSetup(CUndoManager* undo, const CPageSetup& page,
                                         CStaffArrangement* only)
{
    ForEach(only, [&](auto& part) { part.SetPageSetup(undo, page); });
}

void CListStaffArrangement::SetPageUnitsInAll(CUndoManager* undo, bool inInches,
                                              CStaffArrangement* only)
{
    ForEach(only, [&](auto& part) { part.SetPageUnits(undo, inInches); });
}

void CListStaffArrangement::SetHiddenTypes(CUndoManager* undo, const CHideTypesOfObjects& types,
                                           CStaffArrangement* only)
{
    ForEach(only, [&](auto& part) { part.SetHiddenTypes(undo, types); });
}

void CListStaffArrangement::OnUndoableDelete(CUndoManager* undo)
{
    for (CStaffArrangement* part : *this)
        part->DeleteUndoable(undo);
    RemoveAll(undo);
}

// The number, the first, the last, and then each: files keep the ends of a chain.
void CListStaffArrangement::Serialize(CArchive& ar)
{
    auto count = static_cast<std::uint16_t>(Size());
    ar.UInt16(count);
    CStaffArrangement* first = First();
    CStaffArrangement* last = Last();
    ar.Ref(first);
    ar.Ref(last);
    if (ar.IsLoading())
        m_elements.clear();
    for (std::size_t i = 0; i < count; ++i) {
        CStaffArrangement* part = ar.IsStoring() ? (*this)[i] : nullptr;
        ar.Ref(part);
        if (ar.IsLoading() && part) {
            m_elements.push_back(part);
            part->m_list = this;
        }
    }
}

}
