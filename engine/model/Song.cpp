#include "engine/model/Song.h"

#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveTextCell.h"
#include "engine/model/LoadedParts.h"
#include "engine/model/SongHandle.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/PickupBeatsOptions.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/NamedSysEx.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/NoteOwners.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "engine/transcribe/FormatChordNames.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace NE {

PERSISTENT_CLASS(CSong, CUndoObj, 513)

static constexpr char UntitledSong[] = "-- Song Title --";

// What older files hold for the whole song and newer ones for each part.
struct CSong::OldSettings
{
    CStaffArrangement::StaffSizes staffSizes;
    std::int16_t horizontalSpacing = 100;
    bool showsTransposedPitches = false;
};

CSong::CSong() : m_arrangements(this), m_pickupBeats(std::make_unique<CPickupBeatsOptions>()) {}

CSong::CSong(CSongHost host, CUndoManager* undo, bool defaultFonts) : CSong()
{
    m_tracks = new CTrackList(nullptr, this, true);
    m_sysExList = new CNamedSysExList;
    m_arrangement = new CStaffArrangement(nullptr, &m_arrangements);
    m_pageTexts = new CEngravePageTextList(this);
    m_fonts = new CSongFontManager(this);
    if (defaultFonts)
        m_fonts->CreateDefaultFonts(*m_arrangement);
    SetHost(std::move(host), undo);
}

// The undo history is cleared first: it holds objects that belong to this song.
CSong::~CSong()
{
    if (m_undo) {
        while (m_undo->AbortTransaction()) {
        }
        m_undo->ClearHistory();
    }
    while (m_firstHandle) {
        m_firstHandle->OnSongGoing();
        m_firstHandle->Leave();
    }
    CSong::OnUndoableDelete(nullptr);
}

void CSong::OnUndoableDelete(CUndoManager* undo)
{
    for (CUndoObj* owned : { static_cast<CUndoObj*>(std::exchange(m_tracks, nullptr)),
                             static_cast<CUndoObj*>(std::exchange(m_sysExList, nullptr)) }) {
        if (owned)
            owned->DeleteUndoable(undo);
    }
    m_arrangement = nullptr;
    m_arrangements.OnUndoableDelete(undo);
    if (m_pageTexts)
        std::exchange(m_pageTexts, nullptr)->DeleteUndoable(undo);
    if (m_fonts)
        std::exchange(m_fonts, nullptr)->DeleteUndoable(undo);
}

void CSong::ForgetOwned()
{
    m_tracks = nullptr;
    m_sysExList = nullptr;
    m_arrangement = nullptr;
    m_arrangements.RemoveAll(nullptr);
    m_pageTexts = nullptr;
    m_fonts = nullptr;
}

CConductor* CSong::GetConductor() const { return m_tracks ? m_tracks->GetConductor() : nullptr; }

bool CSong::HasPageTexts() const { return !m_pageTexts->IsEmpty(); }

void CSong::SyncWithTracks(CUndoManager* undo) { m_arrangements.SyncWithTracks(undo, *m_tracks); }

// ---- Undo ---------------------------------------------------------------------------------------

void CSong::UndoFields(CUndoFields& fields)
{
    CUndoObj::UndoFields(fields);
    fields(m_arrangement, m_options, importedKey);
    for (std::string& text : m_texts)
        fields(text);
    for (std::string& text : importedTexts)
        fields(text);
}

bool CSong::SetUndoEnabled(bool enabled)
{
    if (!enabled && m_undo)
        m_undo->ClearHistory();
    return std::exchange(m_undoEnabled, enabled);
}

void CSong::SetHost(CSongHost host, CUndoManager* undo)
{
    m_host = std::move(host);
    m_undo = undo;
    m_undoEnabled = undo != nullptr;
}

// Tells the view, when the edit is undone or done again, from where to lay out.
class CRelayoutStep : public CUndoData
{
public:
    CRelayoutStep(int measure, unsigned flags) : m_measure(measure), m_flags(flags) {}

    void Apply(CUndoObj& object) override
    {
        CSongChanges& changes = static_cast<CSong&>(object).m_changes;
        changes.relayoutFrom = std::min(changes.relayoutFrom, m_measure);
        changes.layoutFlags |= m_flags;
    }

private:
    int m_measure;
    unsigned m_flags;
};

