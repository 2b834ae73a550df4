/** Reloads the data of the server first, and then the queued directories, two at a time. */
export function createRefreshQueue(reload: { server: () => Promise<void>; directory: (key: string) => Promise<void> }) {
  const queued = new Set<string>()
  /** The number of callers that prevent the reload of each directory. */
  const suspended = new Map<string, number>()
  let wantsServer = false
  let isRunning = false
  let isDisposed = false

  async function drain() {
    if (isRunning) return
    isRunning = true
    // Waits for the other events of the batch, which often request the same reload.
    await Promise.resolve()
    for (let batch = startNextBatch(); batch.length > 0; batch = startNextBatch()) {
      for (const outcome of await Promise.allSettled(batch)) {
        if (outcome.status === "rejected") console.error("A reload failed", outcome.reason)
      }
    }
    isRunning = false
  }

  function startNextBatch() {
    if (isDisposed) return []
    if (wantsServer) {
      wantsServer = false
      return [reload.server()]
    }
    const keys = [...queued].filter((key) => !suspended.has(key)).slice(0, 2)
    for (const key of keys) queued.delete(key)
    return keys.map(reload.directory)
  }

  return {
    push(key: string) {
      if (key) queued.add(key)
      void drain()
    },
    refresh() {
      wantsServer = true
      void drain()
    },
    /** Delays reloads of the directory until `work` has ended. */
    async suspend<Result>(key: string, work: () => Promise<Result>) {
      suspended.set(key, (suspended.get(key) ?? 0) + 1)
      try {
        return await work()
      } finally {
        const left = (suspended.get(key) ?? 0) - 1
        if (left > 0) suspended.set(key, left)
        else suspended.delete(key)
        void drain()
      }
    },
    dispose: () => void (isDisposed = true)
  }
}
