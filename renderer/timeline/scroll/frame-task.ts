import { onCleanup } from "solid-js"

/** Runs on the next animation frame, once however often it is scheduled. Cancelled when the owner is disposed. */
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
