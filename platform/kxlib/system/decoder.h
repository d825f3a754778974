#pragma once
// Other people's decoders read other people's files in processes of their own, so the worst that a file can do is to
// end the process that decodes it. The program is lib/inputfilters/images.decode. A process decodes one file at a time
// and then waits for the next one, since starting it takes as long as a small picture; after a failure it isn't used
// again.

#include "kxlib/threads/abort.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

// What a program that reads a document may take of memory, disk and time, as its environment. The time is seconds of
// processor time without output, and `scratch` is where it may write. filters/common/limits.h keeps the program to it.
std::vector<std::string> KXLimitsOfDocuments(unsigned seconds, const std::string& scratch);
constexpr int EXIT_DISK_IS_FULL = 75, EXIT_MEMORY_IS_FULL = 76;  // how such a program tells which limit has ended it
constexpr int EXIT_DOCUMENT_IS_LOST = 77;                        // it has said why; further pages can't be read either

// What a process makes of one file, as bytes in their order. They deserve no more trust than the file itself. For one
// thread at a time.
class KXDECODER {
public:
    // `task`: words for images.decode. The file is read from its beginning. Null after logging.
    static std::unique_ptr<KXDECODER> start(const std::string& task, int file, const ABORTFLAG* abort);
    ~KXDECODER();           // ends the process, unless it has finished
    static void prepare();  // so that a process waits for the next picture

    // 0: all of them have come. -1: the process has failed, which was logged, or the job was stopped.
    int read(void* to, std::size_t size);
    template <class Value> int read(Value& value)
    {
        static_assert(std::is_trivially_copyable_v<Value>);
        return read(&value, sizeof value);
    }
    int answer(const void* data, std::size_t size);  // to what it asks; at least 2 bytes

    // How both sides talk. The bytes lie in shared memory, in a ring of blocks that are filled and given back in their
    // order. A packet of one byte gives a block back; longer ones are tasks and answers. A task comes with the
    // descriptors of its file and of the ring.
    static constexpr std::size_t BLOCK_SIZE = 1 << 20, BLOCKS = 8, RING_SIZE = BLOCK_SIZE * BLOCKS;
    enum KIND : std::uint32_t { FILLED, SAID, DONE };
    struct MESSAGE {
        KIND kind = FILLED;
        std::uint32_t value = 0;  // bytes of the next block; level of a line for the log; 1: it can decode another file
        char module[24] = "", text[1000] = "";  // of the line; other messages end before them
    };
    static constexpr std::size_t SHORTEST_MESSAGE = offsetof(MESSAGE, module);

    struct PROCESS;

private:
    KXDECODER();
    bool receive();  // false: nothing more comes
    void explainEnd() const;

    const ABORTFLAG* abort_ = nullptr;
    std::unique_ptr<PROCESS> process_;
    const std::uint8_t* next_ = nullptr;  // byte of the block that is being read
    std::size_t left_ = 0, block_ = 0;    // bytes of that block; the number of the next one
    bool done_ = false, reusable_ = false;
};
