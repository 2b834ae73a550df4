// What whoever publishes a build decides, by the environment of `npm run build`. `common/release.ts` explains it.

const NAMES = ["QUORVEL_RELEASE", "SIDECAR_VERSION"]

const given = NAMES.flatMap((name) => (process.env[name] ? [[name, process.env[name]] as const] : []))

/** Compiled in, so that the environment of a published app can't send it elsewhere. */
export const settings = Object.fromEntries(given.map(([name, value]) => [`process.env.${name}`, JSON.stringify(value)]))
