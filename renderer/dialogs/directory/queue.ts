export type TaskPriority = "user" | "background"

/** Runs the tasks that the user waits for first, the newest of them first, and then background tasks in order. */
export function createPriorityTaskQueue<T>(concurrency: number) {
  const promises = new Map<string, Promise<T>>()
  const user: (() => void)[] = []
  const background = new Map<string, () => void>()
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
    if (priority === "user") user.push(turn.resolve)
    else background.set(key, turn.resolve)
    drain()
    return promise
  }

  function promote(key: string) {
    const start = background.get(key)
    if (!start) return
    background.delete(key)
    user.push(start)
  }

  function drain() {
    while (running < concurrency) {
      const [oldest] = background.keys()
      if (user.length === 0 && oldest !== undefined) promote(oldest)
      const start = user.pop()
      if (!start) return
      running++
      start()
    }
  }

  return { schedule, promote }
}
