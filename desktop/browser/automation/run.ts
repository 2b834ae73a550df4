// Runs the agent's commands in the visible page of the research browser.

import type { BrowserWindow, WebContents } from "electron"
import { type Act, click, drag, fill, move, scroll, select } from "#desktop/browser/automation/act.ts"
import { downloadBrowserFile } from "#desktop/browser/automation/download.ts"
import { type DownloadAccess, openBrowserPage, waitForLoad } from "#desktop/browser/automation/load.ts"
import { isSameHost, type ReadOptions, readPage, STALE_REF } from "#desktop/browser/automation/reading.ts"
import { withRequestTracking } from "#desktop/browser/automation/requests.ts"
import { wakePage, withDrawnWindow } from "#desktop/browser/automation/unseen.ts"
import { waitVerification } from "#desktop/browser/automation/verification.ts"
import { browserOperation, sleep, waitForBrowser } from "#desktop/browser/automation/wait.ts"
import type { BrowserCommand } from "#desktop/browser/bridge/command.ts"
import type { ResearchBrowsers } from "#desktop/browser/browser.ts"
import { keepOnSite, takeExit } from "#desktop/browser/partition/site.ts"
import type { BrowserAction } from "#desktop/plugin/tool/browser-actions.ts"
import type { ApprovalSurface } from "#desktop/workbench/injected/research/contract.ts"
import { runInWorld } from "#desktop/workbench/view/inject.ts"
import { evaluateInWorld } from "#desktop/workbench/view/protocol.ts"

interface BrowserResult {
  /** The text for the agent. */
  output: string
  /** A PNG as a data URL. */
  image?: string
  /** The address to open next, if the user allows it. */
  redirect?: string
}

interface BrowserContext {
  page: WebContents
  signal: AbortSignal
  downloads: DownloadAccess
  /** Returns the page that is visible now. It changes if a click opens another tab. */
  visiblePage(): WebContents | undefined
}

type Run = (context: BrowserContext, command: BrowserCommand) => Promise<BrowserResult>

/** The time in which a click has to start a navigation, open a tab or start a download. */
const EFFECT_MS = 200
/** How long to wait for the first response in a new tab. */
const TAB_MS = 5000
const POLL_MS = 50

/** Waits until the research browser of the window is visible, and runs a command in it. */
export const createCommandRunner =
  (browsers: () => Pick<ResearchBrowsers, "of">) =>
  (window: BrowserWindow, command: BrowserCommand, signal: AbortSignal): Promise<BrowserResult> =>
    withDrawnWindow(window, async () => {
      const current = () => browsers().of(window)
      const browser = await waitForBrowser({
        current,
        visible: ({ shownPage }) => shownPage() !== undefined,
        occluded: () => current()?.isCovered() ?? false,
        destroyed: () => window.isDestroyed(),
        signal
      })
      /** Also wakes the page, which may be a popup that has just opened. */
      function visiblePage() {
        const page = browser?.shownPage()
        if (page) wakePage(window, page)
        return page
      }
      const page = visiblePage()
      if (!browser || !page) throw new Error("请先打开右侧研究浏览器")
      const result = await runBrowserAction({ page, signal, visiblePage, downloads: browser.downloads() }, command)
      const { httpStatus, url } = browser.state()
      return httpStatus === undefined ? result : { ...result, output: failureReport(httpStatus, url, result.output) }
    })

/**
 * Reads the page or element of an action for smart approval. Returns undefined if the tabs belong to another
 * conversation.
 */
export const readResearchPage =
  (browsers: Pick<ResearchBrowsers, "of">) =>
  async (window: BrowserWindow, sessionID: string, { ref }: { readonly ref?: unknown }) => {
    const browser = browsers.of(window)
    const page = browser?.sessionID() === sessionID ? browser.activePage() : undefined
    if (!page) return undefined
    const reading = runInWorld(page, "research", "approval-surface", ...(ref === undefined ? [] : [String(ref)]))
    return browserOperation<ApprovalSurface | undefined>(reading)
  }

const ACTIONS: Record<BrowserAction, Run> = {
  open: ({ page, signal, downloads }, { url }) =>
    withRequestTracking(page, signal, async (isWaiting) => {
      const opened = await openBrowserPage(page, url, signal, downloads)
      if ("redirect" in opened) return redirectTo(opened.redirect)
      return "status" in opened ? jsonResult(opened) : loadAndRead(page, signal, { site: url, isWaiting })
    }),
  snapshot: async ({ page, signal }, { url, ref }) => ({
    output: await readPage(page, signal, { site: url, from: ref })
  }),
  async inspect({ page, signal }, { url, ref }) {
    const output =
      ref === undefined ? await readPage(page, signal, { site: url }) : await describeElement(page, ref, signal)
    return { output, ...(await takeScreenshot(page, signal, url)) }
  },
  screenshot: async ({ page, signal }, { url }) => ({
    output: "截图的像素就是 drag 和 move 使用的坐标。",
    ...(await takeScreenshot(page, signal, url))
  }),
  wait_verification: async ({ page, signal }, { url }) => jsonResult(await waitVerification(page, url, signal)),
  download: async ({ page, signal, downloads }, { url }) =>
    jsonResult(await downloadBrowserFile(page, url, signal, downloads)),
  downloads: async ({ downloads }) => jsonResult({ downloads: downloads.recent() }),
  click: thenReadChanges(click),
  fill: thenReadChanges(fill),
  select: thenReadChanges(select),
  drag: thenReadChanges(drag),
  move: thenReadChanges(move),
  scroll: async ({ page, signal }, command) => ({ output: await scroll(page, command, signal) })
}

