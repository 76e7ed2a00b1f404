// The command-line front end.
#include <cstdio>

int main(int, char** argv) {
    std::fprintf(stderr, "Usage: %s <source file> <output file or file pattern> [ key=value ... ]\n", argv[0]);
    return 1;
}
