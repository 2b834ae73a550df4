import type { Accessor } from "solid-js"
import type { FilePart } from "#common/records/message.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { downloadAddress } from "#renderer/platform/download.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { type ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import { pathFromServer } from "#renderer/sync/server/path.ts"

/**
 * Shows an attachment in the file manager, downloads it, or opens it in the browser. Refuses other addresses, such as
 * scripts. A large file has no URL until `loadURL` has loaded its content.
 */
export function useAttachmentOpener(server: Accessor<ServerConnection>, loadURL: (file: FilePart) => Promise<string>) {
  const platform = usePlatform()
  const { t } = useLanguage()
  const report = useRequestFailure()

  const reveal = (path: string) => platform.revealPath?.(path).catch(logFailure(`reveal ${path}`))

  async function open(attachment: FilePart) {
    const namedPath = localPathOf(attachment)
    const path = namedPath && pathFromServer(server(), namedPath)
    if (path && (await reveal(path))) return
    const url = attachment.url || (await loadURL(attachment))
    const scheme = URL.parse(url)?.protocol
    const name = getFilename(attachment.filename ?? "") || "attachment"
    if (scheme === "data:" || scheme === "blob:") return downloadAddress(url, name)
    // Browsers don't download from another origin but navigate to it, so such a link is opened outside.
    if (scheme === "http:" || scheme === "https:") return platform.openExternal(url)
    showToast({ variant: "error", title: t("session.attachment.failed"), description: reasonFor(path, namedPath) })
  }

  function reasonFor(path: string | undefined, namedPath: string | undefined) {
    if (path) return t("session.attachment.notFound", { path })
    if (!namedPath) return t("session.attachment.refused")
    return t("session.attachment.elsewhere", { computer: serverName(server()), path: namedPath })
  }

  return (attachment: FilePart) => void open(attachment).catch(report)
}

/** `filename` may be a full path. For a project file it is only the last segment, and the path is in the URL. */
function localPathOf({ url, filename = "" }: FilePart) {
  if (/^(\/|\\\\|[a-z]:[/\\])/i.test(filename)) return filename
  const address = URL.parse(url)
  if (address?.protocol !== "file:") return undefined
  const path = address.pathname.replace(/(%[0-9a-f]{2})+/gi, decodeBytes)
  return address.host ? `//${address.host}${path}` : path.replace(/^\/(?=[a-z]:)/i, "")
}

/** Like `decodeURIComponent`, but never throws. */
const decodeBytes = (escaped: string) =>
  new TextDecoder().decode(Uint8Array.from(escaped.split("%").slice(1), (byte) => parseInt(byte, 16)))
