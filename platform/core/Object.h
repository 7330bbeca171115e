#pragma once
#include <cstdint>
#include <string_view>

// The root of all classes that are told apart, made by name or archived at run time.
//
//     class CTrack : public CObject { OBJECT_CLASS(CTrack) ... };       in the header
//     PERSISTENT_CLASS(CTrack, CObject, 513)                            in the source, or
//     TRANSIENT_CLASS(CMeasure, CNotation)                              when it is never archived
//
//     object->IsKindOf(CTrack::Class)     of this class or derived from it
//     object->IsExactly(CTrack::Class)    of this very class

class CArchive;
class CObject;

// One class as it is known at run time. The name is the one in files: without a namespace.
class CRuntimeClass
{
public:
    using Factory = CObject* (*)();

    CRuntimeClass(std::string_view name, const CRuntimeClass* base, int schema, Factory factory);

    const std::string_view name;
    const CRuntimeClass* const base;
    const int schema; // written with the class's first object in an archive; -1: never archived
    // The schema of a class that other programs do not know: its objects are not written into the
    // main graph, but separately after it.
    static constexpr int Addition = 514;
    bool IsAddition() const { return schema == Addition; }
    const Factory factory; // makes an empty object; null for classes that cannot be made by name

    bool IsDerivedFrom(const CRuntimeClass& other) const;
    bool operator==(const CRuntimeClass& other) const { return this == &other; }

    // The persistent class of that name, or null.
    static const CRuntimeClass* Find(std::string_view name);
    // All classes, one after the other.
    static const CRuntimeClass* First() { return s_first; }
    const CRuntimeClass* Next() const { return m_next; }

private:
    const CRuntimeClass* m_next;
    static const CRuntimeClass* s_first;
};

class CObject
{
public:
    static const CRuntimeClass Class;

    CObject() = default;
    CObject(const CObject&) = default;
    CObject& operator=(const CObject&) = default;
    virtual ~CObject() = default;

    virtual const CRuntimeClass& GetRuntimeClass() const { return Class; }

    // Writes or reads the object's record: see Archive.h.
    virtual void Serialize(CArchive& archive);

    bool IsExactly(const CRuntimeClass& c) const { return GetRuntimeClass() == c; }
    bool IsKindOf(const CRuntimeClass& c) const { return GetRuntimeClass().IsDerivedFrom(c); }
};

// The object as a T when it is one (or derived from it), else null. Null stays null.
template <class T>
T* As(CObject* object)
{
    return object && object->IsKindOf(T::Class) ? static_cast<T*>(object) : nullptr;
}
template <class T>
const T* As(const CObject* object)
{
    return object && object->IsKindOf(T::Class) ? static_cast<const T*>(object) : nullptr;
}

#define OBJECT_CLASS(name)                                                                         \
public:                                                                                            \
    static const CRuntimeClass Class;                                                              \
    const CRuntimeClass& GetRuntimeClass() const override { return Class; }

// NOLINTBEGIN(bugprone-macro-parentheses): the argument is a type.
#define PERSISTENT_CLASS(name, base, schema)                                                       \
    const CRuntimeClass name::Class(#name, &base::Class, schema,                                   \
                                    []() -> CObject* { return new name; });
// NOLINTEND(bugprone-macro-parentheses)

#define TRANSIENT_CLASS(name, base)                                                                \
    const CRuntimeClass name::Class(#name, &base::Class, -1, nullptr);
