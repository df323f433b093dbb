/*
 * Asks the processor once, inside the initialiser of a static local, which C++ runs a single time
 * even when threads race for it, and hands every caller the same changeable object.
 */
#include "crypto/Cpu.h"

#include <cpuid.h>

namespace lumaris {

TCpu& Cpu() {
    static TCpu cpu = [] {
        // Not every compiler's own query has names for these two.
        unsigned a = 0, b = 0, c = 0, d = 0;
        // Returns 0 on a processor without leaf 7, and both flags below then stay false.
        bool known = __get_cpuid_count(7, 0, &a, &b, &c, &d);
        bool sha = known && (b & 1u << 29), adx = known && (b & 1u << 19);
        bool sse = __builtin_cpu_supports("sse4.1");
        return TCpu{.Aes = sse && __builtin_cpu_supports("aes"),
                    .CarrylessMultiply = sse && __builtin_cpu_supports("pclmul"),
                    .Sha = sse && sha,
                    .Bmi2 = bool(__builtin_cpu_supports("bmi2")),
                    .Adx = __builtin_cpu_supports("bmi2") && adx,
                    .Avx2 = bool(__builtin_cpu_supports("avx2")),
                    .Avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw"),
                    .Ifma = __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512ifma")};
    }();
    return cpu;
}

}  // namespace lumaris
