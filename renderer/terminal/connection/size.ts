export interface Size {
  cols: number
  rows: number
}

const THROTTLE_MS = 100

/** Sends a view's size to the server: the first one at once, later ones at most every 100 ms, and none twice. */
export function createSizeSender(send: (size: Size) => Promise<unknown>) {
  let wanted: Size | undefined
  let sent: Size | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The running request. Concurrent ones could arrive in the wrong order. */
  let sending = Promise.resolve()

  function pushSize() {
    timer = undefined
    sending = sending.then(async () => {
      if (!wanted || (wanted.cols === sent?.cols && wanted.rows === sent.rows)) return
      sent = wanted
      await send(wanted).catch((error) => {
        console.warn("Could not resize the terminal", error)
        sent = undefined
      })
    })
  }

  return {
    scheduleSize({ cols, rows }: Size) {
      wanted = { cols, rows }
      if (sent) timer ??= setTimeout(pushSize, THROTTLE_MS)
      else pushSize()
    },
    cancel() {
      wanted = undefined
      clearTimeout(timer)
    }
  }
}
