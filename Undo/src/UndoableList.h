#pragma once
#include "Undo/src/UndoObj.h"

#include <iterator>
#include <vector>

// Lists and arrays of objects whose insertions and removals can be undone one by one. The elements
// are not owned: whoever removes one deletes it with DeleteUndoable.
//
//     class CTrackList : public CUndoableList<CTrack> { OBJECT_CLASS(CTrackList) ... };
//     for (CTrack* track : *song->GetTrackList()) ...
//     list.Add(undo, track); list.InsertAt(undo, 1, track); list.RemoveAt(undo, list.Find(track));
//
// Do not change the collection while a range-for walks it: use indexes there.

// Lists and arrays share this implementation; they differ only in their class names in files.
class CUndoableObArray : public CUndoObj
{
    OBJECT_CLASS(CUndoableObArray)

public:
    static constexpr std::size_t NotFound = static_cast<std::size_t>(-1);

    CUndoableObArray() = default;
    explicit CUndoableObArray(CUndoManager* undo) : CUndoObj(undo) {}

    std::size_t Size() const { return m_elements.size(); }
    bool IsEmpty() const { return m_elements.empty(); }
    const std::vector<CObject*>& GetElements() const { return m_elements; }
    std::size_t Find(const CObject* element) const; // NotFound when it is not in

    void Add(CUndoManager* undo, CObject* element) { InsertAt(undo, Size(), element); }
    void InsertAt(CUndoManager* undo, std::size_t index, CObject* element);
    void InsertAt(CUndoManager* undo, std::size_t index, std::vector<CObject*> elements);
    void RemoveAt(CUndoManager* undo, std::size_t index, std::size_t count = 1);
    // Takes the element out if it is in; returns whether it was.
    bool Remove(CUndoManager* undo, const CObject* element);
    void SetAt(CUndoManager* undo, std::size_t index, CObject* element); // No command uses this.
    void RemoveAll(CUndoManager* undo) { RemoveAt(undo, 0, Size()); }

    void Serialize(CArchive& archive) override;
    // Empties the collection.
    void OnUndoableDelete(CUndoManager* undo) override { RemoveAll(undo); }

protected:
    // The class that a reference in a file must have to become an element.
    virtual const CRuntimeClass& ElementClass() const { return CObject::Class; }

    std::vector<CObject*> m_elements;

private:
    friend class CUndoListStep;
};

class CUndoableObList : public CUndoableObArray
{
    OBJECT_CLASS(CUndoableObList)

public:
    using CUndoableObArray::CUndoableObArray;
};

// The type-safe wrapper.
template <class T, class Base>
class CUndoableTyped : public Base
{
public:
    using Base::Base;

    class Iterator
    {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = T*;
        using difference_type = std::ptrdiff_t;
        using pointer = void;
        using reference = T*;

        explicit Iterator(CObject* const* at = nullptr) : m_at(at) {}
        T* operator*() const { return static_cast<T*>(*m_at); }
        Iterator& operator++() { return ++m_at, *this; }
        Iterator operator++(int) { return Iterator(m_at++); }
        bool operator==(const Iterator&) const = default;

    private:
        CObject* const* m_at;
    };
    Iterator begin() const { return Iterator(this->m_elements.data()); }
    Iterator end() const { return Iterator(this->m_elements.data() + this->m_elements.size()); }

    T* operator[](std::size_t index) const { return static_cast<T*>(this->m_elements[index]); }
    // Null when there is none.
    T* First() const { return this->IsEmpty() ? nullptr : (*this)[0]; }
    T* Last() const { return this->IsEmpty() ? nullptr : (*this)[this->Size() - 1]; }

protected:
    const CRuntimeClass& ElementClass() const override { return T::Class; }
};

template <class T>
using CUndoableList = CUndoableTyped<T, CUndoableObList>;
template <class T>
using CUndoableArray = CUndoableTyped<T, CUndoableObArray>;
