#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

class CUndoManager;

namespace NE {
class CSong;

// Changes a song: the one way for commands, tools, dialogs and lists.
//
//     const auto refusal = EditSong(song, "Transpose", [&](CUndoManager* undo) {
//         if (track->IsPercussion())
//             Refuse("Drums cannot be transposed.");
//         track->Transpose(undo, 2, first, last);
//     });
//     if (refusal)
//         ShowMessage(*refusal);
//
// Pass that undo manager to all setters; what is set without it is not undone. `name` is shown in
// the Edit menu, after "Undo"; an edit that records nothing leaves none. Compare before you set.
//
// Returns nothing if the edit is done and all views show it. Otherwise it returns the reason, as a
// sentence for the user, and the song and its undo list are as before. An edit is refused when
// `work` throws, or when the music would break a rule afterwards: two notes of one pitch that
// overlap, a triplet cut in two.
//
// `work` may call EditSong again. The inner edit becomes part of the outer one. If the inner edit
// is refused, it alone is rolled back, and `work` decides whether to go on or to Refuse(*refusal).
//
// Consecutive edits with the same `subject` (the address of what is edited) are undone together.
// Views have Edit(), which also shows the refusal.
[[nodiscard]] std::optional<std::string> EditSong(CSong& song, const std::string& name,
                                                  const std::function<void(CUndoManager*)>& work,
                                                  std::uintptr_t subject = 0);
}