void CSong::SetRelayoutStartMeasure(CUndoManager* undo, int measure)
{
    RecordStep(undo, std::make_unique<CRelayoutStep>(measure, 0));
}

void CSong::SetUpdateRecordFlag(CUndoManager* undo, unsigned flag)
{
    RecordStep(undo, std::make_unique<CRelayoutStep>(CSongChanges::Nothing, flag));
}

// ---- Edits --------------------------------------------------------------------------------------

void CSong::BeginTransaction(const std::string& name, std::uint64_t userValue)
{
    FinishEdit();
    if (m_host.beginEdit)
        m_host.beginEdit(*this);
    ForgetFormerChanges();
    if (CUndoManager* undo = GetUndoManager())
        undo->BeginTransaction(name, userValue);
    SetLastWarning(0);
}

void CSong::BeginOrReopenTransaction(const std::string& name, std::uint64_t userValue)
{
    const CUndoManager* undo = GetUndoManager();
    const CUndoTransaction* last = undo ? undo->GetLastCommittedTransaction() : nullptr;
    if (userValue && last && last->GetUserValue() == userValue && !undo->IsOpen())
        ReopenTransaction();
    else
        BeginTransaction(name, userValue);
}

void CSong::ReopenTransaction(bool isRemainder)
{
    FinishEdit();
    ForgetFormerChanges();
    SetLastWarning(0);
    CUndoManager* undo = GetUndoManager();
    if (undo && !undo->ReopenLastTransaction(isRemainder))
        undo->BeginTransaction("Internal transaction"); // inside the one that is open
}

void CSong::LeaveRemainder(Remainder remainder)
{
    m_remainder = std::move(remainder);
    m_remainderOf = m_undo->GetLastCommittedTransaction();
}

bool CSong::ContinueEdit()
{
    CUndoManager* const undo = GetUndoManager();
    if (undo && undo->RedoRemainder()) {
        NotifyHost(-1);
        return true;
    }
    if (!m_remainder || (undo && undo->IsOpen()))
        return false;
    if (undo && undo->IsUndone(m_remainderOf))
        return false; // follows when the edit is redone
    Remainder remainder = std::exchange(m_remainder, nullptr);
    if (!undo || undo->GetLastCommittedTransaction() != m_remainderOf)
        return false; // it was taken back for good
    ReopenTransaction(true);
    try {
        const bool more = remainder(undo);
        if (!CommitTransaction())
            ThrowNotationException();
        if (more)
            m_remainder = std::move(remainder);
        return more;
    } catch (...) {
        if (undo->IsOpen())
            AbortTransaction();
        undo->Undo();
        undo->DiscardRedo();
        NotifyHost(-1);
        throw;
    }
}

// Everything that an edit has recorded is engraved again, whether or not its setters asked for
// that. Undo does the same.
bool CSong::NotifyHost(int measure)
{
    if (CUndoManager* undo = GetUndoManager())
        undo->AnnounceOpenEdit();
    const bool shown = !m_host.commit || m_host.commit(*this, measure);
    if (shown)
        m_changes.trackList = m_changes.trackSetup = false;
    return shown;
}

// An edit inside another one adds to what that has changed.
void CSong::ForgetFormerChanges()
{
    const CUndoManager* undo = GetUndoManager();
    if (undo && undo->IsOpen())
        return;
    PutInOrder();
    m_changes = {};
    for (CTrack* track : *m_tracks)
        track->ClearChangedFlags();
}

void CSong::ValidateChanges()
{
    for (CTrack* track : *m_tracks) {
        if (track->HasChangedMeasures())
            track->ValidateChangedMeasures();
    }
}

