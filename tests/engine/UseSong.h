#pragma once
#include "engine/engrave/EngraveSong.h"
#include "engine/layout/Page.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/SongFile.h"
#include "engine/model/values/Error.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "engine/transcribe/SaveMidi.h"
#include "platform/graphics/Picture.h"

// Does with a song what users do: shows it in a window and on pages, saves it, and writes it as a
// MIDI file with its repeats written out. A song that can't be shown is refused with a warning;
// anything worse than that is a fault.
inline void UseSong(NE::CSong& song)
{
    using namespace NE;
    try {
        CScore score(song);
        EngraveSong(score, score.GetMeasuringDC());
        song.ClearEngravingMarks();
        for (const bool pages : { false, true }) {
            score.StartLayout({ .pageView = pages });
            score.LayOutAll();
            CPicture picture(40, 40);
            CNotateDC dc(picture.DC(), score.GetMusicFontSize(), 64);
            for (auto& page : score.GetPages())
                DrawObjectAndDescendents(*page, dc);
        }
    } catch (const CNotationException&) {
    }
    SongToBytes(song);
    try {
        bool tooManyTracks = false;
        SaveSongAsMidiFile(song, tooManyTracks);
        CSong writtenOut({}, nullptr);
        if (writtenOut.CopyContentsFrom(song))
            SaveSongAsMidiFile(writtenOut, tooManyTracks);
    } catch (const CNotationException&) {
    }
    SongToBytes(song);
}
