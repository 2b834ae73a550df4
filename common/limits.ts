// What the agent server and the pages both keep to.

/** The agent server takes no larger request. A prompt may carry whole papers. */
export const MAX_REQUEST_MIB = 100

/** No page shows a larger file, so the agent server sends none. */
export const MAX_SHOWN_BYTES = 32 * 1024 * 1024
