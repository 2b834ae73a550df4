import { onCleanup } from "solid-js"

/** Runs once on the next frame, however often it is scheduled, and never after its owner has gone. */
export function createFrameTask(run: () => void) {
  let frame: number | undefined

  function schedule() {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      run()
    })
  }

  function cancel() {
    if (frame !== undefined) cancelAnimationFrame(frame)
    frame = undefined
  }

  onCleanup(cancel)
  return { schedule, cancel }
}
