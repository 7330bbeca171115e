#include "dialogs/PartCommands.h"

#include "engine/layout/NewSongPages.h"
#include "engine/model/Song.h"
#include "engine/model/SongFile.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "platform/ui/MessageBox.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <QFileDialog>

#include <algorithm>
#include <set>

// Commands of the Part menu. A part is a choice of staves with a page and fonts of its own; the song shows
// one at a time.

using Part = NE::CStaffArrangement;

static NE::CListStaffArrangement& PartsOf(const CBVView& view)
{
    return view.GetSong()->GetStaffArrangements();
}

// -- Which staves it shows --------------------------------------------------------------------

static std::set<const NE::CTrack*> GetAllTracks(const Part& part)
{
    std::set<const NE::CTrack*> tracks;
    for (const NE::CStaffDescription* staff : part.GetStaves()) {
        if (!staff->IsConductor())
            tracks.insert(staff->GetTrack());
    }
    return tracks;
}

static constexpr char AllStaves[] = "All Staves";

// What it hides has no notes, or was written for another part and is heard only there.
static bool ShowsWholeScore(const Part& part)
{
    const auto isMissing = [](const NE::CStaffDescription* staff) {
        return staff->IsHidden() && staff->Plays() && staff->GetTrack()->ContainsNotes();
    };
    return std::none_of(part.GetStaves().begin(), part.GetStaves().end(), isMissing);
}

static std::string NameOf(const Part& part)
{
    if (!part.GetName().empty())
        return part.GetName();
    return ShowsWholeScore(part) ? AllStaves : "unnamed part";
}

static void ChooseStaves(CBVView& view)
{
    Part& part = *view.GetStaffArrangement();
    std::vector<NE::CStaffDescription*> all, shown;
    CForm::Texts names;
    bool anyNew = false;
    for (NE::CStaffDescription* staff : part.GetStaves()) {
        if (staff->IsConductor())
            continue;
        all.push_back(staff);
        anyNew |= staff->IsNew();
        names.push_back((staff->IsNew() ? "(new) " : "") + staff->GetTrack()->GetName());
        if (!staff->IsHidden())
            shown.push_back(staff);
    }
    CForm form("Show and Hide Staves");
    form.Several(part.GetName().empty() ? "Staves" : "Staves of " + part.GetName(),
                 ChosenFrom(all, shown), names, "Show All Staves", "Hide All Staves");
    form.Note([anyNew]() -> std::string {
        return anyNew
                   ? "One or more new staves have been added since the last time you viewed this "
                     "part. Optionally select any of the new staves to be included in this part."
                   : "Select one or more staves to be included in the current part.  Any staff "
                     "not selected will be hidden.";
    });
    form.Require([&] { return !shown.empty(); }, "At least one staff must be selected");
    const bool answered = form.Ask();
    if ((answered && form.IsChanged()) || anyNew)
        view.Edit("Show and Hide Staves", [&](CUndoManager* undo) {
            for (NE::CStaffDescription* staff : all) {
                staff->SetReferenceValue(undo, 0); // the user has been asked
                if (answered)
                    staff->SetHidden(undo, !std::count(shown.begin(), shown.end(), staff));
            }
            part.ApplyPlaybackSettingsToTracks(undo); // hidden staves are still heard
        });
}

void AskAboutNewStaves(CBVView& view)
{
    if (view.GetStaffArrangement()->CheckNewStaves())
        ChooseStaves(view);
}

static void ShowAllStaves(CScoreEdit& edit)
{
    NE::CListStaffArrangement& parts = edit.song.GetStaffArrangements();
    Part* whole = parts.FindArrangementForTracks(GetAllTracks(edit.part));
    if (!whole) {
        whole = edit.part.Duplicate(edit.undo, &parts);
        const bool lacksEmptyOnes = ShowsWholeScore(edit.part);
        whole->SetName(edit.undo, lacksEmptyOnes ? "With Empty Staves" : AllStaves, true);
        for (NE::CStaffDescription* staff : whole->GetStaves()) {
            if (!staff->IsConductor())
                staff->SetHidden(edit.undo, false);
        }
    }
    edit.song.SetCurrentStaffArrangement(edit.undo, whole);
    whole->ApplyPlaybackSettingsToTracks(edit.undo);
}

