export type TaskPriority = "user" | "background"

/** Runs the tasks that the user waits for first, the newest of them first, and then background tasks in order. */
export function createPriorityTaskQueue<T>(concurrency: number) {
  const promises = new Map<string, Promise<T>>()
  const userTasks: (() => void)[] = []
  const backgroundTasks = new Map<string, () => void>()
  let running = 0

  /** If the key is already waiting or running, returns the promise of that task. */
  function schedule(key: string, priority: TaskPriority, task: () => Promise<T>) {
    const known = promises.get(key)
    if (known) {
      if (priority === "user") promote(key)
      return known
    }
    const turn = Promise.withResolvers<void>()
    const promise = turn.promise.then(task).finally(() => {
      running--
      promises.delete(key)
      drain()
    })
    promises.set(key, promise)
    if (priority === "user") userTasks.push(turn.resolve)
    else backgroundTasks.set(key, turn.resolve)
    drain()
    return promise
  }

  function promote(key: string) {
    const start = backgroundTasks.get(key)
    if (!start) return
    backgroundTasks.delete(key)
    userTasks.push(start)
  }

  function drain() {
    while (running < concurrency) {
      const [oldest] = backgroundTasks.keys()
      if (userTasks.length === 0 && oldest !== undefined) promote(oldest)
      const start = userTasks.pop()
      if (!start) return
      running++
      start()
    }
  }

  return { schedule, promote }
}
