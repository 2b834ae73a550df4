// The downloads of a window's tabs.

import type { DownloadItem } from "electron"
import type { ResearchDownloadItem } from "#common/bridge/browser.ts"
import { messageText } from "#common/native/message-text.ts"
import { type ResearchDownload, startDownload } from "#desktop/browser/downloads/download.ts"
import type { DownloadFolders } from "#desktop/browser/downloads/folder.ts"
import { translateLocalMessage } from "#desktop/workbench/translate-local-message.ts"

interface Entry {
  /** All addresses from the link to the file, because links to papers usually redirect. */
  addresses: string[]
  download: Readonly<ResearchDownload>
  cancel(): void
}

const MAX_ENTRIES = 100
const MAX_PARALLEL = 5
const MAX_PER_MINUTE = 30
/** How long a cancelled request is remembered, in case the server still answers. */
const LATE_MS = 5 * 60_000

export function createDownloads(folders: DownloadFolders, onChange: () => void) {
  /** Newest first. */
  let entries: Entry[] = []
  /** Requests that were cancelled before the download started. */
  let cancelledEarly: { address: string; at: number }[] = []

  const findEntry = (address: string, since: number) =>
    entries.find(
      ({ addresses, download }) => download.startedAt >= since && addresses.includes(withoutFragment(address))
    )

  return {
    add(item: DownloadItem, directory: string | undefined) {
      const addresses = [...item.getURLChain(), item.getURL()].map(withoutFragment)
      const cancelled = cancelledEarly.find(
        ({ address, at }) => addresses.includes(address) && Date.now() - at < LATE_MS
      )
      const refusal = downloadAdmissionError(
        entries.map(({ download }) => download),
        Date.now()
      )
      const entry = { addresses, ...startDownload(item, { folders, directory, refusal, onChange }) }
      entries = [entry, ...entries].slice(0, MAX_ENTRIES)
      cancelledEarly = cancelledEarly.filter((request) => request !== cancelled)
      if (cancelled) entry.cancel()
      onChange()
    },

    recent: (): ResearchDownloadItem[] =>
      entries.map(({ download: { id, filename, status, receivedBytes, path, error, format } }) => ({
        id,
        filename,
        state: status === "cancelled" ? "failed" : status,
        receivedBytes,
        path,
        ...(error && { error: translateLocalMessage(error) }),
        ...(format && { format })
      })),

    /** Lets an address be downloaded again after it was cancelled. */
    allow(address: string) {
      cancelledEarly = cancelledEarly.filter((request) => request.address !== withoutFragment(address))
    },

    /** Finds a download by any of its addresses. */
    find: (address: string, since: number): Readonly<ResearchDownload> | undefined =>
      findEntry(address, since)?.download,

    /** Cancels a download, even if it starts later. */
    cancel(address: string, since: number) {
      const entry = findEntry(address, since)
      if (entry) entry.cancel()
      else cancelledEarly.push({ address: withoutFragment(address), at: Date.now() })
    }
  }
}

/** Removes the fragment, which is never sent to servers. */
const withoutFragment = (address: string) => URL.parse(address)?.href.replace(/#.*/s, "") ?? address

/** Returns an error message if there are too many downloads. Failed ones don't count. */
export function downloadAdmissionError(records: Pick<ResearchDownload, "status" | "startedAt">[], now: number) {
  const running = records.filter(({ status }) => status === "downloading")
  const recent = records.filter(
    ({ status, startedAt }) => (status === "completed" || status === "downloading") && startedAt > now - 60_000
  )
  if (running.length < MAX_PARALLEL && recent.length < MAX_PER_MINUTE) return undefined
  return messageText("local.downloadsTooMany", { minute: MAX_PER_MINUTE, once: MAX_PARALLEL })
}
