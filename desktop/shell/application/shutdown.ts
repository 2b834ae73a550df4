// Delays a quit until the services have stopped, and decides whether the app starts again.

interface ShutdownInput {
  quit: () => void
  /** Saves text that would be lost with the windows. Returns undefined if there is nothing to save. */
  save: () => Promise<unknown> | undefined
  finish: () => Promise<unknown>
  onError: (error: unknown) => void
  /** Schedules a new start, with these links, after the app has quit. */
  relaunch: (links: readonly string[]) => void
}

export type DesktopShutdown = ReturnType<typeof createDesktopShutdown>

export function createDesktopShutdown(input: ShutdownInput) {
  let requestingRelaunch = false
  let relaunchOnExit = false
  const links: string[] = []
  let finishing: Promise<void> | undefined
  let finished = false

  async function finish() {
    await Promise.resolve().then(input.finish).catch(input.onError)
    // Electron ignores a quit that is requested while it still handles the cancelled one.
    await new Promise((resolve) => setImmediate(resolve))
    finished = true
    try {
      if (relaunchOnExit) input.relaunch(links)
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
    /** Runs inside `quit`, so a normal quit clears a relaunch that was requested and then cancelled. */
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
    isFinishing: () => finishing !== undefined,
    /** Called when the user opens the app. If it is just quitting, it starts again afterwards, and this returns true. */
    reopenAfterQuit(opened: readonly string[]) {
      if (!finishing) return false
      relaunchOnExit = true
      links.push(...opened)
      // Our own host still reports other starts while its browser ends.
      if (finished) input.relaunch(links)
      return true
    }
  }
}

/** Waits for all promises, and only then throws the first error, so that one failure doesn't interrupt the others. */
export async function waitForAll(promises: readonly unknown[]) {
  await Promise.allSettled(promises)
  await Promise.all(promises)
}
