// What the processor can do beyond the instructions that every x86-64 has. Each algorithm
// with a faster form looks here, and keeps its portable form beside it.
#pragma once

namespace lumaris {

struct TCpu {
    bool Aes, CarrylessMultiply, Sha, Bmi2, Adx, Avx2, Avx512, Ifma;
};

// Read from the processor at the first call. Tests switch features off to try the portable
// code; an object that was given its key before goes on as it began.
TCpu& Cpu();

}  // namespace lumaris
