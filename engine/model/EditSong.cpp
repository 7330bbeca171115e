#include "engine/model/EditSong.h"

#include "engine/model/ScratchEdit.h"
#include "engine/model/Song.h"
#include "engine/model/values/Error.h"

#include <new>

namespace NE {

std::optional<std::string> EditSong(CSong& song, const std::string& name,
                                    const std::function<void(CUndoManager*)>& work,
                                    std::uintptr_t subject)
{
    CBorrowedUndo undo(song);
    song.BeginOrReopenTransaction(name, subject);
    try {
        work(song.GetUndoManager());
    } catch (const CNotationException& refusal) {
        song.AbortTransaction();
        return refusal.what();
    } catch (const std::bad_alloc&) {
        song.AbortTransaction();
        return "There is not enough memory for this.";
    } catch (...) {
        song.AbortTransaction();
        throw;
    }
    if (song.CommitTransaction())
        return {};
    return CNotationException().what();
}
}
