// Downloads a file, checks it, and moves it to the user's folder.

import { randomUUID } from "node:crypto"
import { basename, join } from "node:path"
import type { DownloadItem } from "electron"
import type { ResearchFormat } from "#common/bridge/browser.ts"
import { messageText } from "#common/native/message-text.ts"
import { remove } from "#common/node/file-in-use.ts"
import { downloadDirectory, type DownloadFolders, moveInto } from "#desktop/browser/downloads/folder.ts"
import { inspectDownloadFile, MAX_BYTES, SIZE_ERROR } from "#desktop/browser/downloads/inspect.ts"
import { downloadNameOf, safeDownloadName } from "#desktop/browser/downloads/name.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"

export interface ResearchDownload {
  id: string
  /** The address after all redirects. */
  url: string
  startedAt: number
  status: "downloading" | "completed" | "failed" | "cancelled"
  filename: string
  /** Empty until the file is saved. */
  path: string
  receivedBytes: number
  /** Set if the download has failed or was cancelled. */
  error?: string
  format?: ResearchFormat
}

const PROGRESS_INTERVAL_MS = 250

interface DownloadInput {
  folders: DownloadFolders
  /** The project's folder. */
  directory: string | undefined
  /** Set if the download is not allowed. It then fails with this message. */
  refusal: string | undefined
  onChange(): void
}

export function startDownload(item: DownloadItem, { folders, directory, refusal, onChange }: DownloadInput) {
  const download: ResearchDownload = {
    id: randomUUID(),
    url: item.getURL(),
    startedAt: Date.now(),
    status: "downloading",
    filename: safeDownloadName(downloadNameOf(item)),
    path: "",
    receivedBytes: 0
  }
  const file = join(folders.scratch, download.id)
  let reportedAt = 0
  let isReceived = false

  function end(outcome: Partial<ResearchDownload>) {
    if (download.status !== "downloading") return
    Object.assign(download, outcome)
    onChange()
  }

  /** A site that answers with an error, such as 404, sends nothing of the file. Trying again doesn't help then. */
  const interruptionMessage = () =>
    messageText(item.getReceivedBytes() > 0 ? "local.downloadInterrupted" : "local.downloadRefused")

  /** Has no effect once the file is received: it is then only checked and moved, which is quick. */
  function stop(status: "failed" | "cancelled", error: string) {
    if (isReceived) return
    end({ status, error })
    item.cancel()
  }

  function updateProgress(state?: "progressing" | "interrupted") {
    // Electron doesn't end an interrupted download, because it could be resumed.
    if (state === "interrupted") return stop("failed", interruptionMessage())
    download.receivedBytes = item.getReceivedBytes()
    if (Math.max(download.receivedBytes, item.getTotalBytes()) > MAX_BYTES) return stop("failed", SIZE_ERROR)
    if (Date.now() - reportedAt < PROGRESS_INTERVAL_MS) return
    reportedAt = Date.now()
    onChange()
  }

  const moveToDownloads = async (name: string) => moveInto(await downloadDirectory(directory, folders), name, file)

  async function save() {
    const { bytes, format } = await inspectDownloadFile(download.filename, file, item.getMimeType())
    // Many papers have only a number as their name, as in "/pdf/2301.00001". Without ".pdf", no program would open
    // them.
    const lacksExtension = format === "pdf" && !/\.pdf$/i.test(download.filename)
    const path = await moveToDownloads(download.filename + (lacksExtension ? ".pdf" : "")).catch((cause: unknown) => {
      write("research-browser", "failed to save a download", { error: cause }, "warn")
      throw new Error(messageText("local.downloadNotSaved"), { cause })
    })
    end({ status: "completed", receivedBytes: bytes, format, path, filename: basename(path) })
  }

  // Has to be set at once, or Electron shows a dialog to choose a path.
  item.setSavePath(file)
  item.on("updated", (_event, state) => updateProgress(state))
  item.once("done", async (_event, state) => {
    isReceived = true
    try {
      if (state === "completed") await save()
      else end({ status: "failed", error: interruptionMessage() })
    } catch (error) {
      end({ status: "failed", error: error instanceof Error ? error.message : String(error) })
    }
    await remove(file).catch(logFailure("research-browser", "failed to remove a download"))
  })
  if (refusal) stop("failed", refusal)
  else updateProgress()

  return {
    download: download as Readonly<ResearchDownload>,
    cancel: () => stop("cancelled", messageText("local.downloadCancelled"))
  }
}
