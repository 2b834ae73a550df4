// Wraps the platform's update client. It reads the feed, downloads updates and verifies their checksums. On Windows and
// macOS it also installs them.

import { once } from "node:events"
import type { AppUpdater, CancellationToken } from "electron-updater"
import { proxyLogin } from "#common/network/proxy.ts"
import { isSecureAddress } from "#common/release.ts"
import { write } from "#desktop/shell/log/log.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { stageAppImageUpdate } from "#desktop/shell/update/app-image.ts"
import type { UpdateTarget } from "#desktop/shell/update/updates.ts"
import { validDesktopVersion } from "#desktop/shell/update/version.ts"

/** On Electron, the client would wait forever on a connection that has died silently, and block all later checks. */
const STALL_TIMEOUT_MS = 2 * 60_000
const MAC_TIMEOUT_MS = 30 * 60_000

interface FeedInput {
  downloads: string
  channel: string
  appImage: string | undefined
  onProgress: (percent: number) => void
}

export type Feed = Awaited<ReturnType<typeof connectFeed>>

export async function connectFeed({ downloads, channel, appImage, onProgress }: FeedInput) {
  // Imported late, because the package has half a megabyte, and builds without a feed don't need it.
  const { autoUpdater: client } = await import("electron-updater")
  let replaceAppImage: (() => Promise<void>) | undefined

  const log = (level: "info" | "warn" | "error") => (message: unknown) =>
    write("update", String(message), undefined, level)
  client.logger = { info: log("info"), warn: log("warn"), error: log("error") }
  client.on("error", ({ message }) => write("update", "quorvel updater error", { message }, "warn"))
  client.on("download-progress", ({ percent }) => onProgress(percent))
  // The client would otherwise follow a redirect to an unencrypted connection, on which the feed and its checksums
  // could be changed.
  client.netSession.webRequest.onBeforeRequest({ urls: ["http://*/*"] }, ({ url }, answer) =>
    answer({ cancel: !isSecureAddress(url) })
  )
  // A refused password isn't sent again before the next check. One that was accepted is remembered by the session.
  let hasSentLogin = false
  // `app` has no event for requests without a page. Without an answer, they would wait forever.
  client.on("login", ({ isProxy, host, port }, answer) => {
    const login = isProxy && !hasSentLogin ? proxyLogin(host, port, process.env) : undefined
    if (!login) return (answer as () => void)()
    hasSentLogin = true
    answer(login.username, login.password)
  })
  client.setFeedURL({ provider: "generic", url: downloads, channel })
  client.channel = channel
  // Setting the channel has switched this on.
  client.allowDowngrade = false
  client.allowPrerelease = false
  client.autoDownload = false
  client.autoInstallOnAppQuit = appImage === undefined
  client.autoRunAppAfterInstall = false

  async function probe(): Promise<UpdateTarget | undefined> {
    hasSentLogin = false
    const checking = client.checkForUpdates()
    if (!(await resolvesWithin(STALL_TIMEOUT_MS, checking))) throw new Error("The update feed does not answer")
    const result = await checking
    if (!result?.isUpdateAvailable) return undefined
    const { version, releaseNotes } = result.updateInfo
    if (!validDesktopVersion(version, true)) throw new Error("Invalid update version")
    const notes = typeof releaseNotes === "string" ? releaseNotes : ""
    return { version, notes, prepare: () => prepare(result.cancellationToken) }
  }

  async function prepare(token: CancellationToken | undefined) {
    if (process.platform === "darwin") return downloadOnMac(client, token)
    const [file] = await download(client, token)
    if (appImage === undefined) return
    if (!file) throw new Error("AppImage update file is missing")
    replaceAppImage = await stageAppImageUpdate(appImage, file)
  }

  return {
    probe,
    /**
     * Replaces the installed AppImage by the staged one. On other systems, the client installs the update itself after
     * the app has quit.
     */
    apply: async () => replaceAppImage?.(),
    postponeInstall: () => void (client.autoInstallOnAppQuit = false)
  }
}

async function download(client: AppUpdater, token: CancellationToken | undefined) {
  const stalled = Promise.withResolvers<never>()
  const stallTimer = setTimeout(() => {
    token?.cancel()
    stalled.reject(new Error("The download has stalled"))
  }, STALL_TIMEOUT_MS)
  const resetStallTimer = () => void stallTimer.refresh()
  client.on("download-progress", resetStallTimer)
  try {
    return await Promise.race([client.downloadUpdate(token), stalled.promise])
  } finally {
    clearTimeout(stallTimer)
    client.off("download-progress", resetStallTimer)
  }
}

/** On macOS, the system takes over the update, and is ready only some time after the download. */
async function downloadOnMac(client: AppUpdater, token: CancellationToken | undefined) {
  const { autoUpdater: system } = await import("electron")
  const controller = new AbortController()
  const signal = AbortSignal.any([controller.signal, AbortSignal.timeout(MAC_TIMEOUT_MS)])
  try {
    await Promise.all([download(client, token), once(system, "update-downloaded", { signal })])
  } finally {
    controller.abort()
  }
}