bool CSong::CommitTransaction(int measure, bool setModified)
{
    CUndoManager* undo = GetUndoManager();
    const bool outermost = !undo || undo->GetDepth() <= 1;
    try {
        if (outermost && undo) {
            FormatChangedChordNames(undo, *this);
            for (CTrack* track : *m_tracks)
                track->PutChangesInOrder(undo);
        }
        ValidateChanges();
        if (outermost && m_changes.trackList)
            SyncWithTracks(undo);
        if (outermost && !NotifyHost(measure))
            ThrowNotationException();
    } catch (const CNotationException&) {
        if (!undo)
            throw;
        const CWarning reason = GetLastWarning();
        AbortTransaction(measure);
        SetLastWarning(reason.number, reason.text); // whatever showing the song had to say
        return false;
    } catch (...) {
        AbortTransaction(measure);
        throw;
    }
    if (setModified && outermost)
        m_modified = m_modifiedSinceAutoSave = true;
    constexpr bool KeepsWhatWasOnlySeen = false; // an edit that recorded nothing is no step
    if (undo)
        undo->EndTransaction(KeepsWhatWasOnlySeen);
    return true;
}

void CSong::AbortTransaction(int measure)
{
    CUndoManager* undo = GetUndoManager();
    if (undo && undo->AbortTransaction() && !undo->IsOpen())
        NotifyHost(measure);
}

void CSong::PutInOrder()
{
    if (std::exchange(m_inOrder, true))
        return;
    SyncWithTracks(nullptr);
    for (CTrack* track : *m_tracks) {
        for (int i = 0; i < track->GetMeasureCount(); ++i) {
            if (CTrackMeasure* measure = track->FindTrackMeasure(i))
                measure->PutInOrder(nullptr);
        }
    }
}

// ---- What must be shown anew --------------------------------------------------------------------

bool CSong::AnyMeasureNeedsEngraving() const
{
    return std::any_of(m_tracks->begin(), m_tracks->end(),
                       [](const CTrack* track) { return track->AnyMeasureNeedsEngraving(); });
}

bool CSong::AnyConductorMeasureNeedsLayout() const
{
    return GetConductor()->AnyMeasureNeedsLayout();
}

void CSong::MarkAllMeasuresForEngraving(CUndoManager* undo, int firstMeasure)
{
    for (CTrack* track : *m_tracks)
        track->MarkMeasuresForEngraving(undo, firstMeasure, track->GetMeasureCount() - 1);
}

void CSong::ClearEngravingMarks()
{
    for (CTrack* track : *m_tracks)
        track->GetMeasures().ClearEngravingMarks();
}

void CSong::MarkAllMeasuresForRelayout(CUndoManager* undo)
{
    GetConductor()->MarkAllMeasuresForRelayout(undo);
}

// ---- Texts --------------------------------------------------------------------------------------

void CSong::SetText(CUndoManager* undo, SongText which, std::string text)
{
    RecordChange(undo);
    m_texts[static_cast<int>(which)] = std::move(text);
}

std::string CSong::GetDisplayTitle() const
{
    if (!importedTexts[HeaderText1].empty())
        return importedTexts[HeaderText1];
    return GetTitle().empty() || GetTitle() == UntitledSong ? GetFileName() : GetTitle();
}

void CSong::SetPathName(std::string path, bool stripExtension)
{
    if (stripExtension && path.size() > 4 && path[path.size() - 4] == '.')
        path.resize(path.size() - 4);
    m_pathName = std::move(path);
}

std::string CSong::GetFileName() const
{
    return m_pathName.substr(m_pathName.find_last_of("/\\") + 1);
}

// ---- Options ------------------------------------------------------------------------------------

template <class T>
bool CSong::SetOption(CUndoManager* undo, T& member, T value)
{
    if (member == value)
        return false;
    RecordChange(undo);
    member = std::move(value);
    return true;
}

void CSong::SetCurrentStaffArrangement(CUndoManager* undo, CStaffArrangement* arrangement)
{
    const int sizeBefore = m_arrangement ? m_fonts->GetMusicSize(*m_arrangement) : 0;
    if (!SetOption(undo, m_arrangement, arrangement))
        return;
    MarkAllMeasuresForEngraving(undo);
    if (sizeBefore)
        KeepPageTextsInPlace(undo, sizeBefore);
}

void CSong::KeepPageTextsInPlace(CUndoManager* undo, int sizeBefore)
{
    const int size = m_fonts->GetMusicSize(*m_arrangement);
    if (size == sizeBefore)
        return;
    const auto scale = [&](int distance) {
        return LimitToPaper(static_cast<int>(std::lround(double(distance) * sizeBefore / size)));
    };
    for (CEngravePageText* text : GetPageTexts())
        text->SetPlacement(undo, text->IsFromTop(), text->IsFromLeft(), scale(text->GetXOffset()),
                           scale(text->GetYOffset()));
}

