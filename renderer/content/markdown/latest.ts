interface LatestQueue<Request> {
  /** Runs the request once its key is free. It supersedes a request that was waiting for the same key. */
  send(request: Request): void
  /** Supersedes the key's waiting request. A running one is left to finish, and the key's next request waits for it. */
  dispose(key: string): void
}

/** A queue in which one request per key runs and only the newest waits. `run` must not reject. */
export function createLatestQueue<Request extends { key: string }>(
  run: (request: Request) => Promise<void>,
  supersede: (request: Request) => void
): LatestQueue<Request> {
  const running = new Set<string>()
  const waiting = new Map<string, Request>()

  function takeWaiting(key: string) {
    const request = waiting.get(key)
    waiting.delete(key)
    return request
  }

  function dispose(key: string) {
    const request = takeWaiting(key)
    if (request) supersede(request)
  }

  async function drain(key: string) {
    running.add(key)
    for (let request = takeWaiting(key); request; request = takeWaiting(key)) await run(request)
    running.delete(key)
  }

  function send(request: Request) {
    dispose(request.key)
    waiting.set(request.key, request)
    if (!running.has(request.key)) void drain(request.key)
  }

  return { send, dispose }
}
