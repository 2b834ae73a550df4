/**
 * A browser's switch for tests: their pages close before optimized code would pay off, and compiling it slows down the
 * whole machine.
 */
export const unoptimized = "--js-flags=--no-maglev --no-turbofan"
