#pragma once
#include "platform/core/Object.h"

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

// Why an archive could not be read or written. A damaged file ends in one of these, never in a
// crash, a hang or more memory than the file's size explains.
class CArchiveException : public std::runtime_error
{
public:
    enum Cause {
        EndOfFile = 3,
        BadIndex = 5,
        BadClass = 6,
        BadSchema = 7,
        BadData = 8,
        TooDeep = 9
    };

    CArchiveException(Cause cause, const std::string& what) : std::runtime_error(what), cause(cause)
    {
    }

    const Cause cause;
};

// Sees all that an archive reads, for tools that show what is in a file.
class CArchiveObserver
{
public:
    virtual ~CArchiveObserver() = default;

    virtual void OnClass(const CRuntimeClass& c, int schema, std::uint32_t number) {}
    virtual void OnObjectBegin(const CObject& object, std::uint32_t number, std::size_t at) {}
    virtual void OnObjectEnd(const CObject& object) {}
    // A reference to none (0) or to an object that was met before.
    virtual void OnReference(std::uint32_t number, std::size_t at) {}
    virtual void OnNumber(std::int64_t value, int bytes, std::size_t at) {}
    virtual void OnCount(std::size_t count, std::size_t at) {}
    virtual void OnText(const std::string& text, std::size_t at) {}
    virtual void OnBytes(const std::uint8_t* bytes, std::size_t size, std::size_t at) {}
};

// A file version, as given to From or Before. Records are frozen: other programs read them field by
// field, so they will never hold more than in version 513, and a greater number does not compile.
// New data follows the records: add it to the table in engine/model/SongFile.cpp.
struct CRecordVersion
{
    static constexpr int Last = 513;

    consteval CRecordVersion(int version) : number(version)
    {
        if (version > Last)
            throw "records are frozen: new fields stand behind the song, see SongFile.cpp";
    }
    const int number;
};

// A graph of objects in a file: each object is written once, with its class, and named by number
// afterwards. One Serialize serves both directions: each call below writes its argument when the
// archive is storing and replaces it when the archive is loading.
//
//     void CEventTempo::Serialize(CArchive& ar)
//     {
//         CEvent::Serialize(ar);
//         ar.Int32(m_tempo);
//         if (ar.From(424))        // only files of version 424 and later hold it
//             ar.Ref(m_cell);
//     }
//
// These records never change any more: see CRecordVersion.
//
// All numbers are little-endian. A wider member may be given to a narrower call: it is cut on
// writing, and extended as the call's name says on reading.
//
// Graphs can be a million links deep, so the objects are written and read on a thread with a large
// stack of its own while the caller waits: Serialize may not rely on thread-local state, nor take a
// lock that the caller holds. After an exception the archive is of no further use.
class CArchive
{
public:
    // Reads what lies in memory; the bytes must outlive the archive.
    CArchive(const void* data, std::size_t size);
    // Writes to memory; Take() gives the bytes.
    CArchive();
    ~CArchive();
    CArchive(const CArchive&) = delete;
    CArchive& operator=(const CArchive&) = delete;

    bool IsStoring() const { return m_storing; }
    bool IsLoading() const { return !m_storing; }

    // The version of the whole file. Loading: the schema of the first class record whose class has
    // versions at all (schema not 0). Storing: 513 unless set before the first object, for tests
    // that make old files.
    int Version() const { return m_version; }
    void SetVersion(int version) { m_version = version; }
    bool From(CRecordVersion version) const { return m_version >= version.number; }
    bool Before(CRecordVersion version) const { return m_version < version.number; }
    // The schema that stands with the class of the object being read or written.
    int ObjectSchema() const { return m_objectSchema; }

    template <class T>
    void UInt8(T& value)
    {
        Number<std::uint8_t>(value);
    }
    template <class T>
    void UInt16(T& value)
    {
        Number<std::uint16_t>(value);
    }
    template <class T>
    void Int16(T& value)
    {
        Number<std::int16_t>(value);
    }
    template <class T>
    void UInt32(T& value)
    {
        Number<std::uint32_t>(value);
    }
    template <class T>
    void Int32(T& value)
    {
        Number<std::int32_t>(value);
    }

