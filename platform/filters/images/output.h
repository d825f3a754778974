#pragma once
// What a decoding process sends to the server, which reads it through KXDECODER.

#include "kxlib/system/decoder.h"

class OUTPUT {
public:
    // `ring` is the memory that both share. What is logged from now on reaches the server, too.
    OUTPUT(int socket, int ring);
    OUTPUT(const OUTPUT&) = delete;

    void write(const void* data, std::size_t size);
    // Where the next bytes belong, for whoever makes them. Null: they are more than a block, and are to be written.
    std::uint8_t* place(std::size_t size);
    void flush();                      // the server gets what has been written so far
    void end(bool reusable);           // of the file; whether the process can decode another one
    std::vector<std::uint8_t> wait();  // for an answer

private:
    std::size_t receive(std::uint8_t (&packet)[64]) const;

    int socket_;
    std::uint8_t* memory_;
    std::size_t block_ = 0, used_ = 0, free_ = KXDECODER::BLOCKS;  // in work; its bytes; blocks
};
