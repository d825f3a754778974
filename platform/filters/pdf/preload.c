// Loaded into Ghostscript 10.0 when it draws plates for spot colours. The device writes its lines in the order that a
// pipe needs, but expects a file.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

// The output "%pipe%..." is standard output itself, without a shell and a program in between.
FILE* popen(const char* command, const char* mode)
{
    (void)command;
    const int out = dup(STDOUT_FILENO);
    FILE* const stream = out < 0 ? NULL : fdopen(out, mode);
    if (stream) setvbuf(stream, NULL, _IOFBF, 1 << 18);
    return stream;
}
int pclose(FILE* stream) { return fclose(stream); }

// It seeks after each line to where it is already.
int fseeko64(FILE* stream, off64_t to, int whence)
{
    struct stat status;
    if (fstat(fileno(stream), &status) == 0 && S_ISFIFO(status.st_mode)) return ferror(stream) ? -1 : 0;
    return ((int (*)(FILE*, off64_t, int))dlsym(RTLD_NEXT, "fseeko64"))(stream, to, whence);
}

// It asks for the format that a transform already has, at each pixel of an RGB picture, and waits for a lock each time.
uint32_t cmsGetTransformInputFormat(void*), cmsGetTransformOutputFormat(void*);
int cmsChangeBuffersFormat(void* transform, uint32_t in, uint32_t out)
{
    if (cmsGetTransformInputFormat(transform) == in && cmsGetTransformOutputFormat(transform) == out) return 1;
    return ((int (*)(void*, uint32_t, uint32_t))dlsym(RTLD_NEXT, "cmsChangeBuffersFormat"))(transform, in, out);
}