// -- Choosing a part --------------------------------------------------------------------------

static void Show(CBVView& view, CUndoManager* undo, Part& part)
{
    view.GetSong()->SetCurrentStaffArrangement(undo, &part);
    part.ApplyPlaybackSettingsToTracks(undo);
}

// Looks like the first part, which the others were made from, and not like the one that is shown.
static void MakeWholeScore(CScoreEdit& edit)
{
    NE::CListStaffArrangement& parts = edit.song.GetStaffArrangements();
    auto* whole = new Part(edit.undo, &parts);
    whole->CopySettingsFrom(edit.undo, *parts.First());
    whole->AddStavesForAllTracks(edit.undo, edit.song.GetTracks());
    Show(edit.view, edit.undo, *whole);
    ChooseStaffSize(edit.song);
}

static void SelectPart(CBVView& view)
{
    constexpr char OnlyOne[] =
        "Only one part has been prepared for this song, and you are viewing it now. Use the Part "
        "menu "
        "Extract One Part command to prepare additional parts that display one or more staves "
        "among "
        "all of the staves in the song.  Or, if you wish to temporarily or permanently change the "
        "list of staves displayed for the current part that you are viewing, then using the Part "
        "menu "
        "Select Staves for Current Part command.";
    std::vector<Part*> parts(PartsOf(view).begin(), PartsOf(view).end());
    if (parts.size() <= 1) {
        AfxMessageBox(OnlyOne);
        return;
    }
    CForm::Texts names;
    bool anyWhole = false;
    for (const Part* part : parts) {
        names.push_back(NameOf(*part));
        anyWhole |= names.back() == AllStaves || part->GetVisibleTracks() == GetAllTracks(*part);
    }
    if (!anyWhole) {
        parts.push_back(nullptr); // made when it is wanted
        names.push_back(AllStaves);
    }
    Part* chosen = view.GetStaffArrangement();
    CForm form("Select Part");
    form.List("Select previously named part", PlaceIn(parts, chosen), names);
    if (!form.Ask() || !form.IsChanged())
        return;
    view.Edit("Select Part", [&](CUndoManager* undo) {
        CScoreEdit edit(view, undo);
        chosen ? Show(view, undo, *chosen) : MakeWholeScore(edit);
    });
    AskAboutNewStaves(view);
}

static void DeletePart(CBVView& view)
{
    const std::vector<Part*> parts(PartsOf(view).begin(), PartsOf(view).end());
    if (parts.size() <= 1) {
        AfxMessageBox("There must be at least one part for the song.  Since this song only has "
                      "one part, the part cannot be deleted.");
        return;
    }
    CForm::Texts names;
    for (const Part* part : parts)
        names.push_back(NameOf(*part));
    Part* chosen = view.GetStaffArrangement();
    CForm form("Delete Part");
    form.List("Part", PlaceIn(parts, chosen), names);
    form.Note([] { return std::string("The music of its staves stays in the other parts."); });
    if (!form.Ask())
        return;
    view.Edit("Delete Part", [&](CUndoManager* undo) {
        if (chosen == view.GetStaffArrangement()) { // the whole score instead, if there is one
            Part* whole = PartsOf(view).FindArrangementForTracks(GetAllTracks(*chosen), chosen);
            Show(view, undo, whole ? *whole : *parts[chosen == parts[0]]);
        }
        chosen->Delete(undo);
    });
}

// -- New parts --------------------------------------------------------------------------------

