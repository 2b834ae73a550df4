// The Electron sessions of the research browser. Each scope has one, with its own cookies.

import { createHash } from "node:crypto"
import { type DownloadItem, type Session, session, type WebContents } from "electron"
import type { Environment } from "#common/product.ts"
import { guardPermissions } from "#desktop/browser/partition/permission.ts"
import { downloadPdfs, logRequestFailures } from "#desktop/browser/partition/requests.ts"

interface Owner {
  acceptDownload(item: DownloadItem, page: WebContents | undefined): void
}

export function createResearchPartitions(ownerOf: (scope: string, page: WebContents | undefined) => Owner | undefined) {
  const partitions = new Map<string, Session>()

  /** Returns the session of a scope. It is persistent, so cookies are kept after a restart. */
  function open(scope: string, environment: Environment) {
    const known = partitions.get(scope)
    if (known) return known
    const digest = createHash("sha256").update(scope).digest("hex").slice(0, 24)
    const partition = session.fromPartition(`persist:quorvel-browser-${environment}-${digest}`)
    guardPermissions(partition)
    downloadPdfs(partition)
    logRequestFailures(partition)
    partition.on("will-download", (event, item, page) => {
      const owner = ownerOf(scope, page)
      if (owner) owner.acceptDownload(item, page)
      else event.preventDefault()
    })
    partitions.set(scope, partition)
    return partition
  }

  /** Deletes the data. The empty folder stays, because Electron keeps it open. */
  async function clear(scope: string, environment: Environment) {
    const partition = open(scope, environment)
    await Promise.all([partition.clearStorageData(), partition.clearCache()])
  }

  return { open, clear }
}
