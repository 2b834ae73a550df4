// The server replays nothing: whatever was read before the event stream stood may have missed a change.

/** A server that sends no events is still read after this long. */
const streamWaitMs = 1000

export function createGapWatch(protocol: Promise<unknown>) {
  const stream = Promise.withResolvers<void>()
  let hasRead = false
  void protocol.then(() => setTimeout(stream.resolve, streamWaitMs))

  return {
    /** The first reads wait for the stream, so that a page which starts doesn't read everything twice. */
    async mayRead() {
      await stream.promise
      hasRead = true
    },
    /** To be called on every new connection. True when something was read before it. */
    connected() {
      stream.resolve()
      return hasRead
    }
  }
}
