#pragma once
#include "engine/transcribe/RhythmStyle.h"

class CForm;

// How performed music is written down, as the user has set it and as dialogs ask for it.
//
//     CTranscriptionChoice choice;              as the settings have it
//     AddTranscriptionFields(form, choice);
//     if (form.Ask())
//         RetranscribeRange(undo, choice.GetOptions(), ...);
struct CTranscriptionChoice
{
    CTranscriptionChoice();
    NE::CRhythmStyleOptions GetOptions() const;
    void Keep() const; // stores the choice in the settings

    int style; // place in NE::CRhythmStyleOptions::GetStyles
    bool splitVoices, graceNotes, trills, tremolos, removeOverlappingNotes;
    int smallestRest; // the smallest rest that is kept: see CRhythmStyleOptions
};
void AddTranscriptionFields(CForm& form, CTranscriptionChoice& choice);

// Asks for the settings themselves.
void AskForTranscriptionOptions();