void CSong::SetMeasureNumbering(CUndoManager* undo, int mode, int interval)
{
    if (SetOption(undo, m_options.numbering,
                  { static_cast<std::uint8_t>(mode),
                    static_cast<std::int16_t>(std::clamp(interval, 0, INT16_MAX)) }))
        MarkAllMeasuresForRelayout(undo);
}

void CSong::SetFirstMeasureNumber(CUndoManager* undo, int number)
{
    number = std::clamp(number, 0, UINT16_MAX);
    if (SetOption(undo, m_options.firstMeasureNumber, static_cast<std::uint16_t>(number)))
        MarkAllMeasuresForRelayout(undo);
}

CSong::Range CSong::GetMeasureNumberRange() const
{
    const int first = m_options.firstMeasureNumber;
    return { first, first + GetConductor()->GetMeasureCount() - 1 };
}

void CSong::SetCollapseMultiMeasureRests(CUndoManager* undo, bool collapse)
{
    if (SetOption(undo, m_options.collapsesRests, collapse))
        MarkAllMeasuresForEngraving(undo);
}

void CSong::SetHideEmptyStaves(CUndoManager* undo, bool hide)
{
    if (SetOption(undo, m_options.hidesEmptyStaves, hide))
        MarkAllMeasuresForRelayout(undo);
}

void CSong::SetHideAdjustmentBarlines(CUndoManager* undo, bool hide)
{
    if (SetOption(undo, m_options.hidesAdjustmentBarlines, hide))
        MarkAllMeasuresForRelayout(undo);
}

void CSong::SetPageTurnAnticipation(CUndoManager* undo, int value)
{
    if (SetOption(undo, m_options.pageTurnAnticipation, static_cast<std::int16_t>(value)))
        MarkAllMeasuresForEngraving(undo);
}

void CSong::SetViewRangeStart(CUndoManager* undo, int measure)
{
    const int former = m_options.viewStart;
    if (SetOption(undo, m_options.viewStart, measure))
        MarkAllMeasuresForEngraving(undo, std::min(former, measure));
}

void CSong::SetViewRangeEnd(CUndoManager* undo, int measure)
{
    const int former = m_options.viewEnd;
    if (SetOption(undo, m_options.viewEnd, measure))
        MarkAllMeasuresForEngraving(undo, std::min(former, measure));
}

void CSong::SetTempoGraphRange(CUndoManager* undo, int low, int high)
{
    SetOption(undo, m_options.tempoLow, static_cast<std::uint16_t>(low));
    SetOption(undo, m_options.tempoHigh, static_cast<std::uint16_t>(high));
}

void CSong::SetChordNameDisplayOptions(CUndoManager* undo, const CChordNameDisplayOptions& options)
{
    if (SetOption(undo, m_options.chordNames, options))
        GetConductor()->MarkAllMeasuresForEngraving(undo);
}

bool CSong::AreInstrumentSoundChangesHidden() const
{
    return m_arrangement && m_arrangement->GetHiddenTypes().instrumentSoundChanges;
}

// ---- File ---------------------------------------------------------------------------------------

static void Damaged(const char* what) { throw CArchiveException(CArchiveException::BadData, what); }

