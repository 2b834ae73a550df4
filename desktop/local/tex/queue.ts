// Runs the tasks of one key one after another, and lets each be stopped while it waits or runs.

interface Task {
  key: string
  controller: AbortController
  ended: Promise<void>
}

export function createQueue() {
  const tasks = new Map<string, Task>()

  async function stop(stopped: readonly Task[], reason: unknown) {
    for (const { controller } of stopped) controller.abort(reason)
    await Promise.all(stopped.map(({ ended }) => ended))
  }

  const tasksOf = (key: string) => [...tasks.values()].filter((task) => task.key === key)

  return {
    /** The work must not reject. If it is stopped while it waits, it is called at once with its aborted signal. */
    add(key: string, id: string, work: (signal: AbortSignal) => Promise<void>) {
      const controller = new AbortController()
      const stopped = new Promise((resolve) => controller.signal.addEventListener("abort", resolve))
      const turn = Promise.all(tasksOf(key).map(({ ended }) => ended))
      const ended = Promise.race([turn, stopped])
        .then(() => work(controller.signal))
        .finally(() => tasks.delete(id))
      tasks.set(id, { key, controller, ended })
    },

    stop: (id: string, reason: unknown) => stop([tasks.get(id) ?? []].flat(), reason),
    stopKey: (key: string, reason: unknown) => stop(tasksOf(key), reason),
    stopAll: (reason: unknown) => stop([...tasks.values()], reason)
  }
}
