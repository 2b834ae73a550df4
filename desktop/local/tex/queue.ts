// A task queue: tasks with the same key run one after another, and each can be stopped while it waits or runs.

interface Task {
  key: string
  controller: AbortController
  ended: Promise<void>
}

export function createQueue() {
  const tasks = new Map<string, Task>()

  async function stop(stoppedTasks: readonly Task[], reason: unknown) {
    for (const { controller } of stoppedTasks) controller.abort(reason)
    await Promise.all(stoppedTasks.map(({ ended }) => ended))
  }

  const tasksOf = (key: string) => [...tasks.values()].filter((task) => task.key === key)

  return {
    /**
     * `work` must not reject. If the task is stopped while it waits, `work` is called at once with an aborted signal.
     */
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
