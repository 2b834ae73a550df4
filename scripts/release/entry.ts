// What a release exports. Nothing of the server runs before one of them is called, so the environment can still be set.

import { type Options } from "#server/listen.ts"

export const listen = async (options: Options) => (await import("#server/listen.ts")).listen(options)

/** The command line. */
export const main = () => import("#server/main.ts")
