// One file on its way from a page into the user's folder.

import { randomUUID } from "node:crypto"
import { rm } from "node:fs/promises"
import { basename, join } from "node:path"
import type { DownloadItem } from "electron"
import type { ResearchFormat } from "#common/bridge/browser.ts"
import { downloadDirectory, type DownloadFolders, moveInto } from "#desktop/browser/downloads/folder.ts"
import { inspectDownloadFile, MAX_BYTES, SIZE_ERROR } from "#desktop/browser/downloads/inspect.ts"
import { safeDownloadName } from "#desktop/browser/downloads/name.ts"
import { say } from "#desktop/local/say.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"

export interface ResearchDownload {
  id: string
  /** Where the file was found, after every redirect. */
  url: string
  startedAt: number
  status: "downloading" | "completed" | "failed" | "cancelled"
  filename: string
  /** Empty until the file is there. */
  path: string
  receivedBytes: number
  /** Why there is no file. */
  error?: string
  format?: ResearchFormat
}

const PROGRESS_INTERVAL_MS = 250
const INTERRUPTED = say("downloadInterrupted")

interface DownloadInput {
  folders: DownloadFolders
  /** Of the project. */
  directory: string | undefined
  /** Why the file may not be loaded at all. */
  refusal: string | undefined
  onChange(): void
}

export function startDownload(item: DownloadItem, { folders, directory, refusal, onChange }: DownloadInput) {
  const download: ResearchDownload = {
    id: randomUUID(),
    url: item.getURL(),
    startedAt: Date.now(),
    status: "downloading",
    filename: safeDownloadName(item.getFilename()),
    path: "",
    receivedBytes: 0
  }
  const file = join(folders.scratch, download.id)
  let toldAt = 0
  let isReceived = false

  function end(outcome: Partial<ResearchDownload>) {
    if (download.status !== "downloading") return
    Object.assign(download, outcome)
    onChange()
  }

  /** A file that is there already is only inspected and moved, which takes no time. */
  function stop(status: "failed" | "cancelled", error: string) {
    if (isReceived) return
    end({ status, error })
    item.cancel()
  }

  function progress(state?: "progressing" | "interrupted") {
    // The browser could take it up again, but waits to be told, for ever.
    if (state === "interrupted") return stop("failed", INTERRUPTED)
    download.receivedBytes = item.getReceivedBytes()
    if (Math.max(download.receivedBytes, item.getTotalBytes()) > MAX_BYTES) return stop("failed", SIZE_ERROR)
    if (Date.now() - toldAt < PROGRESS_INTERVAL_MS) return
    toldAt = Date.now()
    onChange()
  }

  const place = async (name: string) => moveInto(await downloadDirectory(directory, folders), name, file)

  async function save() {
    const { bytes, format } = await inspectDownloadFile(download.filename, file, item.getMimeType())
    // Papers are often named by a number alone, as in "/pdf/2301.00001", and no program would open them.
    const isNameless = format === "pdf" && !/\.pdf$/i.test(download.filename)
    const path = await place(download.filename + (isNameless ? ".pdf" : "")).catch((cause: unknown) => {
      write("research-browser", "failed to save a download", { error: cause }, "warn")
      throw new Error(say("downloadNotSaved"), { cause })
    })
    end({ status: "completed", receivedBytes: bytes, format, path, filename: basename(path) })
  }

  // Before anything else: without a path the browser would ask the user for one.
  item.setSavePath(file)
  item.on("updated", (_event, state) => progress(state))
  item.once("done", async (_event, state) => {
    isReceived = true
    try {
      if (state === "completed") await save()
      else end({ status: "failed", error: INTERRUPTED })
    } catch (error) {
      end({ status: "failed", error: error instanceof Error ? error.message : String(error) })
    }
    await rm(file, { force: true }).catch(logFailure("research-browser", "failed to remove a download"))
  })
  if (refusal) stop("failed", refusal)
  else progress()

  return { download: download as Readonly<ResearchDownload>, cancel: () => stop("cancelled", say("downloadCancelled")) }
}