static void RequireName(CForm& form, const std::string& name)
{
    form.Require([&name] { return !name.empty(); }, "Please type a name for the part.");
}

static void RequireOwnName(CForm& form, const CBVView& view, const std::string& name)
{
    RequireName(form, name);
    form.Require([&name, &view] { return !PartsOf(view).FindByName(name); },
                 "Another part has this name.");
}

static int GetUsualSize() { return GetProgram()->GetFontDescription(NE::FontDefault).size; }

static void ExtractPart(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    std::vector<NE::CTrack*> staves = view.GetRegion().GetTracks();
    std::string name, proposed;
    // As the staff is called, until the user types another name.
    const auto propose = [&] {
        const std::string next = staves.size() == 1 ? staves.front()->GetName() : "";
        const bool changes = name == proposed && name != next;
        if (changes)
            name = proposed = next;
        return changes;
    };
    propose();
    CSongForm form(song, "Extract Part");
    form.Text("Name of the part", name);
    form.Staves("Staves", staves);
    form.OnChange([&] {
        if (propose())
            form.Changed();
    });
    RequireOwnName(form, view, name);
    if (!form.Ask())
        return;
    view.Edit("Extract Part", [&](CUndoManager* undo) {
        Part* part = view.GetStaffArrangement()->Duplicate(undo, &PartsOf(view));
        part->SetStaffVisibilityForTracks(undo, { staves.begin(), staves.end() }, true);
        NE::EnlargeStaves(undo, *part, GetUsualSize());
        part->SetName(undo, name);
        part->SetNewStaffTracking(undo, false);
        Show(view, undo, *part);
    });
}

static void ExtractParts(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    std::vector<NE::CTrack*> staves;
    const Part& now = *view.GetStaffArrangement();
    for (auto* staff = now.GetFirstStaff(true); staff; staff = now.GetNextStaff(staff, true)) {
        if (!staff->IsConductor())
            staves.push_back(staff->GetTrack());
    }
    CSongForm form(song, "Extract Parts");
    form.Staves("Make a part of each of these staves", staves);
    if (!form.Ask())
        return;
    const bool done = view.Edit("Extract Parts", [&](CUndoManager* undo) {
        for (NE::CTrack* track : staves) {
            Part* part = view.GetStaffArrangement()->Duplicate(undo, &PartsOf(view));
            part->SetStaffVisibilityForTracks(undo, { track }, true);
            NE::EnlargeStaves(undo, *part, GetUsualSize());
            const std::string name = track->GetName().empty() ? "Part" : track->GetName();
            const bool isOneOfSeveral =
                std::ranges::count(staves, track->GetName(), &NE::CTrack::GetName) > 1;
            part->SetName(undo, isOneOfSeveral ? name + " 1" : name, true); // then 2, 3...
            part->SetNewStaffTracking(undo, false);
        }
    });
    if (done)
        AfxMessageBox("The parts have been extracted.  Use the Select Part command\n"
                      "in the Part menu to select one of the newly extracted parts.\n"
                      "Use the Print Parts command in the File menu to print one or\n"
                      "more of the extracted parts.",
                      MB_ICONINFORMATION);
}

static void ClonePart(CBVView& view)
{
    std::string name = view.GetStaffArrangement()->GetName();
    CForm form("Part Name for Cloned Part");
    form.Text("Name", name);
    RequireOwnName(form, view, name);
    if (!form.Ask())
        return;
    view.Edit("Clone Part", [&](CUndoManager* undo) {
        Part* part = view.GetStaffArrangement()->Duplicate(undo, &PartsOf(view));
        view.GetStaffArrangement()->CopyLayoutItemsTo(undo, *part);
        part->SetName(undo, name);
        Show(view, undo, *part);
    });
}

static void EditPartName(CBVView& view)
{
    Part& part = *view.GetStaffArrangement();
    std::string name = part.GetName();
    CForm form("Part Name");
    form.Text("Name", name);
    RequireName(form, name);
    if (form.Ask() && form.IsChanged())
        view.Edit("Part Name", [&](CUndoManager* undo) { part.SetName(undo, name); });
}

