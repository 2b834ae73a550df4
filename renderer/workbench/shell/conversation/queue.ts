// While pages are switched, several conversations are announced within one frame. Only the last one is applied.

/** Hidden windows get no animation frames, and the user may minimise the window right after sending a prompt. */
const MAX_WAIT_MS = 50

export function createSessionScopeQueue<Value>(apply: (value: Value) => void, schedule = nextFrameOrSoon) {
  let cancel: (() => void) | undefined
  const dispose = () => cancel?.()

  function push(value: Value) {
    dispose()
    cancel = schedule(() => apply(value))
  }

  return { push, dispose }
}

/** Returns a function that cancels the call. */
function nextFrameOrSoon(run: () => void) {
  const frame = requestAnimationFrame(fire)
  const timer = setTimeout(fire, MAX_WAIT_MS)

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
