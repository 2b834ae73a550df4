// Exports a whole session as a JSON file.

import type { Session } from "#common/records/session.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { downloadBlob } from "#renderer/platform/download.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type DirectorySDK, useSDK } from "#renderer/sync/sdk.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { sessionNotFoundError } from "#renderer/sync/session/error.ts"

/** The returned function never rejects. It shows the result as a toast. */
export function useSessionExport() {
  const sdk = useSDK()
  const { t } = useLanguage()
  return async (sessionID: string) => {
    try {
      const record = await fetchSessionExport({ sessionID, client: sdk().client })
      const filename = sessionExportFilename(record.info)
      // The file dialog opens after this, and the user can still cancel.
      downloadSessionExport(filename, record)
      const description = t("toast.session.export.success.description", { filename })
      showToast({ variant: "success", title: t("toast.session.export.success.title"), description })
    } catch (error) {
      const description = formatServerError(error, t, t("toast.session.export.failed.description"))
      showToast({ variant: "error", title: t("toast.session.export.failed.title"), description })
    }
  }
}

/** Loads all messages from the server, because the page has only the latest ones. */
async function fetchSessionExport({ sessionID, client }: { sessionID: string; client: DirectorySDK["client"] }) {
  const [info, messages] = await Promise.all([
    client.session.get({ sessionID }),
    client.session.messages({ sessionID })
  ])
  if (!info.data) throw sessionNotFoundError(sessionID)
  if (!messages.data) throw new Error(`Failed to load messages for session: ${sessionID}`)
  return { info: info.data, messages: messages.data }
}

const downloadSessionExport = (filename: string, value: unknown) =>
  downloadBlob(new Blob([JSON.stringify(value, null, 2)], { type: "application/json" }), filename)

/**
 * Builds a file name from the title, without invalid characters. 60 characters always fit into the limit of 255 bytes.
 */
export function sessionExportFilename({ id, title }: Pick<Session, "id" | "title">) {
  const name = Array.from(title.replace(/[\p{Cc}\s/\\:*?"<>|]+/gu, " ").replace(/^[. ]+/, ""))
  return `${name.slice(0, 60).join("").trim() || id}.json`
}
