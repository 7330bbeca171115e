#include "engine/notation/NotationPtr.h"

#include "engine/notation/Score.h"

namespace NE {

CNotationPtr::CNotationPtr(const CNotation& object)
{
    const CScore* score = object.GetScore();
    if (!score || !object.GetKey(m_key)) {
        m_key = {};
        return;
    }
    m_score = score->m_self;
    m_found = const_cast<CNotation*>(&object);
    m_foundAt = CNotation::GetDeletionCount();
}

CNotationPtr::CNotationPtr(const CScore& score, const CNotationKey& key)
    : m_score(score.m_self), m_key(key)
{
}

CNotation* CNotationPtr::GetNotation() const
{
    CScore* score = GetScore();
    if (!score || !m_key.find)
        return nullptr;
    const std::uint64_t now = CNotation::GetDeletionCount();
    if (!m_found || m_foundAt != now) {
        m_found = m_key.find(*score, m_key);
        if (m_found && !m_found->IsKindOf(*m_key.notationClass))
            m_found = nullptr;
        m_foundAt = now;
    }
    return m_found;
}

void CNotationPtr::SetKey(const CNotationKey& key)
{
    m_key = key;
    m_found = nullptr;
}
}

std::size_t std::hash<NE::CNotationKey>::operator()(const NE::CNotationKey& key) const noexcept
{
    std::size_t hash = std::hash<const void*>()(key.notationClass);
    for (std::size_t part :
         { std::hash<const void*>()(key.track), std::hash<const void*>()(key.engrave),
           std::size_t(key.measure), std::size_t(key.slice.numerator),
           std::size_t(key.slice.denominator), std::size_t(key.slice.offset),
           std::size_t(key.voice), std::size_t(key.pitch), std::size_t(key.value) })
        hash = (hash ^ part) * 0x9E3779B97F4A7C15u + (hash >> 29);
    return hash;
}
