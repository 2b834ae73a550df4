import type { WebContents } from "electron"
import type { DownloadAccess } from "#desktop/browser/automation/load.ts"
import { sleep } from "#desktop/browser/automation/wait.ts"
import type { ResearchDownload } from "#desktop/browser/browser.ts"

type FileDownloaded = Readonly<ResearchDownload> | { status: "not_started"; notice: string }

const LIMIT_MS = 90_000
const START_MS = 30_000
const POLL_MS = 250

/** Downloads a file through the tab, so with the site's cookies, and waits until it is complete and saved. */
export async function downloadBrowserFile(
  page: WebContents,
  address: string,
  signal: AbortSignal,
  downloads: DownloadAccess
): Promise<FileDownloaded> {
  const startedAt = Date.now()
  const cancel = () => downloads.cancel(address, startedAt)
  signal.addEventListener("abort", cancel)
  try {
    downloads.allow(address)
    page.downloadURL(address)
    // Counts steps instead of comparing clock times, so that time in which the computer sleeps doesn't count.
    for (let waited = POLL_MS; waited < LIMIT_MS; waited += POLL_MS) {
      await sleep(POLL_MS, signal)
      const download = downloads.find(address, startedAt)
      if (download?.status === "completed") return download
      if (download && download.status !== "downloading") throw new Error(download.error ?? "下载文件校验失败")
      if (download || waited < START_MS) continue
      cancel()
      const notice = "30 秒内没有收到文件下载事件。已取消这次迟到的直链下载，请 inspect 当前页面。"
      return { status: "not_started", notice }
    }
    cancel()
    throw new Error("下载超时，请查看 downloads 状态")
  } finally {
    signal.removeEventListener("abort", cancel)
  }
}
