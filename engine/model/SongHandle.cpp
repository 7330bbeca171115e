#include "engine/model/SongHandle.h"

#include "engine/model/Song.h"

namespace NE {

void CSongHandle::Join(CSong* song)
{
    m_song = song;
    if (!song)
        return;
    m_next = song->m_firstHandle;
    if (m_next)
        m_next->m_previous = this;
    song->m_firstHandle = this;
}

void CSongHandle::Leave()
{
    if (!m_song)
        return;
    (m_previous ? m_previous->m_next : m_song->m_firstHandle) = m_next;
    if (m_next)
        m_next->m_previous = m_previous;
    m_song = nullptr;
    m_next = m_previous = nullptr;
}

}
