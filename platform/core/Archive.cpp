#include "platform/core/Archive.h"

#include "platform/core/Encoding.h"

#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <exception>
#include <functional>
#include <new>
#include <unordered_map>
#include <utility>

namespace {

// Words that stand before an object or a class. Numbers from k_big on follow in 32 bits.
constexpr std::uint32_t k_newClass = 0xFFFF;
constexpr std::uint32_t k_classBit = 0x8000;
constexpr std::uint32_t k_big = 0x7FFF;
constexpr std::uint32_t k_bigClassBit = 0x80000000;
constexpr std::uint32_t k_greatestNumber = 0x3FFFFFFE;

// In place of a text's length, which follows: the text has 16-bit characters.
constexpr std::uint32_t k_wideText = 0xFFFE;

#ifdef SOLVIO_SANITIZED // sanitizers follow 65,535 nested calls and are slow with large stacks
constexpr std::size_t k_stackSize = std::size_t(4) << 20;
#else
constexpr std::size_t k_stackSize = std::size_t(256) << 20; // reserved, not used up
#endif
constexpr std::size_t k_smallestStack = std::size_t(4) << 20;
constexpr std::size_t k_stackReserve = std::size_t(1) << 20; // for what one record itself calls
constexpr std::size_t k_heapReserve = std::size_t(64) << 20; // the allocator takes 32 MB at a time
constexpr std::size_t k_smallFile = 4096; // bytes; any stack is large enough for it
constexpr std::size_t k_greatestDepth = 4'000'000;
constexpr int k_mostStacks = 10'000; // a damaged file could ask for one with each object

// Each thread would get memory of its own kind, which grows by one page at a time: a system call for
// every 50 objects of a song. This must be said before there are threads.
[[maybe_unused]] const int k_allThreadsAlike = mallopt(M_ARENA_MAX, 1);

bool IsFree(std::size_t size)
{
    void* const space =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    return space != MAP_FAILED && munmap(space, size) == 0;
}

// Runs a task on a new thread with a large stack, waits for it, and passes on what it throws. The task is told
// how much of the stack it may use: where memory is scarce, and songs must still be saved, that is less.
void RunOnLargeStack(std::function<void(std::ptrdiff_t)> task)
{
    struct Job
    {
        std::function<void(std::ptrdiff_t)> task;
        std::size_t stackSize;
        std::exception_ptr failure;
    } job{ std::move(task), k_stackSize, nullptr };

    const auto run = [](void* argument) -> void* {
        auto& job = *static_cast<Job*>(argument);
        try {
            job.task(job.stackSize - k_stackReserve);
        } catch (...) {
            job.failure = std::current_exception();
        }
        return nullptr;
    };

    while (job.stackSize > k_smallestStack && !IsFree(job.stackSize + k_heapReserve))
        job.stackSize /= 2;
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, job.stackSize);
    pthread_t thread;
    const int error = pthread_create(&thread, &attributes, run, &job);
    pthread_attr_destroy(&attributes);
    if (error)
        throw std::bad_alloc();
    pthread_join(thread, nullptr);
    if (job.failure)
        std::rethrow_exception(job.failure);
}

// Numbers by address. Songs have millions of objects, so no node is allocated for each.
class CNumberMap
{
public:
    // The number of an address, to be filled in where it is 0.
    std::uint32_t& operator[](const void* address)
    {
        if (4 * (m_used + 1) > 3 * m_slots.size())
            Grow();
        Slot& slot = Find(address);
        if (!slot.address) {
            slot.address = address;
            ++m_used;
        }
        return slot.number;
    }

private:
    struct Slot
    {
        const void* address = nullptr;
        std::uint32_t number = 0;
    };

    Slot& Find(const void* address)
    {
        const std::size_t mask = m_slots.size() - 1;
        // Objects that lie side by side have their numbers so too: most are made and used together.
        const auto place = reinterpret_cast<std::uintptr_t>(address) / 16;
        const std::uint64_t hash = place / 16 * 0x9E3779B97F4A7C15u;
        std::size_t i = (hash >> std::countl_zero(mask)) ^ place % 16;
        while (m_slots[i].address && m_slots[i].address != address)
            i = (i + 1) & mask;
        return m_slots[i];
    }

    void Grow()
    {
        std::vector<Slot> old(m_slots.empty() ? 1024 : 2 * m_slots.size());
        old.swap(m_slots);
        for (const Slot& slot : old) {
            if (slot.address)
                Find(slot.address) = slot;
        }
    }

