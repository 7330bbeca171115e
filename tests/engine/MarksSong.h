#pragma once
#include "engine/model/Song.h"

#include <memory>

// A score for voice and piano that holds every mark in every variant, as musicians write them: what
// is looked at when the drawing or the stacking of marks has changed. Each line of the page has one
// subject.
//
//     MARKS_SONG=/tmp/marks.qsf engine_tests --gtest_filter=MarksSong.*
//     print-pages /tmp/marks.qsf /tmp/marks.pdf
std::unique_ptr<NE::CSong> MakeMarksSong(CUndoManager* undo = nullptr);