// -- How parts look ---------------------------------------------------------------------------

static void CopyFormatting(CBVView& view)
{
    std::vector<Part*> others(PartsOf(view).begin(), PartsOf(view).end()), chosen;
    std::erase(others, view.GetStaffArrangement());
    CForm::Texts names;
    for (const Part* part : others)
        names.push_back(NameOf(*part));
    CForm form("Copy Formatting to Other Parts");
    form.Several("Page, fonts and spacing of this part for", ChosenFrom(others, chosen), names);
    form.Require([&] { return !chosen.empty(); }, "Please select a part name.");
    if (!form.Ask())
        return;
    view.Edit("Copy Formatting to Other Parts", [&](CUndoManager* undo) {
        for (Part* part : chosen)
            part->CopySettingsFrom(undo, *view.GetStaffArrangement());
    });
}

static void FormatUsingTemplate(CBVView& view)
{
    const std::string path =
        QFileDialog::getOpenFileName(view.window(), "Song that this part should look like",
                                     QString::fromStdString(GetProgram()->GetTemplatesFolder()),
                                     "Note file (*.qsf)")
            .toStdString();
    if (path.empty())
        return;
    std::string error;
    const auto song = NE::LoadFromFile(path, {}, nullptr, error);
    if (!song) {
        AfxMessageBox(error);
        return;
    }
    view.Edit("Apply Template to Part", [&](CUndoManager* undo) {
        Part& part = *view.GetStaffArrangement();
        const int sizeBefore = view.GetSong()->GetFonts().GetMusicSize(part);
        part.CopySettingsFrom(undo, *song->GetCurrentStaffArrangement(), &song->GetFonts());
        view.GetSong()->KeepPageTextsInPlace(undo, sizeBefore);
    });
}

// -- Commands ---------------------------------------------------------------------------------

static bool HasOtherParts(CBVView& view) { return PartsOf(view).Size() > 1; }

static const CCommands commands = {
    { .name = "SelectPart",
      .text = "&Select part...",
      .letters = "qselp",
      .status = "View another part of the song",
      .run = SelectPart },
    { .name = "DeletePart",
      .text = "&Delete part...",
      .letters = "qdp",
      .status = "Delete a part; its staves stay in the song",
      .run = DeletePart },
    { .name = "SelectStavesForPart",
      .text = "Select s&taves for current part...",
      .letters = "qsels",
      .status = "Choose which staves the part shows",
      .run = ChooseStaves },
    { .name = "SelectAllStavesForPart",
      .text = "Select &all staves for current part",
      .letters = "qsas",
      .status = "View all staves of the song",
      .edit = "Show All Staves",
      .run = ShowAllStaves },
    { .name = "ExtractPart",
      .text = "&Extract one part from one or more staves...",
      .status = "Make a part with a name that shows only some staves",
      .run = ExtractPart },
    { .name = "ExtractParts",
      .text = "Extract &multiple parts, one per each staff...",
      .letters = "qxp",
      .status = "Make a part for each player, for printing",
      .run = ExtractParts },
    { .name = "ClonePart",
      .text = "&Clone part...",
      .letters = "qclp",
      .status = "Make another part that looks like this one",
      .run = ClonePart },
    { .name = "EditPartName",
      .text = "Edit part &name...",
      .status = "Give the part another name",
      .run = EditPartName },
    { .name = "CopyFormatting",
      .text = "Cop&y formatting to other parts...",
      .status = "Give other parts the page, fonts and spacing of this one",
      .run = CopyFormatting,
      .enabled = HasOtherParts },
    { .name = "FormatUsingTemplate",
      .text = "Format part &using template...",
      .status = "Give this part the page, fonts and spacing of another song",
      .run = FormatUsingTemplate },
};
