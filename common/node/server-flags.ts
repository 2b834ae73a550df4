/**
 * Node's options for an agent server. By default, the space for new objects grows to 64 MiB. Each of its memory pages
 * takes time on first use, and is never released. A space below 4 MiB would fill up, and be copied, again and again
 * during the start. Every start of the release must use the same options, because Node rejects code that was compiled
 * with others.
 *
 * V8 gets two background threads instead of four, because each of them takes a megabyte and the server has little work
 * for them.
 */
export const serverFlags = ["--min-semi-space-size=4", "--max-semi-space-size=4", "--v8-pool-size=2"]
