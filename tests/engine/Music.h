#pragma once
#include "engine/engrave/EngraveSong.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/notation/NotationText.h"
#include "engine/notation/Score.h"
#include "platform/graphics/Picture.h"
#include "tests/engine/NoteWriter.h"

#include <gtest/gtest.h>

#include <string>

// A song of one track, written as a musician reads it (NoteWriter.h), and its notation:
//
//     Music music("8c 8d 4e | 2c+e+g' 4.f#~ 8f#");
//     music.Engrave();
//     music.Text()                                     see NotationText.h
class Music
{
public:
    explicit Music(const char* notes, NE::CMeterDef meter = NE::CommonTime, int fifths = 0,
                   int measures = 8)
        : song({}, &undo), track(song.GetTracks().AddTrack(nullptr)), score(song),
          dc(m_picture.DC(), 90, 64)
    {
        song.GetConductor()->AppendMeasures(nullptr, measures, true, &meter);
        track->SetKeySignatureForAllMeasures(nullptr, NE::CKeyDef::FromFifths(fifths), true, true);
        song.SyncWithTracks(nullptr);
        CNoteWriter(*track).Write(notes);
    }

    void Engrave(const NE::EngraveRequest& request = {})
    {
        CNoteWriter::Explained([&] { EngraveSong(score, dc, request); });
        song.ClearEngravingMarks();
    }
    void LayOut()
    {
        Engrave();
        score.StartLayout({ .pageView = true });
        score.LayOutAll();
    }
    // The first line takes in a measure more than fits. Returns the number of that measure.
    int PressFirstLine()
    {
        const auto getLast = [&] {
            LayOut();
            return score.FindSystemOfMeasure(0)->GetLastMeasureNumber();
        };
        const int added = getLast() + 1;
        song.GetConductor()->GetConductorMeasure(added)->SetLayoutMark(
            nullptr, song.GetCurrentStaffArrangement(),
            NE::CConductorMeasureLayoutItem::KeepMeasureWithPrevious, true);
        EXPECT_EQ(getLast(), added);
        return added;
    }
    std::string Text() const { return ToText(score, track); }
    // One measure, without its number, signatures and the like.
    std::string Text(int measure) const
    {
        const std::string text = ToText(*score.FindMeasure(track, measure));
        const std::size_t signs = text.find(" | ");
        return text.substr(signs == text.npos ? text.find(": ") + 2 : signs + 3);
    }

    CUndoManager undo;
    NE::CSong song;
    NE::CTrack* const track;
    NE::CScore score;

private:
    CPicture m_picture{ 10, 10 };

public:
    NE::CNotateDC dc;
};
