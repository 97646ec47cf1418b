// Names that take for ever to look up, for a process that this library is loaded into first.
#include <unistd.h>

extern "C" int getaddrinfo(const char*, const char*, const void*, void**) {
    for (;;) pause();
}
