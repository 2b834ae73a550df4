// Runs one command of the agent's in the page that the user sees.

import type { WebContents } from "electron"
import { type Act, click, drag, fill, move, scroll, select } from "#desktop/browser/automation/act.ts"
import { downloadBrowserFile } from "#desktop/browser/automation/download.ts"
import { type DownloadAccess, openBrowserPage, settle } from "#desktop/browser/automation/load.ts"
import { type Asked, isSameHost, readPage, STALE_REF } from "#desktop/browser/automation/reading.ts"
import { withRequests } from "#desktop/browser/automation/requests.ts"
import { waitVerification } from "#desktop/browser/automation/verification.ts"
import { browserOperation, sleep } from "#desktop/browser/automation/wait.ts"
import type { BrowserCommand } from "#desktop/browser/bridge/command.ts"
import type { BrowserAction } from "#desktop/plugin/tool/browser-actions.ts"
import { runInWorld } from "#desktop/workbench/view/inject.ts"
import { evaluateInWorld } from "#desktop/workbench/view/protocol.ts"

export interface BrowserResult {
  /** For the agent. */
  output: string
  /** A PNG as a data address. */
  image?: string
}

interface BrowserContext {
  page: WebContents
  signal: AbortSignal
  downloads: DownloadAccess
  /** What the user sees by then: a click may open another tab. */
  shown(): WebContents | undefined
}

type Run = (context: BrowserContext, command: BrowserCommand) => Promise<BrowserResult>

/** In this time a click shows whether it leads anywhere. */
const EFFECT_MS = 200
/** A new tab stays empty until its site has answered. */
const TAB_MS = 5000
const POLL_MS = 50

const ACTIONS: Record<BrowserAction, Run> = {
  open: ({ page, signal, downloads }, { url }) =>
    withRequests(page, signal, async (isWaiting) => {
      const opened = await openBrowserPage(page, url, signal, downloads)
      return "status" in opened ? told(opened) : follow(page, signal, { site: url, isWaiting })
    }),
  snapshot: async ({ page, signal }, { url, ref }) => ({
    output: await readPage(page, signal, { site: url, from: ref })
  }),
  async inspect({ page, signal }, { url, ref }) {
    const output = ref === undefined ? await readPage(page, signal, { site: url }) : await describe(page, ref, signal)
    return { output, ...(await picture(page, signal, url)) }
  },
  screenshot: async ({ page, signal }, { url }) => ({
    output: "截图的像素就是 drag 和 move 使用的坐标。",
    ...(await picture(page, signal, url))
  }),
  wait_verification: async ({ page, signal }, { url }) => told(await waitVerification(page, url, signal)),
  download: async ({ page, signal, downloads }, { url }) =>
    told(await downloadBrowserFile(page, url, signal, downloads)),
  downloads: async ({ downloads }) => told({ downloads: downloads.recent() }),
  click: acting(click),
  fill: acting(fill),
  select: acting(select),
  drag: acting(drag),
  move: acting(move),
  scroll: async ({ page, signal }, command) => ({ output: await scroll(page, command, signal) })
}

/** They are about an address, and not about the page that is shown. */
const OF_ADDRESS: BrowserAction[] = ["open", "download", "downloads", "wait_verification"]

export const runBrowserAction: Run = async (context, command) => {
  const { page } = context
  // The user was asked about the site of this address, and about no other.
  if (!OF_ADDRESS.includes(command.action) && !isSameHost(command.url, page.getURL()))
    throw new Error(
      `现在显示的是 ${page.getURL() || "空白页"}，与给出的 url 不是同一网站，没有执行操作。要操作它，请以它的地址为 url。`
    )
  return ACTIONS[command.action](context, command)
}

/** Does it, and then tells what the page has made of it. */
function acting(act: Act): Run {
  return ({ page, signal, downloads, shown }, command) =>
    withRequests(page, signal, async (isWaiting) => {
      const known = new Set(downloads.recent().map(({ id }) => id))
      const loaded = () => downloads.recent().filter(({ id }) => !known.has(id))
      const leadsOn = () => page.isDestroyed() || shown() !== page || loaded().length > 0
      const done = await act(page, command, signal)
      for (const end = Date.now() + EFFECT_MS; !leadsOn() && Date.now() < end;) await sleep(POLL_MS, signal)

      const here = leadsOn() ? undefined : await follow(page, signal, { site: command.url, isAgain: true, isWaiting })
      if (here && !leadsOn()) return { output: `${done}\n${here.output}` }
      const names = loaded().map(({ filename }) => filename)
      if (names.length > 0) return { output: `${done}文件开始下载：${names.join("、")}。请用 downloads 核对是否完成。` }
      const next = shown()
      if (!next) return { output: `${done}研究浏览器现在没有显示页面。` }
      const isEmpty = () => !next.isDestroyed() && /^(about:blank)?$/.test(next.getURL())
      for (const end = Date.now() + TAB_MS; isEmpty() && Date.now() < end;) await sleep(POLL_MS, signal)
      const { output } = await follow(next, signal, { site: command.url })
      return { output: `${done}现在显示的是另一个标签页：\n${output}` }
    })
}

async function follow(page: WebContents, signal: AbortSignal, reading: Asked): Promise<BrowserResult> {
  await settle(page, signal)
  return { output: await readPage(page, signal, reading) }
}

async function describe(page: WebContents, ref: string, signal: AbortSignal) {
  const detail = await browserOperation(runInWorld(page, "research", "research-detail", ref), signal)
  if (!detail) throw new Error(STALE_REF)
  return JSON.stringify(detail)
}

/** As large as the page takes itself to be, whatever the screen and the zoom. */
async function picture(page: WebContents, signal: AbortSignal, site: string) {
  const image = await browserOperation(page.capturePage(), signal)
  if (!isSameHost(site, page.getURL())) throw new Error("页面刚刚转到了另一个网站，没有截图。")
  if (image.isEmpty()) throw new Error("截图失败：页面现在没有显示。")
  const width = await evaluateInWorld<number>(page, "research", "innerWidth")
  return { image: (image.getSize().width === width ? image : image.resize({ width })).toDataURL() }
}

const told = (answer: object): BrowserResult => ({ output: JSON.stringify(answer) })
