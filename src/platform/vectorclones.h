// VEXA_VECTOR_CLONES has the compiler build a function twice: for processors with AVX2, and for all others. The loader
// chooses between them.
#pragma once

// The thread sanitizer isn't ready yet when the loader makes its choice.
#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__)
#define VEXA_VECTOR_CLONES [[gnu::target_clones("avx2", "default")]]
#else
#define VEXA_VECTOR_CLONES
#endif
