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
// All setters take that undo manager; what is set without it stays when the edit is undone. The name
// stands in the Edit menu, behind "Undo". An edit in which nothing changes leaves no entry there.
//
// Returns nothing when the edit is done and all views show it. Else it returns why not, as a sentence
// for the user, and the song and its undo list are as before. The song refuses when a call in the work
// does, and when the music would break its rules afterwards: two notes of one pitch that overlap, a
// triplet cut in two.
//
// The work may call EditSong again. The inner edit becomes part of the outer one. Refused, it is taken
// back alone, and the work decides: go on, or Refuse(*refusal).
//
// Edits that follow each other and name the same subject (the address of what is edited) are undone
// together. Views have Edit(), which also shows the refusal.
[[nodiscard]] std::optional<std::string> EditSong(CSong& song, const std::string& name,
                                                  const std::function<void(CUndoManager*)>& work,
                                                  std::uintptr_t subject = 0);
}