    std::vector<Slot> m_slots;
    std::size_t m_used = 0;
};

[[noreturn]] void Fail(CArchiveException::Cause cause, const char* what, std::size_t at)
{
    throw CArchiveException(cause, std::string(what) + " at byte " + std::to_string(at));
}

} // namespace

struct CArchive::Impl
{
    struct Class
    {
        const CRuntimeClass* c;
        int schema;
    };

    CNumberMap written, writtenClasses;
    std::uint32_t lastNumber = 0; // storing
    // Classes and objects that the file has named, by one row of numbers; 0 is no object.
    std::vector<CObject*> read{ 1 }; // null for a class
    std::unordered_map<std::uint32_t, Class> classes;

    std::size_t elements = 0; // of all collections that were read
    std::size_t depth = 0;
    int stacks = 0;
    const char* stackEnd = nullptr; // where the present one is nearly used up
};

CArchive::CArchive(const void* data, std::size_t size)
    : m_impl(std::make_unique<Impl>()), m_storing(false),
      m_data(static_cast<const std::uint8_t*>(data)), m_size(size)
{
}

CArchive::CArchive() : m_impl(std::make_unique<Impl>()), m_storing(true) {}

CArchive::~CArchive() = default;

// Numbers, blocks and texts

void CArchive::WriteNumber(std::uint64_t value, int bytes) { PutNumber(value, bytes); }

void CArchive::Grow(std::size_t size)
{
    const std::size_t room = std::max(2 * m_size, m_position + size + 4096);
    void* bytes = std::realloc(m_out.get(), room); // moves pages, where a vector would copy them
    if (!bytes)
        throw std::bad_alloc();
    m_out.release();
    m_out.reset(static_cast<std::uint8_t*>(bytes));
    m_size = room;
}

std::vector<std::uint8_t> CArchive::Take() { return { m_out.get(), m_out.get() + m_position }; }

const std::uint8_t* CArchive::ReadBlock(std::size_t size)
{
    if (size > BytesLeft())
        Fail(CArchiveException::EndOfFile, "The file ends too early,", m_position);
    const std::uint8_t* block = m_data + m_position;
    m_position += size;
    return block;
}

std::uint32_t CArchive::ReadRaw(int bytes)
{
    const std::uint8_t* block = ReadBlock(bytes);
    std::uint32_t value = 0;
    while (bytes-- > 0)
        value = value << 8 | block[bytes];
    return value;
}

std::int64_t CArchive::ReadNumber(int bytes, bool isSigned)
{
    const std::size_t at = m_position;
    std::int64_t value = ReadRaw(bytes);
    const std::int64_t range = std::int64_t(1) << (8 * bytes);
    if (isSigned && value >= range / 2)
        value -= range;
    if (m_observer)
        m_observer->OnNumber(value, bytes, at);
    return value;
}

void CArchive::Skip(std::size_t bytes)
{
    if (m_storing) {
        std::fill_n(Room(bytes), bytes, std::uint8_t(0));
        return;
    }
    const std::size_t at = m_position;
    const std::uint8_t* block = ReadBlock(bytes);
    if (m_observer)
        m_observer->OnBytes(block, bytes, at);
}

void CArchive::Bytes(void* data, std::size_t size)
{
    auto* bytes = static_cast<std::uint8_t*>(data);
    if (m_storing) {
        std::copy_n(bytes, size, Room(size));
        return;
    }
    const std::size_t at = m_position;
    const std::uint8_t* block = ReadBlock(size);
    std::copy(block, block + size, bytes);
    if (m_observer)
        m_observer->OnBytes(block, size, at);
}

void CArchive::Bytes(std::vector<std::uint8_t>& data, std::size_t size)
{
    if (size > BytesLeft() && !m_storing)
        Fail(CArchiveException::EndOfFile, "The file ends too early,", m_position);
    if (!m_storing) // what is saved stays as it is
        data.resize(size);
    Bytes(data.data(), size);
}

std::size_t CArchive::Count(std::size_t count)
{
    if (m_storing) {
        WriteNumber(std::min<std::size_t>(count, 0xFFFF), 2);
        if (count >= 0xFFFF)
            WriteNumber(count, 4);
        return count;
    }
    const std::size_t at = m_position;
    count = ReadRaw(2);
    if (count == 0xFFFF)
        count = ReadRaw(4);
    // All collections together: one that is nested in another could announce the same bytes again.
    m_impl->elements += count;
    if (count > BytesLeft() || m_impl->elements > m_size)
        Fail(CArchiveException::EndOfFile, "More elements are announced than the file can hold,",
             at);
    if (m_observer)
        m_observer->OnCount(count, at);
    return count;
}

