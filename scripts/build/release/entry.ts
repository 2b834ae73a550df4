// What a release exports.

export { listen } from "#server/listen.ts"

/** The command line. */
export const main = () => import("#server/main.ts")
