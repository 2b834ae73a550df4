// The settings of whoever publishes a build, from the environment of `npm run build`. `common/release.ts` explains
// them.

const NAMES = ["QUORVEL_RELEASE", "SIDECAR_VERSION"]

const given = NAMES.flatMap((name) => (process.env[name] ? [[name, process.env[name]] as const] : []))

/** Compiled in, so that the environment of a published app can't change where it gets updates from. */
export const settings = Object.fromEntries(given.map(([name, value]) => [`process.env.${name}`, JSON.stringify(value)]))
