#pragma once
#include "Undo/src/UndoManager.h"
#include "engine/model/Song.h"
#include "platform/ui/Document.h"

// Numbers that UpdateAllViews carries from the song document to its views.
enum UpdateHint {
    HintOther = 0,
    HintEngrave = 1, // Measures need engraving.
    HintTracks = 2,
    HintTrackSetup = 3,
    HintLayout = 4,
    HintPageTexts = 5,
    HintUndo = 8,
    HintRedo = 9
};

// A document as its score views know it.
class CSongDocument : public CDocument
{
public:
    // Null until a file has been read or a new song made.
    virtual NE::CSong* GetSong() const = 0;
    virtual CUndoManager& GetUndoManager() = 0;

    bool isKaraoke = false; // as its MIDI file says
};
