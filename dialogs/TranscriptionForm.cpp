#include "dialogs/TranscriptionForm.h"

#include "platform/ui/Command.h"
#include "platform/ui/Form.h"
#include "settings/Settings.h"

#include <algorithm>

using NE::CRhythmStyleOptions;

static int FindStyle(const std::string& name)
{
    const auto styles = CRhythmStyleOptions::GetStyles();
    const auto found = std::find_if(styles.begin(), styles.end(),
                                    [&](const auto& style) { return name == style.name; });
    return found == styles.end() ? 0 : int(found - styles.begin());
}

CTranscriptionChoice::CTranscriptionChoice()
    : style(FindStyle(Setting::RhythmStyle)), splitVoices(Setting::TranscribeSplitVoices),
      graceNotes(Setting::TranscribeGraceNotes), trills(Setting::TranscribeTrills),
      tremolos(Setting::TranscribeTremelos),
      removeOverlappingNotes(Setting::RemoveOverlappingNotes),
      smallestRest(Setting::MinRestNotRemoved)
{
}

CRhythmStyleOptions CTranscriptionChoice::GetOptions() const
{
    CRhythmStyleOptions options(CRhythmStyleOptions::GetStyles()[std::size_t(style)].name);
    options.splitVoices = splitVoices;
    options.graceNotes = graceNotes;
    options.trills = trills;
    options.tremolos = tremolos;
    options.removeOverlappingNotes = removeOverlappingNotes;
    options.minimumRestNotRemoved = smallestRest;
    return options;
}

void CTranscriptionChoice::Keep() const
{
    Setting::RhythmStyle.Set(CRhythmStyleOptions::GetStyles()[std::size_t(style)].name);
    Setting::TranscribeSplitVoices.Set(splitVoices);
    Setting::TranscribeGraceNotes.Set(graceNotes);
    Setting::TranscribeTrills.Set(trills);
    Setting::TranscribeTremelos.Set(tremolos);
    Setting::RemoveOverlappingNotes.Set(removeOverlappingNotes);
    Setting::MinRestNotRemoved.Set(smallestRest);
}

void AddTranscriptionFields(CForm& form, CTranscriptionChoice& choice)
{
    static const std::vector<int> rests{ CRhythmStyleOptions::KeepAllRests, 120, 240, 480, 960 };
    const auto styles = CRhythmStyleOptions::GetStyles();
    CForm::Texts names;
    for (const auto& style : styles)
        names.push_back(style.name);
    form.Choice("Rhythm style", choice.style, names);
    form.Note(
        [&choice, styles] { return std::string(styles[std::size_t(choice.style)].helpText); });
    form.Gap();
    form.Check("Two voices in a staff, where the music has them", choice.splitVoices);
    form.Check("Grace notes", choice.graceNotes);
    form.Check("Trills", choice.trills);
    form.Check("Tremolos", choice.tremolos);
    form.Gap();
    form.Check("End notes where the next one begins", choice.removeOverlappingNotes);
    form.DropDown("Smallest rest", PlaceIn(rests, choice.smallestRest),
                  { "as played", "16th rest", "8th rest", "quarter rest", "half rest" });
}

void AskForTranscriptionOptions()
{
    CTranscriptionChoice choice;
    CForm form("Transcription Options");
    AddTranscriptionFields(form, choice);
    form.Gap();
    form.Note([] { return std::string("This holds for MIDI files that you open from now on."); });
    if (form.Ask())
        choice.Keep();
}

static const CCommands commands = {
    { .name = "TranscriptionOptions",
      .text = "&Transcription Options...",
      .letters = "qto",
      .status = "Choose how the music of MIDI files is written down",
      .run = AskForTranscriptionOptions },
};