    // Reads and drops, or writes zeros: for fields that only other versions have.
    void Skip(std::size_t bytes);

    void Bytes(void* data, std::size_t size);
    // A length that the caller has read, as bytes: refused when the file has fewer left.
    void Bytes(std::vector<std::uint8_t>& data, std::size_t size);

    // Number of elements of a collection: 16 bits, or FFFF and 32 bits. Refused when fewer bytes
    // are left, since each element takes at least one.
    std::size_t Count(std::size_t count);

    // UTF-8 inside; in the file the Western code page where it can hold the text, else 16-bit
    // characters.
    void Text(std::string& text);

    // A reference to an object of class T, of a class derived from T, or to none. An object that is
    // met the first time is made and read here; it may refer back to objects that are half read, so
    // Serialize stores what it reads and leaves all derived work for after the load.
    template <class T>
    void Ref(T*& object)
    {
        if (m_storing)
            WriteObject(object);
        else
            object = static_cast<T*>(ReadObject(T::Class));
    }
    void WriteObject(const CObject* object);
    // Call after writing a temporary object, since another object may get its address later.
    void Forget(const CObject* object);
    CObject* ReadObject(const CRuntimeClass& expected);

    // For an object that a record creates itself while loading, instead of reading a reference:
    // adds it to LoadedObjects.
    template <class T>
    T* Adopt(T* object)
    {
        m_loaded.push_back(object);
        return object;
    }

    // Every object that this archive made while loading, in order of appearance. After a failed
    // load the caller deletes them; after a good one it may look for those that nothing owns.
    const std::vector<CObject*>& LoadedObjects() const { return m_loaded; }

    // Allows plain values only: from now on, writing or reading an object is refused.
    void RefuseObjects() { m_refusesObjects = true; }

    void SetObserver(CArchiveObserver* observer) { m_observer = observer; }

    std::size_t BytesLeft() const { return m_size - m_position; }
    std::size_t Position() const { return m_position; }
    std::vector<std::uint8_t> Take();

private:
    template <class Stored, class T>
    void Number(T& value)
    {
        if (m_storing)
            PutNumber(static_cast<std::uint64_t>(static_cast<Stored>(value)), sizeof(Stored));
        else
            value = static_cast<T>(
                static_cast<Stored>(ReadNumber(sizeof(Stored), std::is_signed_v<Stored>)));
    }

    // That many new bytes at the end, to be filled in.
    std::uint8_t* Room(std::size_t size)
    {
        if (m_size - m_position < size)
            Grow(size);
        m_position += size;
        return m_out.get() + m_position - size;
    }
    void Grow(std::size_t size);
    void PutNumber(std::uint64_t value, int bytes)
    {
        std::uint8_t* to = Room(bytes);
        for (int i = 0; i < bytes; ++i)
            to[i] = static_cast<std::uint8_t>(value >> 8 * i);
    }
    void WriteNumber(std::uint64_t value, int bytes);
    std::int64_t ReadNumber(int bytes, bool isSigned);
    std::uint32_t ReadRaw(int bytes);
    const std::uint8_t* ReadBlock(std::size_t size);
    void WriteLength(std::size_t length);
    std::size_t ReadLength();

    void WriteClass(const CRuntimeClass& c);
    void ReadNewClass();
    CObject* ReadOldObject(std::uint32_t number, const CRuntimeClass& expected, std::size_t at);
    CObject* ReadNewObject(std::uint32_t classNumber, const CRuntimeClass& expected,
                           std::size_t at);
    void SerializeNested(CObject& object, int schema);

    struct Impl;
    std::unique_ptr<Impl> m_impl;
    bool m_storing;
    bool m_refusesObjects = false;
    int m_version = CRecordVersion::Last;
    int m_objectSchema = 0;
    const std::uint8_t* m_data = nullptr;
    std::size_t m_size = 0;
    std::size_t m_position = 0;
    struct Free
    {
        void operator()(std::uint8_t* bytes) const { std::free(bytes); }
    };
    std::unique_ptr<std::uint8_t, Free> m_out; // m_size bytes, filled up to m_position
    std::vector<CObject*> m_loaded;
    CArchiveObserver* m_observer = nullptr;
};
