#pragma once
#include "platform/core/Archive.h"

#include <unordered_set>
#include <vector>

namespace NE {

// Checks that the objects read from a file form one consistent song: every object has one owner,
// and refers only to objects of the song. Owners add each object as they reach it. An object that
// is added twice, because two lists share it or a list has a cycle, shows that the file is damaged.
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

    // Null counts as a missing object, and so as damage.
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