void CArchive::WriteLength(std::size_t length)
{
    if (length < 0xFF) {
        WriteNumber(length, 1);
    } else if (length < k_wideText) {
        WriteNumber(0xFF, 1);
        WriteNumber(length, 2);
    } else {
        WriteNumber(0xFF, 1);
        WriteNumber(0xFFFF, 2);
        WriteNumber(length, 4);
    }
}

std::size_t CArchive::ReadLength()
{
    if (const std::uint32_t length = ReadRaw(1); length != 0xFF)
        return length;
    if (const std::uint32_t length = ReadRaw(2); length != 0xFFFF)
        return length;
    return ReadRaw(4);
}

void CArchive::Text(std::string& text)
{
    if (m_storing) {
        const auto western = ToWestern(text);
        if (western || !IsUtf8(text)) { // a text that is not UTF-8 keeps its bytes
            const std::string& bytes = western ? *western : text;
            WriteLength(bytes.size());
            std::copy(bytes.begin(), bytes.end(), Room(bytes.size()));
            return;
        }
        const std::u16string wide = ToUtf16(text);
        WriteNumber(0xFF, 1);
        WriteNumber(k_wideText, 2);
        WriteLength(wide.size());
        for (const char16_t c : wide)
            WriteNumber(c, 2);
        return;
    }

    const std::size_t at = m_position;
    constexpr std::uint8_t wideMark[] = { 0xFF, k_wideText & 0xFF, k_wideText >> 8 };
    if (BytesLeft() >= 3 && std::equal(wideMark, wideMark + 3, m_data + m_position)) {
        m_position += 3;
        const std::size_t length = ReadLength();
        const std::uint8_t* block = ReadBlock(2 * length);
        std::u16string wide(length, u'\0');
        for (std::size_t i = 0; i < length; ++i)
            wide[i] = static_cast<char16_t>(block[2 * i] | block[2 * i + 1] << 8);
        text = FromUtf16(wide);
    } else {
        const std::size_t length = ReadLength();
        text = FromWestern({ reinterpret_cast<const char*>(ReadBlock(length)), length });
    }
    if (m_observer)
        m_observer->OnText(text, at);
}

// Objects

void CArchive::WriteObject(const CObject* object)
{
    if (!object) {
        WriteNumber(0, 2);
        return;
    }
    if (const std::uint32_t number = m_impl->written[object]) {
        WriteNumber(std::min(number, k_big), 2);
        if (number >= k_big)
            WriteNumber(number, 4);
        return;
    }
    const CRuntimeClass& c = object->GetRuntimeClass();
    WriteClass(c);
    // The number comes before the record, so that the record can refer back to its own object.
    m_impl->written[object] = ++m_impl->lastNumber;
    SerializeNested(const_cast<CObject&>(*object), std::min(c.schema, m_version));
}

void CArchive::Forget(const CObject* object) { m_impl->written[object] = 0; }

void CArchive::WriteClass(const CRuntimeClass& c)
{
    if (!c.factory || c.IsAddition() || m_refusesObjects)
        throw CArchiveException(CArchiveException::BadClass,
                                "Objects of " + std::string(c.name) + " are not kept " +
                                    (m_refusesObjects ? "behind the others" : "in files"));
    if (m_impl->lastNumber > k_greatestNumber - 2)
        throw CArchiveException(CArchiveException::BadIndex, "Too many objects for one file");
    if (const std::uint32_t number = m_impl->writtenClasses[&c]) {
        WriteNumber(number < k_big ? k_classBit | number : k_big, 2);
        if (number >= k_big)
            WriteNumber(k_bigClassBit | number, 4);
        return;
    }
    WriteNumber(k_newClass, 2);
    WriteNumber(std::min(c.schema, m_version), 2);
    WriteNumber(c.name.size(), 2);
    std::copy(c.name.begin(), c.name.end(), Room(c.name.size()));
    m_impl->writtenClasses[&c] = ++m_impl->lastNumber;
}

