// What a release exports.

// First of all, while the process is small.
import "#server/runtime/process/early-shell.ts"

export { listen } from "#server/listen.ts"

/** The command line. */
export const main = () => import("#server/main.ts")
