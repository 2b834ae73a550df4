interface LatestQueue<Request> {
  /** Runs the request once its key is free. A request that was waiting for the same key is superseded. */
  send(request: Request): void
  /** Supersedes what waits for the key. What runs is left to finish, and the key's next request comes after it. */
  dispose(key: string): void
}

/** For each key one request runs and only the newest waits. `run` does not reject. */
export function createLatestQueue<Request extends { key: string }>(
  run: (request: Request) => Promise<void>,
  supersede: (request: Request) => void
): LatestQueue<Request> {
  const running = new Set<string>()
  const waiting = new Map<string, Request>()

  function take(key: string) {
    const request = waiting.get(key)
    waiting.delete(key)
    return request
  }

  function dispose(key: string) {
    const request = take(key)
    if (request) supersede(request)
  }

  async function drain(key: string) {
    running.add(key)
    for (let request = take(key); request; request = take(key)) await run(request)
    running.delete(key)
  }

  function send(request: Request) {
    dispose(request.key)
    waiting.set(request.key, request)
    if (!running.has(request.key)) void drain(request.key)
  }

  return { send, dispose }
}