CObject* CArchive::ReadObject(const CRuntimeClass& expected)
{
    const std::size_t at = m_position;
    const std::uint32_t tag = ReadRaw(2);
    if (tag == k_newClass) {
        ReadNewClass();
        return ReadNewObject(m_impl->read.size() - 1, expected, at);
    }
    if (tag != k_big)
        return tag & k_classBit ? ReadNewObject(tag & ~k_classBit, expected, at)
                                : ReadOldObject(tag, expected, at);
    const std::uint32_t number = ReadRaw(4);
    return number & k_bigClassBit ? ReadNewObject(number & ~k_bigClassBit, expected, at)
                                  : ReadOldObject(number, expected, at);
}

void CArchive::ReadNewClass()
{
    const std::size_t at = m_position;
    const int schema = ReadRaw(2);
    const std::size_t length = ReadRaw(2);
    const std::string_view name(reinterpret_cast<const char*>(ReadBlock(length)), length);
    const CRuntimeClass* c = CRuntimeClass::Find(name);
    if (!c)
        Fail(CArchiveException::BadClass, "There is an object of an unknown kind", at);
    if (m_impl->read.size() == 1 || (m_version == 0 && c->schema != 0))
        m_version = schema;
    if (schema > c->schema)
        Fail(CArchiveException::BadSchema, "There is an object of a newer version", at);
    m_impl->classes[m_impl->read.size()] = { c, schema };
    m_impl->read.push_back(nullptr);
    if (m_observer)
        m_observer->OnClass(*c, schema, m_impl->read.size() - 1);
}

CObject* CArchive::ReadOldObject(std::uint32_t number, const CRuntimeClass& expected,
                                 std::size_t at)
{
    if (number >= m_impl->read.size())
        Fail(CArchiveException::BadIndex, "An object is referred to that is not there", at);
    CObject* object = m_impl->read[number];
    if (number != 0 && (!object || !object->GetRuntimeClass().IsDerivedFrom(expected)))
        Fail(CArchiveException::BadClass, "An object of another kind is referred to", at);
    if (m_observer)
        m_observer->OnReference(number, at);
    return object;
}

CObject* CArchive::ReadNewObject(std::uint32_t classNumber, const CRuntimeClass& expected,
                                 std::size_t at)
{
    if (classNumber >= m_impl->read.size())
        Fail(CArchiveException::BadIndex, "A kind of object is referred to that is not there", at);
    const auto entry = m_impl->classes.find(classNumber);
    if (m_refusesObjects || entry == m_impl->classes.end() ||
        !entry->second.c->IsDerivedFrom(expected))
        Fail(CArchiveException::BadClass, "There is an object of another kind", at);
    if (m_impl->read.size() > k_greatestNumber)
        Fail(CArchiveException::BadIndex, "Too many objects", at);

    // The number comes before the record, which can refer back to its own object. Room first: an
    // object that is made is always known to the caller.
    m_loaded.push_back(nullptr);
    m_impl->read.push_back(nullptr);
    const std::uint32_t number = m_impl->read.size() - 1;
    const auto [c, schema] = entry->second;
    CObject* object = c->factory();
    m_loaded.back() = object;
    m_impl->read.back() = object;

    if (m_observer)
        m_observer->OnObjectBegin(*object, number, at);
    SerializeNested(*object, schema);
    if (m_observer)
        m_observer->OnObjectEnd(*object);
    return object;
}

// Lets the object write or read its record: the outermost one on a large stack, unless the file is
// too small to need it, and so each one that finds the present stack nearly used up.
void CArchive::SerializeNested(CObject& object, int schema)
{
    // An object that leads on to another takes four bytes at least: its class and what it adds.
    const auto greatestDepth =
        m_storing ? k_greatestDepth : std::min(k_greatestDepth, m_size / 4 + 1);
    if (m_impl->depth > greatestDepth)
        Fail(CArchiveException::TooDeep, "Objects are nested too deeply", Position());

    const int outerSchema = std::exchange(m_objectSchema, schema);
    const bool outermost = m_impl->depth++ == 0;
    const char* here = static_cast<const char*>(__builtin_frame_address(0));
    const char* outerEnd = m_impl->stackEnd;
    if (outermost ? !m_storing && m_size < k_smallFile : here > outerEnd) {
        object.Serialize(*this);
    } else {
        if (!m_storing && !outermost && ++m_impl->stacks > k_mostStacks)
            Fail(CArchiveException::TooDeep, "Objects are nested too deeply", m_position);
        RunOnLargeStack([&](std::ptrdiff_t use) {
            m_impl->stackEnd = static_cast<const char*>(__builtin_frame_address(0)) - use;
            object.Serialize(*this);
        });
    }
    m_impl->stackEnd = outerEnd;
    --m_impl->depth;
    m_objectSchema = outerSchema;
}
