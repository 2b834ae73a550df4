export interface Size {
  cols: number
  rows: number
}

const THROTTLE_MS = 100

/** Sends a view's size to the server: the first one at once, later ones at most every 100 ms, and none twice. */
export function createSizeSender(send: (size: Size) => Promise<unknown>) {
  let latestSize: Size | undefined
  let sentSize: Size | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The running request. Concurrent ones could arrive in the wrong order. */
  let sending = Promise.resolve()

  function pushSize() {
    timer = undefined
    sending = sending.then(async () => {
      if (!latestSize || (latestSize.cols === sentSize?.cols && latestSize.rows === sentSize.rows)) return
      sentSize = latestSize
      await send(latestSize).catch((error) => {
        console.warn("Could not resize the terminal", error)
        sentSize = undefined
      })
    })
  }

  return {
    scheduleSize({ cols, rows }: Size) {
      latestSize = { cols, rows }
      if (sentSize) timer ??= setTimeout(pushSize, THROTTLE_MS)
      else pushSize()
    },
    cancel() {
      latestSize = undefined
      clearTimeout(timer)
    }
  }
}
