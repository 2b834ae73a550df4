// The files that the tabs of one window have loaded.

import type { DownloadItem } from "electron"
import type { ResearchDownloadItem } from "#common/bridge/browser.ts"
import { downloadAdmissionError } from "#desktop/browser/downloads/admission.ts"
import { type ResearchDownload, startDownload } from "#desktop/browser/downloads/download.ts"
import type { DownloadFolders } from "#desktop/browser/downloads/folder.ts"
import { translateLocal } from "#desktop/workbench/local-words.ts"

interface Entry {
  /** From the link to the file, since a paper's link nearly always leads on. */
  addresses: string[]
  download: Readonly<ResearchDownload>
  cancel(): void
}

const MAX_ENTRIES = 100
/** How long a server may take to answer a request that was given up. */
const LATE_MS = 5 * 60_000

export function createDownloads(folders: DownloadFolders, onChange: () => void) {
  /** The newest first. */
  let entries: Entry[] = []
  /** Cancelled before they had begun. */
  let givenUp: { address: string; at: number }[] = []

  const lookUp = (address: string, since: number) =>
    entries.find(({ addresses, download }) => download.startedAt >= since && addresses.includes(bare(address)))

  return {
    take(item: DownloadItem, directory: string | undefined) {
      const addresses = [...item.getURLChain(), item.getURL()].map(bare)
      const late = givenUp.find(({ address, at }) => addresses.includes(address) && Date.now() - at < LATE_MS)
      const refusal = downloadAdmissionError(
        entries.map(({ download }) => download),
        Date.now()
      )
      const entry = { addresses, ...startDownload(item, { folders, directory, refusal, onChange }) }
      entries = [entry, ...entries].slice(0, MAX_ENTRIES)
      givenUp = givenUp.filter((given) => given !== late)
      if (late) entry.cancel()
      onChange()
    },

    recent: (): ResearchDownloadItem[] =>
      entries.map(({ download: { id, filename, status, receivedBytes, path, error, format } }) => ({
        id,
        filename,
        state: status === "cancelled" ? "failed" : status,
        receivedBytes,
        path,
        ...(error && { error: translateLocal(error) }),
        ...(format && { format })
      })),

    /** By any address on its way. Times are in milliseconds. */
    find(address: string, since: number): Readonly<ResearchDownload> | undefined {
      // Whoever looks for a newer attempt wants it, though an older one was given up.
      givenUp = givenUp.filter((given) => given.address !== bare(address) || given.at >= since)
      return lookUp(address, since)?.download
    },

    /** Also a download that begins only after this. */
    cancel(address: string, since: number) {
      const entry = lookUp(address, since)
      if (entry) entry.cancel()
      else givenUp.push({ address: bare(address), at: Date.now() })
    }
  }
}

/** Without the fragment, which a server never sees. */
const bare = (address: string) => URL.parse(address)?.href.replace(/#.*/s, "") ?? address
