/*
 * Tests opening pages, downloading files, waiting for the panel and tracking requests, with fakes
 * in place of Electron and of real time. Most cases go through open, which starts a load, lets the
 * test play navigation events on the fake page, and then advances the clock far enough for the
 * time limits to pass. The outcome is either the returned value or the error message, so both can
 * be compared in the same way.
 */
import { EventEmitter } from "node:events"
import type { WebContents } from "electron"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { downloadBrowserFile } from "#desktop/browser/automation/download.ts"
import { openBrowserPage } from "#desktop/browser/automation/load.ts"
import { withRequestTracking } from "#desktop/browser/automation/requests.ts"
import { waitForBrowser } from "#desktop/browser/automation/wait.ts"

const ADDRESS = "http://doi.test/1"
const PAPER = "http://w.test/paper"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function createPage() {
  // Can only be rejected, through fail. A successful opening therefore has to be recognized from
  // the navigation events.
  const load = Promise.withResolvers<void>()
  const events = new EventEmitter()
  const page = Object.assign(events, {
    url: "http://w.test/",
    isLoading: true,
    stop: vi.fn(),
    loadURL: () => load.promise,
    downloadURL: vi.fn(),
    getURL: () => page.url,
    getTitle: () => "",
    isDestroyed: () => false,
    isLoadingMainFrame: () => page.isLoading,
    // Listeners read the address from the event or from the second argument, so both carry it.
    // Returns whether a listener has prevented the navigation.
    go(name: string, url: string) {
      const preventDefault = vi.fn()
      events.emit(name, { url, isMainFrame: true, isSameDocument: false, preventDefault }, url)
      return preventDefault.mock.calls.length > 0
    },
    // The code is put into the message because handleError extracts it from there.
    fail: (code: string) => load.reject(new Error(`${code} (-1) loading '${ADDRESS}'`)),
    // Loading ends before the event is emitted, so that waitForLoad finds a finished page at its
    // first look.
    arrive(url: string) {
      Object.assign(page, { url, isLoading: false })
      page.go("did-navigate", url)
    }
  })
  return page
}

const downloadsOf = (download?: object) => ({
  recent: () => [],
  allow: () => {},
  find: vi.fn(() => download as never),
  cancel: vi.fn()
})

/**
 * The default signal has no sources and so never aborts.
 */
async function open(
  steps: (page: ReturnType<typeof createPage>) => void,
  download?: object,
  signal = AbortSignal.any([])
) {
  const page = createPage()
  const opened = openBrowserPage(page as unknown as WebContents, ADDRESS, signal, downloadsOf(download))
  const outcome = opened.catch(({ message }: Error) => message)
  // Has to precede the steps: redirects and arrivals are ignored until a navigation to the address
  // has started.
  page.go("did-start-navigation", ADDRESS)
  steps(page)
  await vi.advanceTimersByTimeAsync(35_000)
  // Whatever the outcome, no listener may stay behind, or it would go on judging later navigations
  // of the tab.
  expect(
    ["did-start-navigation", "will-redirect", "did-redirect-navigation", "did-navigate"].map((name) =>
      page.listenerCount(name)
    )
  ).toEqual([0, 0, 0, 0])
  return { page, outcome: await outcome }
}

test("a page counts as opened after redirects, but not if another navigation has replaced it", async () => {
  const redirected = await open((page) => {
    page.go("did-redirect-navigation", PAPER)
    page.arrive(PAPER)
  })
  expect(redirected.outcome).toEqual({ url: PAPER, title: "", navigation_pending: false })

  // The second start makes the navigation an unexpected one, so its arrival doesn't count and the
  // abort is reported as unconfirmed.
  const left = await open((page) => {
    page.go("did-start-navigation", "http://w.test/other")
    page.arrive("http://w.test/other")
    page.fail("ERR_ABORTED")
  })
  expect(left.outcome).toContain("未确认打开目标网页")
})

test("a redirect to another site is not followed, as the user has allowed only the first one", async () => {
  const prevented: boolean[] = []
  const { outcome } = await open((page) => {
    prevented.push(page.go("will-redirect", "https://www.doi.test/1"), page.go("will-redirect", PAPER))
    page.fail("ERR_ABORTED")
  })
  expect([prevented, outcome]).toEqual([[false, true], { redirect: PAPER }])
})

