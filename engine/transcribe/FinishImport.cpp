#include "engine/transcribe/FinishImport.h"

#include "engine/layout/NewSongPages.h"
#include "engine/model/Song.h"
#include "engine/model/parts/StaffArrangement.h"

namespace NE {

void FinishImport(CSong& song)
{
    song.SyncWithTracks(nullptr);
    song.ApplyStartVolumes(nullptr);
    song.HideStavesOfEmptyTracks(nullptr);
    song.GetCurrentStaffArrangement()->ApplyPlaybackSettingsToTracks(nullptr);
    song.GetCurrentStaffArrangement()->ClearStaffReferences();
    ChooseStaffSize(song);
    JoinStaves(song);
}

}
