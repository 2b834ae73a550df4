// Limits that both the agent server and the pages use.

/** The maximum size of a request to the agent server. A prompt may contain whole papers. */
export const MAX_REQUEST_MIB = 100

/** Pages store a file with a longer data URL once, and refer to it by a URL of their own. */
export const LONG_DATA_URL_LENGTH = 100_000

/** Pages show no larger files, so the agent server doesn't send them. */
export const MAX_SHOWN_BYTES = 32 * 1024 * 1024

/** The maximum number of files that a conversation's panel lists. */
export const MAX_LISTED_FILES = 500