void CSong::Serialize(CArchive& ar)
{
    m_old = std::make_unique<OldSettings>();
    OldSettings& old = *m_old;
    if (ar.IsLoading())
        m_fileVersion = ar.Version();
    ar.Ref(m_tracks);
    if (ar.From(414))
        ar.Ref(m_arrangement);
    if (ar.IsLoading() && !m_arrangement)
        m_arrangement = ar.Adopt(new CStaffArrangement);
    if (ar.From(460)) {
        m_arrangements.Serialize(ar);
    } else if (ar.IsLoading()) {
        m_arrangement->m_list = &m_arrangements;
        m_arrangements.Add(nullptr, m_arrangement);
    }
    ar.Ref(m_pageTexts);
    ar.Ref(m_fonts);
    if (ar.Before(462))
        SerializeOldPage(ar);
    Options& o = m_options;
    ar.UInt8(o.numbering.mode);
    ar.Int16(o.numbering.interval);
    if (ar.From(465))
        ar.UInt16(o.firstMeasureNumber);
    if (ar.From(471))
        ar.UInt8(o.collapsesRests);
    if (ar.From(468) && ar.Before(484)) {
        ar.Int16(old.staffSizes.staff);
        ar.Int16(old.staffSizes.system);
    }
    if (ar.Before(488))
        ar.UInt8(old.showsTransposedPitches);
    if (ar.From(421) && ar.Before(444))
        ar.Skip(8);
    if (ar.From(432))
        ar.UInt8(m_oldInstrumentNames.mode);
    if (ar.From(452) && ar.Before(467))
        ar.Skip(1);
    for (std::int32_t& option : m_oldInstrumentNames.options) {
        if (ar.From(409))
            ar.Int32(option);
        else if (ar.IsLoading())
            option = 0;
    }
    ar.UInt8(o.hidesEmptyStaves);
    if (ar.From(413))
        ar.Int16(o.pageTurnAnticipation);
    if (ar.From(415))
        ar.UInt8(m_auditionVelocity);
    if (ar.From(415) && ar.Before(433))
        ar.Skip(208); // a table of attack and release offsets that nothing uses any more
    if (ar.From(434))
        m_durations.Serialize(ar);
    if (ar.From(417))
        o.chordNames.Serialize(ar);
    if (ar.From(418))
        m_pickupBeats->Serialize(ar);
    auto text = [&](SongText which) { ar.Text(m_texts[static_cast<int>(which)]); };
    if (ar.From(419))
        text(SongText::Title);
    else if (ar.IsLoading())
        m_texts[0] = UntitledSong;
    if (ar.From(423))
        ar.UInt8(m_keptByte);
    if (ar.From(426) && ar.Before(484))
        ar.Int16(old.horizontalSpacing);
    if (ar.From(428) && ar.Before(462))
        ar.UInt8(m_arrangement->m_settings.orientation);
    if (ar.From(430))
        text(SongText::Copyright);
    if (ar.From(470)) {
        for (SongText which : { SongText::MusicAuthor, SongText::Arranger, SongText::Lyricist,
                                SongText::Copyist, SongText::OtherInformation })
            text(which);
    }
    if (ar.From(437)) {
        ar.UInt16(o.tempoLow);
        ar.UInt16(o.tempoHigh);
    }
    if (ar.From(441) && ar.Before(462))
        ar.Int16(m_arrangement->m_settings.paperSize);
    if (ar.From(505))
        eventListFilter.Serialize(ar);
    if (ar.From(506))
        ar.Ref(m_sysExList);
    else if (ar.IsLoading())
        m_sysExList = ar.Adopt(new CNamedSysExList);
    if (ar.From(510))
        ar.UInt8(o.hidesAdjustmentBarlines);
    if (ar.IsStoring())
        m_old.reset();
}

void CSong::SerializeOldPage(CArchive& ar)
{
    CPageSetup& page = m_arrangement->m_settings.page;
    ar.Int32(page.inInches);
    for (std::int16_t* distance :
         { &page.topOfFirstPage, &page.top, &page.bottom, &page.left, &page.right, &page.gutter })
        ar.Int16(*distance);
    ar.UInt8(page.gutterSide);
    if (ar.IsLoading() && ar.Before(442) && page.inInches == 1) {
        page.topOfFirstPage = 1500;
        page.top = 750;
    }
}

namespace {

// Texts that show nothing cannot be selected, so nobody could ever delete them.
void DeleteBlankTexts(CTrackMeasure& measure)
{
    for (CEngraveFreeText* text = measure.GetFirstFreeText(); text;) {
        CEngraveFreeText* const next = text->GetNext();
        if (text->IsBlank())
            text->Delete(nullptr);
        text = next;
    }
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        auto* cell = slice->FindMark<CEngraveTextCell>();
        if (cell && IsBlankText(cell->GetText()))
            cell->Delete(nullptr);
    }
}

