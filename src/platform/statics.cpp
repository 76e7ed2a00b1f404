// The engine's static objects are never destroyed. A service may end while jobs are running, and their threads go on
// reading tables until the process is gone.

// The compiler calls this for each static object that has a destructor, as __cxa_atexit: the build renames the calls.
extern "C" [[gnu::visibility("hidden")]] int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }
