/**
 * Node's options for an agent server. By default, the space for new objects grows to 64 MiB; each page of it takes time
 * when it is first used, and then stays. A smaller one would be full, and copied, again and again during the start.
 * Every start of the release has the same options: with others, Node rejects the compiled code of the last one.
 */
export const serverFlags = ["--min-semi-space-size=4", "--max-semi-space-size=4"]
