// The server doesn't repeat events, so data that was loaded before the event stream was open may be out of date.

/** After this time, data is loaded even if the event stream is not open. */
const streamWaitMs = 1000

export function createGapWatch(protocol: Promise<unknown>) {
  const stream = Promise.withResolvers<void>()
  let hasRead = false
  void protocol.then(() => setTimeout(stream.resolve, streamWaitMs))

  return {
    /** Waits until the stream is open, so that a new page doesn't have to load everything twice. */
    async waitForStream() {
      await stream.promise
      hasRead = true
    },
    /** Must be called for each new connection. Returns whether data was loaded before. */
    onConnected() {
      stream.resolve()
      return hasRead
    }
  }
}
