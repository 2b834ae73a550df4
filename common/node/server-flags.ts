/**
 * By default, the space for new objects grows to 64 MiB. Each of its memory pages takes time on first use, and is never
 * released. A space below 4 MiB would fill up, and be copied, again and again during the start.
 */
const v8Flags = ["--min-semi-space-size=4", "--max-semi-space-size=4"]

/**
 * Node's options for an agent server. Every start of the release must use the same options, because Node rejects code
 * that was compiled with others.
 *
 * V8 gets two background threads instead of four, because each of them takes a megabyte and the server has little work
 * for them. The system's certificates are trusted, because universities and companies inspect traffic with their own.
 */
export const serverFlags = [...v8Flags, "--v8-pool-size=2", "--use-system-ca"]

/** The same for a utility process of Electron, which ignores Node's own options. */
export const utilityServerFlags = [`--js-flags=${v8Flags.join(" ")}`]
