// The exports of a release.

// Must be the first import: it works only while the process is small.
import "#server/runtime/process/early-shell.ts"

export { listen } from "#server/listen.ts"

/** Runs the command line. */
export const main = () => import("#server/main.ts")
