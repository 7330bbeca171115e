// Opens what libFuzzer makes up as a song file; what opens must also be shown, saved in each way and
// closed again. Begin with a folder that holds a few small song files, and with -detect_leaks=0:
// parts that nothing in a damaged song owns stay until the program ends.
#include "tests/engine/UseSong.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size)
{
    std::string error;
    if (const NE::SongPtr song = NE::LoadFromMemory(data, size, {}, nullptr, error))
        UseSong(*song);
    return 0;
}
