// Helpers to wait with a time limit and an abort signal.

interface BrowserWait<Browser> {
  /** Undefined if there is no browser yet. */
  current(): Browser | undefined
  visible(browser: Browser): boolean
  /** Whether a dialog or menu of the app covers the page. This time doesn't count towards the limit. */
  occluded(): boolean
  destroyed(): boolean
  signal: AbortSignal
  now?(): number
  wait?(): Promise<unknown>
}

const VISIBLE_MS = 10_000
const POLL_MS = 50
const OPERATION_MS = 30_000

/** Rejects when the signal fires. */
export function sleep(ms: number, signal?: AbortSignal, message = "操作已取消") {
  return new Promise<void>((resolve, reject) => {
    if (signal?.aborted) return reject(new Error(message))
    const cancel = () => {
      clearTimeout(timer)
      reject(new Error(message))
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", cancel)
      resolve()
    }, ms)
    signal?.addEventListener("abort", cancel, { once: true })
  })
}

/** Rejects after a time limit or an abort. The operation itself can't be stopped, so its result is then ignored. */
export async function browserOperation<Value>(operation: Promise<Value>, signal?: AbortSignal, limitMs = OPERATION_MS) {
  const ended = new AbortController()
  const stop = AbortSignal.any([ended.signal, ...(signal ? [signal] : [])])
  const timeout = sleep(limitMs, stop, "浏览器操作已取消").then(() => {
    throw new Error("浏览器操作超时，请重新读取当前页面")
  })
  try {
    return await Promise.race([operation, timeout])
  } finally {
    ended.abort()
  }
}

/**
 * Waits until the window's browser is visible. Returns undefined after the time limit, or if another browser replaced
 * it.
 */
export async function waitForBrowser<Browser>({
  current,
  visible,
  occluded,
  destroyed,
  signal,
  now = Date.now,
  wait = () => sleep(POLL_MS)
}: BrowserWait<Browser>) {
  let lastBrowser = current()
  let remainingMs = VISIBLE_MS
  let checkedAt = now()
  while (!destroyed()) {
    signal.throwIfAborted()
    const browser = current()
    if (lastBrowser && browser !== lastBrowser) return undefined
    lastBrowser = browser
    const isOccluded = occluded()
    if (browser && !isOccluded && visible(browser)) return browser
    if (remainingMs <= 0) return undefined
    const time = now()
    if (!isOccluded) remainingMs -= time - checkedAt
    await wait()
    checkedAt = isOccluded ? now() : time
  }
  return undefined
}
