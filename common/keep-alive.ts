/**
 * How much longer than they say servers keep an idle connection, in milliseconds. Either side can stall for seconds, and
 * a request would else go into a connection that has just been closed.
 */
export const KEEP_ALIVE_BUFFER_MS = 60_000
