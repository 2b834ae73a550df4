// What the agent server and the pages both keep to.

/** The agent server takes no larger request. A prompt may carry whole papers. */
export const MAX_REQUEST_MIB = 100

/** Pages keep a file with a longer data URL once, and name it in their own way. */
export const LONG_DATA_URL = 100_000

/** No page shows a larger file, so the agent server sends none. */
export const MAX_SHOWN_BYTES = 32 * 1024 * 1024
