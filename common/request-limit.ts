/** The agent server takes no larger request. A prompt may carry whole papers. */
export const MAX_REQUEST_MIB = 100
