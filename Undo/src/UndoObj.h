#pragma once
#include "platform/core/Object.h"

#include <cstddef>
#include <cstring>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

// An object whose making, changes and deletion can be undone. One line lists the members that undo
// brings back; every setter records first and writes then:
//
//     class CTrack : public CUndoObj
//     {
//         OBJECT_CLASS(CTrack)
//         UNDO_STATE(CTrack, CUndoObj, m_name, m_channel, m_mute)
//         ...
//     };
//     CTrack::CTrack(CUndoManager* undo) : CUndoObj(undo) {}
//     void CTrack::SetName(CUndoManager* undo, std::string name)
//     {
//         RecordChange(undo);          // no manager, or no open transaction: records nothing
//         m_name = std::move(name);
//     }
//     track->DeleteUndoable(undo);     // never plain delete, once it belongs to a song
//
// The fields of the base class are included. A class without new fields needs no UNDO_STATE.
// Pointers are saved as pointers: the object pointed to records its own state.

class CUndoManager;
class CUndoObj;
class CUndoTransaction;
struct CUndoEntry;

// One recorded step of one object. Apply takes the step back and turns the record into its own
// inverse, so that the next Apply repeats the step.
class CUndoData
{
public:
    virtual ~CUndoData() = default;
    virtual void Apply(CUndoObj& object) = 0;
};

// The members of an object as one block of bytes: measured, saved or brought back by the same list.
// Takes plain values, pointers, strings, vectors of these, and members with an UndoFields of
// their own.
class CUndoFields
{
public:
    enum Mode { Measure, Save, Restore };

    explicit CUndoFields(Mode mode, std::byte* data = nullptr) : m_mode(mode), m_data(data) {}

    template <class... T>
    void operator()(T&... fields)
    {
        (Field(fields), ...);
    }

    bool IsRestoring() const { return m_mode == Restore; }
    std::size_t Size() const { return m_size; }

private:
    template <class T>
    void Field(T& field)
    {
        if constexpr (requires { field.UndoFields(*this); })
            field.UndoFields(*this);
        else {
            static_assert(std::is_trivially_copyable_v<T>, "give this type an UndoFields method");
            // NOLINTNEXTLINE(bugprone-sizeof-expression): of a pointer, the pointer itself is kept.
            Bytes(&field, sizeof field);
        }
    }
    void Field(std::string& text)
    {
        std::size_t size = text.size();
        Field(size);
        if (IsRestoring())
            text.resize(size);
        Bytes(text.data(), size);
    }
    template <class T>
    void Field(std::vector<T>& list)
    {
        std::size_t size = list.size();
        Field(size);
        if (IsRestoring())
            list.resize(size);
        for (T& element : list)
            Field(element);
    }
    void Bytes(void* bytes, std::size_t size)
    {
        if (size && m_mode == Save)
            std::memcpy(m_data + m_size, bytes, size);
        else if (size && m_mode == Restore)
            std::memcpy(bytes, m_data + m_size, size);
        m_size += size;
    }

    Mode m_mode;
    std::byte* m_data;
    std::size_t m_size = 0;
};

#define UNDO_STATE(Class, Base, ...)                                                               \
public:                                                                                            \
    void UndoFields(CUndoFields& fields) override                                                  \
    {                                                                                              \
        Base::UndoFields(fields);                                                                  \
        fields(__VA_ARGS__);                                                                       \
    }

class CUndoObj : public CObject
{
    OBJECT_CLASS(CUndoObj)

public:
    // Creates the object without recording it: for the archive and for temporary objects.
    CUndoObj() = default;
    // Made in the open transaction: undoing it takes the object away again.
    explicit CUndoObj(CUndoManager* undo);
    // A copy is an object of its own, without history.
    CUndoObj(const CUndoObj& other) : CObject(other) {}
    // NOLINTNEXTLINE(bugprone-unhandled-self-assignment): nothing is copied.
    CUndoObj& operator=(const CUndoObj&) { return *this; }
    ~CUndoObj() override;

    // Saves the object's state before its first change in the open transaction. Later calls return
    // at once.
    void RecordChange(CUndoManager* undo);
    // For classes that record single steps (an insertion) in place of their whole state. Call it
    // after the step has been done. May be mixed with RecordChange for different members.
    void RecordStep(CUndoManager* undo, std::unique_ptr<CUndoData> step);
    // The caller has unlinked the object. It stays alive for as long as undo can bring it back.
    void DeleteUndoable(CUndoManager* undo);
    // Returns whether the object was created in an edit that can still be undone or redone.
    bool IsMadeInHistory() const;
    // Takes over the fields that undo would restore from an object of the same class.
    void CopyStateFrom(CUndoObj& source);
    // Returns a new object of this class with the same fields, created in the open transaction.
    // Pointers are copied as they are: the caller must link the copy in.
    CUndoObj* MakeCopy(CUndoManager* undo) const;

    // UNDO_STATE defines this.
    virtual void UndoFields(CUndoFields&) {}

    // Called before the object is deleted. Delete here the objects that it owns, with
    // DeleteUndoable and the same manager (null: at once). Destructors leave other undoable objects
    // alone.
    virtual void OnUndoableDelete(CUndoManager*) {}

    // Tells the object what undo or redo has just done to it. Also called for an open edit that is
    // about to be shown.
    enum class UndoneTo { Exists, Gone, Changed };
    virtual void OnUndoStateChange(UndoneTo) {}

    // Returns true for objects that other recorded objects point to as their owner. Even if created
    // and deleted in one edit, such an object stays alive as long as the edit is in the history,
    // because the others may use it during undo.
    virtual bool OwnsRecordedObjects() const { return false; }

protected:
    // Returns the object's present state, for classes where a list of fields is not enough.
    virtual std::unique_ptr<CUndoData> CreateSnapshot() { return nullptr; }
    // The final deletion, when nothing can bring the object back.
    virtual void DeleteThis() { delete this; }

private:
    friend class CUndoManager;
    friend class CUndoTransaction;
    friend struct CUndoEntry;

    void RecordCreation(CUndoManager* undo);

    CUndoEntry* m_lastEntry = nullptr; // the newest record about this object
};
