// Holds a quit back until the services have stopped, and decides whether the app starts again.

interface ShutdownInput {
  quit: () => void
  /** Saves what would go with the windows. Nothing when there is nothing to save. */
  save: () => Promise<unknown> | undefined
  finish: () => Promise<unknown>
  onError: (error: unknown) => void
  /** Schedules a new start for when the app has quit. */
  relaunch: () => void
}

export function createDesktopShutdown(input: ShutdownInput) {
  let requestingRelaunch = false
  let relaunchOnExit = false
  let finishing: Promise<void> | undefined
  let finished = false

  async function finish() {
    await Promise.resolve().then(input.finish).catch(input.onError)
    // Electron ignores a quit that is asked for while it still handles the one that was cancelled.
    await new Promise((resolve) => setImmediate(resolve))
    finished = true
    try {
      if (relaunchOnExit) input.relaunch()
    } finally {
      input.quit()
    }
  }

  function relaunch() {
    requestingRelaunch = true
    try {
      input.quit()
    } finally {
      requestingRelaunch = false
    }
  }

  return {
    relaunch,
    /** Runs inside `quit`. A plain quit thereby clears the relaunch that a cancelled one had asked for. */
    beforeQuit(event: { preventDefault: () => void }) {
      if (!finishing) relaunchOnExit = requestingRelaunch
      const saving = input.save()
      if (!saving) return
      event.preventDefault()
      void saving.then(requestingRelaunch ? relaunch : input.quit)
    },
    willQuit(event: { preventDefault: () => void }) {
      if (finished) return finishing
      event.preventDefault()
      return (finishing ??= finish())
    },
    isFinishing: () => finishing !== undefined
  }
}

/** Fails when one has failed, but only after the others have come to their end: what they save is as dear. */
export async function allEnded(works: readonly unknown[]) {
  await Promise.allSettled(works)
  await Promise.all(works)
}
