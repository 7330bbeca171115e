#pragma once

namespace NE {

// Notes of all tracks that were struck together, as meter detection sees them (AnalyzeMeters.h).
struct CBeatCluster
{
    // ---- As played ------------------------------------------------------------------------------
    int attack = 0;      // milliseconds
    int longestNote = 0; // milliseconds
    int topVelocity = 0;
    int lowestPitch = 127;
    int noteCount = 0;
    int priority = 0; // how much it sounds like a beat

    // ---- Found by TrackBeats --------------------------------------------------------------------
    int time = 0;       // the new tick
    int nextBeat = 0;   // index of a cluster; 0 between the beats and for the last cluster
    int beatLength = 0; // ticks up to the next beat
};

}
