/**
 * How much longer than announced servers keep an idle connection open, in milliseconds. Without this margin, a client
 * that was stalled for seconds could send a request into a connection that the server has just closed.
 */
export const KEEP_ALIVE_BUFFER_MS = 60_000
