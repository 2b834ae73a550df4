// Loads an address in a tab, and finds out whether the page was opened, a download started, or something failed.

import type { WebContents } from "electron"
import { isSameHost } from "#desktop/browser/automation/reading.ts"
import { browserOperation, sleep } from "#desktop/browser/automation/wait.ts"
import type { ResearchDownload } from "#desktop/browser/browser.ts"

/** The downloads of the window in which the command runs. */
export interface DownloadAccess {
  recent(): { id: string; filename: string }[]
  allow(address: string): void
  find(address: string, since: number): Readonly<ResearchDownload> | undefined
  cancel(address: string, since: number): void
}

interface SettledPage {
  url: string
  title: string
  /** Whether the page was still loading. */
  navigation_pending: boolean
}

type OpenedPage =
  | SettledPage
  | (SettledPage & { status: "download_started"; startedAt: number; notice: string })
  /** The address of another site, which was not opened: the user has given permission only for the first one. */
  | { redirect: string }

const SETTLE_MS = 2000
const GRACE_MS = 100
const POLL_MS = 50

export async function openBrowserPage(
  page: WebContents,
  address: string,
  signal: AbortSignal,
  downloads: DownloadAccess
): Promise<OpenedPage> {
  signal.throwIfAborted()
  const startedAt = Date.now()
  downloads.allow(address)
  const navigation = followNavigation(page, address)
  const stop = () => {
    if (!navigation.hasArrived() && !page.isDestroyed() && page.isLoadingMainFrame()) page.stop()
  }
  signal.addEventListener("abort", stop)

  /** Returns undefined if the page has loaded in spite of the error. */
  async function handleError(error: unknown): Promise<OpenedPage | undefined> {
    signal.throwIfAborted()
    if (page.isDestroyed()) throw new Error("研究浏览器标签页已关闭")
    const code = /\bERR_[A-Z_]+/.exec(String(error))?.[0]
    const isInterruption = code === "ERR_ABORTED" || (error instanceof Error && error.name === "AbortError")
    const failure = new Error(`网页加载失败${code ? `（${code}）` : ""}，请检查地址或网络`)
    if (!isInterruption && code !== "ERR_FAILED") throw failure
    if (navigation.hasArrived()) return undefined

    const settled = await waitForLoad(page, signal)
    const download = downloads.find(address, startedAt)
    if (download?.status === "failed") throw new Error(download.error ?? "文件下载失败，请查看 downloads 状态")
    if (download)
      return { ...settled, status: "download_started", startedAt, notice: "请用 downloads 核对文件是否下载完成。" }
    throw isInterruption ? new Error("网页导航已中断，未确认打开目标网页。请检查当前页面或改用其他来源。") : failure
  }

  try {
    const loaded = page.loadURL(address).then(() => undefined, handleError)
    const outcome = await browserOperation(Promise.race([navigation.ended, loaded]), signal)
    signal.throwIfAborted()
    return outcome ?? (await waitForLoad(page, signal))
  } catch (error) {
    stop()
    throw error
  } finally {
    navigation.end()
    signal.removeEventListener("abort", stop)
  }
}

/**
 * Follows the navigation to the address with its redirects, and ignores other navigations of the page. Stops a redirect to
 * another site.
 */
function followNavigation(page: WebContents, address: string) {
  const ended = Promise.withResolvers<{ redirect: string } | undefined>()
  let expected = address
  let isExpected = false
  let hasArrived = false

  const onStart = ({
    url,
    isMainFrame,
    isSameDocument
  }: {
    url: string
    isMainFrame: boolean
    isSameDocument: boolean
  }) => {
    if (!isMainFrame || isSameDocument) return
    isExpected = withoutFragment(url) === withoutFragment(address)
    expected = url
  }
  const beforeRedirect = (event: WebRedirect) => {
    if (!event.isMainFrame || !isExpected || isSameHost(address, event.url)) return
    event.preventDefault()
    ended.resolve({ redirect: event.url })
  }
  const onRedirect = ({ url, isMainFrame }: { url: string; isMainFrame: boolean }) => {
    if (isMainFrame && isExpected) expected = url
  }
  const onArrive = (_event: unknown, url: string) => {
    if (!isExpected || withoutFragment(url) !== withoutFragment(expected)) return
    hasArrived = true
    ended.resolve(undefined)
  }
  page.on("did-start-navigation", onStart).on("did-redirect-navigation", onRedirect).on("did-navigate", onArrive)
  page.on("will-redirect", beforeRedirect)

  return {
    ended: ended.promise,
    hasArrived: () => hasArrived,
    end: () => {
      if (page.isDestroyed()) return
      page.off("did-start-navigation", onStart).off("did-redirect-navigation", onRedirect).off("did-navigate", onArrive)
      page.off("will-redirect", beforeRedirect)
    }
  }
}

type WebRedirect = Electron.Event<Electron.WebContentsWillRedirectEventParams>

const withoutFragment = (address: string) => address.replace(/#.*/s, "")

/** Waits a limited time for the page to load, because many pages never finish. */
export async function waitForLoad(page: WebContents, signal: AbortSignal): Promise<SettledPage> {
  const end = Date.now() + SETTLE_MS
  await sleep(GRACE_MS, signal)
  for (;;) {
    if (page.isDestroyed()) throw new Error("研究浏览器标签页已关闭")
    const isLoading = page.isLoadingMainFrame()
    const remainingMs = end - Date.now()
    if (!isLoading || remainingMs <= 0)
      return { url: page.getURL(), title: page.getTitle(), navigation_pending: isLoading }
    await sleep(Math.min(POLL_MS, remainingMs), signal)
  }
}