// An unresolved name fails at once. ERR_ABORTED can also mean that the address became a download,
// so the download's status decides there.
test.each([
  ["ERR_NAME_NOT_RESOLVED", undefined, "网页加载失败（ERR_NAME_NOT_RESOLVED），请检查地址或网络"],
  ["ERR_FAILED", undefined, "网页加载失败（ERR_FAILED），请检查地址或网络"],
  ["ERR_ABORTED", { status: "failed", error: "文件大小异常" }, "文件大小异常"],
  ["ERR_ABORTED", { status: "downloading" }, expect.objectContaining({ status: "download_started" })]
])("a load that fails with %s while the download is %j", async (code, download, expected) => {
  expect((await open((page) => page.fail(code), download)).outcome).toEqual(expected)
})

test("loading stops when the agent's request is aborted, or after a time limit", async () => {
  const gone = new AbortController()
  const aborted = await open(() => gone.abort(), undefined, gone.signal)
  expect(aborted).toMatchObject({ outcome: "浏览器操作已取消" })
  const silent = await open(() => {})
  expect(silent).toMatchObject({ outcome: "浏览器操作超时，请重新读取当前页面" })
  for (const { page } of [aborted, silent]) expect(page.stop).toHaveBeenCalled()
})

// Without a download, the wait is cancelled at 30 seconds; one that keeps running is cancelled
// when the 90 seconds are used up. A download that has already ended as cancelled throws at the
// first poll, so cancel isn't called again.
test("a download fails if it doesn't start within 30 seconds or doesn't end within 90", async () => {
  const page = createPage() as unknown as WebContents
  for (const [download, expected] of [
    [undefined, { status: "not_started", notice: expect.stringContaining("30 秒内没有收到") }],
    [{ status: "downloading" }, "下载超时，请查看 downloads 状态"],
    [{ status: "cancelled" }, "下载文件校验失败"]
  ] as const) {
    const downloads = downloadsOf(download)
    const outcome = downloadBrowserFile(page, PAPER, AbortSignal.any([]), downloads).catch(
      ({ message }: Error) => message
    )
    await vi.advanceTimersByTimeAsync(91_000)
    expect(await outcome).toEqual(expected)
    expect(downloads.cancel.mock.calls.length).toBe(download?.status === "cancelled" ? 0 : 1)
  }
})

test("the browser panel has to appear within ten seconds, not counting the time in which a dialog covers it", async () => {
  let now = 0
  // Each wait moves the test's own clock by 50 ms, so no timers are involved.
  const wait = async () => void (now += 50)
  const first = { name: "first" }
  const second = { name: "second" }
  const base = { current: () => first, destroyed: () => false, signal: AbortSignal.any([]), now: () => now, wait }
  // Covered until 20 s and visible after 25 s leaves about 5 s that count, which is within the
  // limit.
  const covered = { occluded: () => now < 20_000, visible: () => now > 25_000 }
  expect(await waitForBrowser({ ...base, ...covered })).toBe(first)
  now = 0
  expect(await waitForBrowser({ ...base, occluded: () => false, visible: () => now > 10_200 })).toBeUndefined()
  now = 0
  // The panel does become visible in time, but by then another browser has taken the place of the
  // first, so the wait yields nothing.
  const replaced = { current: () => (now < 1000 ? first : second), occluded: () => false, visible: () => now > 2000 }
  expect(await waitForBrowser({ ...base, ...replaced })).toBeUndefined()
})

test.each([
  ["a page that hangs is left after two seconds", "http://w.test/", 2000],
  ["the first page of a new tab is opened at once, although the tab can't answer yet", "", 0]
])("%s", async (_case, url, afterMs) => {
  // Commands to this debugger never settle, so only a time limit or skipping the wait lets the
  // work begin.
  const silent = Object.assign(new EventEmitter(), { isAttached: () => true, sendCommand: () => new Promise(() => {}) })
  const page = { debugger: silent, getURL: () => url } as unknown as WebContents
  const start = Date.now()
  // Returns the fake time that passed before the work was started.
  const work = async () => Date.now() - start
  const working = withRequestTracking(page, AbortSignal.any([]), work)
  await vi.advanceTimersByTimeAsync(5000)
  expect(await working).toBe(afterMs)
})
