#pragma once
#include "platform/core/Archive.h"

#include <unordered_set>
#include <vector>

namespace NE {

// Checks that what was read from a file is one song: every part has one place in it, and names only
// parts that are in it too. Owners add each part as they come to it; one that comes twice, since two
// chains share it or a chain bites its tail, shows that the file is damaged.
//
//     for (auto* text = m_firstFreeText; text; text = text->GetNext())
//         parts.Add(text, text->GetParent() == this);
class CLoadedParts
{
public:
    explicit CLoadedParts(const std::vector<CObject*>& tracks)
        : m_tracks(tracks.begin(), tracks.end())
    {
    }

    // Null stands for a part that has to be there.
    void Add(const CObject* part, bool sound = true)
    {
        Require(part && sound && m_parts.insert(part).second);
    }
    bool Has(const CObject* part) const { return m_parts.count(part) != 0; }
    bool HasTrack(const CObject* track) const { return m_tracks.count(track) != 0; }

    static void Require(bool condition)
    {
        if (!condition)
            throw CArchiveException(CArchiveException::BadData, "its parts do not fit together");
    }

private:
    std::unordered_set<const CObject*> m_tracks;
    std::unordered_set<const CObject*> m_parts;
};
}