template <class Action>
void ForEachMeasure(CTrackList& tracks, Action action)
{
    for (CTrack* track : tracks) {
        for (int i = 0; i < track->GetMeasureCount(); ++i) {
            if (CTrackMeasure* measure = track->FindTrackMeasure(i))
                action(*measure);
        }
    }
}

}

void CSong::CheckLoaded()
{
    if (!m_tracks || !GetConductor() || !m_pageTexts || !m_fonts || !m_sysExList)
        Damaged("a song without tracks, texts or fonts");
    if (m_arrangements.Find(m_arrangement) == CUndoableObArray::NotFound)
        Damaged("a song whose current part is none of its own");
    CLoadedParts parts(m_tracks->GetElements());
    for (CStaffArrangement* part : m_arrangements) {
        parts.Add(part);
        for (CStaffDescription* staff : part->GetStaves())
            parts.Add(staff, staff && staff->GetArrangement() == part &&
                                 parts.HasTrack(staff->GetTrack()));
    }
    for (CEngravePageText* text : *m_pageTexts)
        parts.Add(text, text && !text->GetParent() && text->GetSong() == this);
    for (CNamedSysEx* batch : *m_sysExList)
        parts.Add(batch);
    m_fonts->CheckLoaded(parts);
    parts.Require(m_tracks->GetSong() == this);
    for (CTrack* track : *m_tracks) {
        parts.Add(track, track && track->GetTrackList() == m_tracks &&
                             track->IsConductor() == (track == GetConductor()));
        track->CheckLoaded(parts);
    }
}

void CSong::FinishLoading()
{
    for (CTrack* track : *m_tracks)
        track->FinishLoading(m_fileVersion);
    for (CTrack* track : *m_tracks)
        MendLoadedNotes(*track);
    for (CStaffArrangement* part : m_arrangements) {
        for (CStaffDescription* staff : part->GetStaves())
            staff->FinishLoading(m_fileVersion);
    }
    m_options.viewStart = 0;
    m_options.viewEnd = ToTheEnd; // also when the song grows
    Upgrade(*m_old);
    m_old.reset();
    ForEachMeasure(*m_tracks, DeleteBlankTexts);
}

// Brings what older files say into its present place.
void CSong::Upgrade(const OldSettings& old)
{
    const int version = m_fileVersion;
    if (version < 472)
        GetConductor()->BuildBranchInstructions(nullptr);
    for (CStaffArrangement* part : m_arrangements) {
        if (version < 484) {
            if (const auto& legacy = m_fonts->GetLegacyRoles()) {
                part->m_settings.defaultFont = static_cast<std::int16_t>(legacy->defaultIndex);
                part->m_settings.roleFonts = legacy->roles;
            }
            part->m_settings.horizontalSpacing = old.horizontalSpacing;
            part->m_settings.staffSizes = old.staffSizes;
        }
    }
    for (CStaffArrangement* part : m_arrangements) {
        if (version >= 414 && version < 462 && part != m_arrangement)
            part->CopySettingsFrom(nullptr, *m_arrangement);
        if (version < 488)
            part->m_settings.showsTransposedPitches = old.showsTransposedPitches;
        if (version < 491)
            part->m_settings.instrumentNames = m_oldInstrumentNames;
    }
    if (version < 483) {
        ForEachMeasure(*m_tracks, [](CTrackMeasure& measure) {
            for (auto* span = measure.GetFirstSpanningEngrave(); span; span = span->GetNext()) {
                if (auto* slur = As<CEngraveSlur>(span))
                    slur->ConvertOldForm();
            }
        });
    }
    if (version < 501) {
        ForEachMeasure(*m_tracks, [](CTrackMeasure& measure) {
            for (auto* span = measure.GetFirstSpanningEngrave(); span;) {
                CEngraveSpanningObject* const next = span->GetNext();
                span->NormalizeDirection(nullptr);
                span = next;
            }
        });
    }
    if (version < 513) {
        CFontDescription font;
        font.face = "Times New Roman";
        font.size = 100;
        font.weight = 600;
        font.pitchAndFamily = 16;
        const int index = m_fonts->FindOrAddFont(font);
        for (CStaffArrangement* part : m_arrangements)
            part->m_settings.roleFonts[FontPreviews] = index;
    }
}

}