/** Actions on the given address. For all others, the visible page has to match it. */
const ADDRESS_ACTIONS: BrowserAction[] = ["open", "download", "downloads", "wait_verification"]

/** They lead the page nowhere, so it still goes wherever the user has clicked before. */
const READING_ACTIONS: BrowserAction[] = [
  "snapshot",
  "inspect",
  "screenshot",
  "scroll",
  "download",
  "downloads",
  "wait_verification"
]

const runBrowserAction: Run = async (context, command) => {
  const { page } = context
  // The user has given permission only for the site of this address.
  if (!ADDRESS_ACTIONS.includes(command.action) && !isSameHost(command.url, page.getURL()))
    throw new Error(
      `现在显示的是 ${page.getURL() || "空白页"}，与给出的 url 不是同一网站，没有执行操作。要操作它，请以它的地址为 url。`
    )
  if (!READING_ACTIONS.includes(command.action)) keepOnSite(page, command.url)
  const result = await ACTIONS[command.action](context, command)
  const exit = takeExit(page)
  if (exit === undefined || result.redirect !== undefined) return result
  if (command.action === "open") return redirectTo(exit)
  const notice = `网页想转到另一个网站，没有转过去：${exit}\n要去那里，请以它为 url 调用 open。`
  return { ...result, output: `${result.output}\n${notice}` }
}

const redirectTo = (redirect: string): BrowserResult => ({
  output: `没有打开：这个地址会转到另一个网站 ${redirect}`,
  redirect
})

/** Runs an action, and then reads what has changed in the page. */
function thenReadChanges(act: Act): Run {
  return ({ page, signal, downloads, visiblePage }, command) =>
    withRequestTracking(page, signal, async (isWaiting) => {
      const known = new Set(downloads.recent().map(({ id }) => id))
      const newDownloads = () => downloads.recent().filter(({ id }) => !known.has(id))
      const leadsElsewhere = () => page.isDestroyed() || visiblePage() !== page || newDownloads().length > 0
      const outcome = await act(page, command, signal)
      for (const end = Date.now() + EFFECT_MS; !leadsElsewhere() && Date.now() < end;) await sleep(POLL_MS, signal)

      const samePage = leadsElsewhere()
        ? undefined
        : await loadAndRead(page, signal, { site: command.url, onlyChanges: true, isWaiting })
      if (samePage && !leadsElsewhere()) return { output: `${outcome}\n${samePage.output}` }
      const names = newDownloads().map(({ filename }) => filename)
      if (names.length > 0)
        return { output: `${outcome}文件开始下载：${names.join("、")}。请用 downloads 核对是否完成。` }
      let next = visiblePage()
      const isEmpty = () => next && !next.isDestroyed() && /^(about:blank)?$/.test(next.getURL())
      for (const end = Date.now() + TAB_MS; isEmpty() && Date.now() < end;) await sleep(POLL_MS, signal)
      // A tab closes if its page was kept from the other site.
      if (next?.isDestroyed()) next = visiblePage()
      if (!next) return { output: `${outcome}研究浏览器现在没有显示页面。` }
      const { output } = await loadAndRead(next, signal, { site: command.url })
      return { output: `${outcome}现在显示的是另一个标签页：\n${output}` }
    })
}

async function loadAndRead(page: WebContents, signal: AbortSignal, reading: ReadOptions): Promise<BrowserResult> {
  await waitForLoad(page, signal)
  return { output: await readPage(page, signal, reading) }
}

async function describeElement(page: WebContents, ref: string, signal: AbortSignal) {
  const detail = await browserOperation(runInWorld(page, "research", "research-detail", ref), signal)
  if (!detail) throw new Error(STALE_REF)
  return JSON.stringify(detail)
}

/**
 * Takes a screenshot in CSS pixels, independent of the screen's scale and the zoom, so that coordinates match the page.
 */
async function takeScreenshot(page: WebContents, signal: AbortSignal, site: string) {
  const image = await browserOperation(page.capturePage(), signal)
  if (!isSameHost(site, page.getURL())) throw new Error("页面刚刚转到了另一个网站，没有截图。")
  if (image.isEmpty()) throw new Error("截图失败：页面现在没有显示。")
  const width = await browserOperation(evaluateInWorld<number>(page, "research", "innerWidth"), signal)
  return { image: (image.getSize().width === width ? image : image.resize({ width })).toDataURL() }
}

const jsonResult = (answer: object): BrowserResult => ({ output: JSON.stringify(answer) })

/**
 * Reports the HTTP error. Without it, the agent takes an error page for an empty list of results, and goes on
 * searching.
 */
function failureReport(httpStatus: number, url: string, pageResult: string) {
  const notice = `网站返回 HTTP ${httpStatus}。这是页面请求失败，不是空搜索结果；不能据此推断验证码、账号封禁或机构无权限。停止重复打开或拼接搜索链接，保留当前页面供用户检查。`
  return JSON.stringify({ httpStatus, failed: true, url, pageResult, notice })
}
