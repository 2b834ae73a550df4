// While one page replaces another, several conversations are announced within a frame. Only the last is applied.

/** A hidden window gets no frames, and she may well minimise it right after sending. */
const WITHOUT_FRAME_MS = 50

export function createSessionScopeQueue<Value>(apply: (value: Value) => void, schedule = nextFrameOrSoon) {
  let cancel: (() => void) | undefined
  const dispose = () => cancel?.()

  function push(value: Value) {
    dispose()
    cancel = schedule(() => apply(value))
  }

  return { push, dispose }
}

/** Answers the function that cancels it. */
function nextFrameOrSoon(run: () => void) {
  const [frame, timer] = [requestAnimationFrame(fire), setTimeout(fire, WITHOUT_FRAME_MS)]

  function cancel() {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }

  function fire() {
    cancel()
    run()
  }

  return cancel
}
