#pragma once
#include "platform/core/Object.h"

#include <cstddef>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

// Why an archive could not be read or written. A damaged file ends in one of these, never in a
// crash, a hang or more memory than the file's size explains.
class CArchiveException : public std::runtime_error
{
public:
    enum Cause { EndOfFile = 3, BadIndex = 5, BadClass = 6, BadSchema = 7, BadData = 8, TooDeep = 9 };

    CArchiveException(Cause cause, const std::string& what) : std::runtime_error(what), cause(cause) {}

    const Cause cause;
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
// All numbers are little-endian. A wider member may be given to a narrower call: it is cut on
// writing, and extended as the call's name says on reading.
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

    // The version of the whole file. Loading: the schema of the first object's class record.
    // Storing: 513 unless set before the first object, for tests that make old files.
    int Version() const { return m_version; }
    void SetVersion(int version) { m_version = version; }
    bool From(int version) const { return m_version >= version; }
    bool Before(int version) const { return m_version < version; }
    // The schema that stands with the class of the object being read or written.
    int ObjectSchema() const { return m_objectSchema; }

    template <class T> void UInt8(T& value) { Number<std::uint8_t>(value); }
    template <class T> void Int8(T& value) { Number<std::int8_t>(value); }
    template <class T> void UInt16(T& value) { Number<std::uint16_t>(value); }
    template <class T> void Int16(T& value) { Number<std::int16_t>(value); }
    template <class T> void UInt32(T& value) { Number<std::uint32_t>(value); }
    template <class T> void Int32(T& value) { Number<std::int32_t>(value); }

    // Reads and drops, or writes zeros: for fields that only other versions have.
    void Skip(std::size_t bytes);

    void Bytes(void* data, std::size_t size);
    // A length that the caller has read, as bytes: refused when the file has fewer left.
    void Bytes(std::vector<std::uint8_t>& data, std::size_t size);

    // Number of elements of a collection: 16 bits, or FFFF and 32 bits. Never answers more than
    // the bytes that are left, since each element takes at least one.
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
    CObject* ReadObject(const CRuntimeClass& expected);

    // Every object that this archive made while loading, in order of appearance. After a failed load
    // the caller deletes them; after a good one it may look for those that nothing owns.
    const std::vector<CObject*>& LoadedObjects() const { return m_loaded; }

    std::size_t BytesLeft() const { return m_size - m_position; }
    std::size_t Position() const { return m_storing ? m_out.size() : m_position; }
    std::vector<std::uint8_t> Take() { return std::move(m_out); }

private:
    template <class Stored, class T>
    void Number(T& value)
    {
        std::uint8_t raw[sizeof(Stored)];
        if (m_storing) {
            auto bits = static_cast<std::uint64_t>(static_cast<Stored>(value));
            for (auto& byte : raw) {
                byte = static_cast<std::uint8_t>(bits);
                bits >>= 8;
            }
            Bytes(raw, sizeof raw);
        } else {
            Bytes(raw, sizeof raw);
            std::uint64_t bits = 0;
            for (std::size_t i = sizeof raw; i-- > 0;)
                bits = bits << 8 | raw[i];
            value = static_cast<T>(static_cast<Stored>(bits));
        }
    }

    struct Impl;
    std::unique_ptr<Impl> m_impl;
    bool m_storing;
    int m_version = 513;
    int m_objectSchema = 0;
    const std::uint8_t* m_data = nullptr;
    std::size_t m_size = 0;
    std::size_t m_position = 0;
    std::vector<std::uint8_t> m_out;
    std::vector<CObject*> m_loaded;
};
