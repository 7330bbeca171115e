#pragma once
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"
#include "engine/notation/Notation.h"

#include <cstddef>
#include <functional>
#include <memory>

namespace NE {

// Identifies a notation object in terms of the song: enough to find it again after the measure has
// been engraved again. Fields that a class does not need keep their defaults.
struct CNotationKey
{
    using Finder = CNotation* (*)(CScore& score, const CNotationKey& key);

    const CRuntimeClass* notationClass = nullptr;
    Finder find = nullptr; // of the class; looks the object up, null when it is not there
    CTrack* track = nullptr;
    // For objects that are not found through a measure, such as slurs and titles.
    static constexpr std::int32_t NoMeasure = -1;
    std::int32_t measure = NoMeasure;
    CSlice slice;
    std::int16_t voice = SingleVoice;
    std::int16_t pitch = 0;
    std::int32_t value = 0; // layer, height or number, as the class has it
    // Only compared, never dereferenced.
    const void* engrave = nullptr;

    bool operator==(const CNotationKey&) const = default;
};

// A reference to a notation object that survives engraving, layout, undo and redo:
//
//     CNotationPtr note(*head);
//     ... edit, engrave ...
//     if (CNoteHead* again = note.Get<CNoteHead>())
//
// A plain value. It may outlive the object, the score and the song, and then returns null; after an
// undo it may find its object again.
class CNotationPtr
{
public:
    CNotationPtr() = default;
    explicit CNotationPtr(const CNotation& object); // empty for classes without a key
    CNotationPtr(const CScore& score, const CNotationKey& key);

    CNotation* GetNotation() const;
    template <class T>
    T* Get() const
    {
        return As<T>(GetNotation());
    }

    bool IsEmpty() const { return !m_key.find; }
    const CNotationKey& GetKey() const { return m_key; }
    // For edits that move the object, so that it stays selected.
    void SetKey(const CNotationKey& key);
    const CRuntimeClass* GetNotationClass() const { return m_key.notationClass; }
    CScore* GetScore() const { return m_score ? *m_score : nullptr; }
    // Names the same object; in any score.
    bool operator==(const CNotationPtr& other) const { return m_key == other.m_key; }

private:
    std::shared_ptr<CScore*> m_score; // points at null once the score is gone
    CNotationKey m_key;
    mutable CNotation* m_found = nullptr;
    // The deletion count when the object was found; the cached pointer is valid while the count is
    // unchanged.
    mutable std::uint64_t m_foundAt = 0;
};
}

template <>
struct std::hash<NE::CNotationKey>
{
    std::size_t operator()(const NE::CNotationKey& key) const noexcept;
};
template <>
struct std::hash<NE::CNotationPtr>
{
    std::size_t operator()(const NE::CNotationPtr& handle) const noexcept
    {
        return std::hash<NE::CNotationKey>()(handle.GetKey());
    }
};
