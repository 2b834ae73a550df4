// Connects the update check to this installation and to the quitting of the app.

import { app, net } from "electron"
import { proxyFor } from "#common/network/proxy.ts"
import { release } from "#common/release.ts"
import { write } from "#desktop/shell/log/log.ts"
import { connectFeed, type Feed } from "#desktop/shell/update/feed.ts"
import { installationOf, ownAppImage } from "#desktop/shell/update/installation.ts"
import { readManifest } from "#desktop/shell/update/manifest.ts"
import { createDesktopUpdates, type UpdateTarget } from "#desktop/shell/update/updates.ts"
import { askBeforeInterrupting } from "#desktop/shell/window/running-answer.ts"

const UPDATE_CHECK_INTERVAL = 4 * 60 * 60 * 1000

/** Unlike Node's `fetch`, `net.fetch` can't send a password to the proxy. */
const fetchThroughProxy: typeof net.fetch = (url, init) =>
  URL.parse(proxyFor("https", process.env))?.username ? fetch(url, init) : net.fetch(url, init)

/** Undefined for builds from the sources, which have no updates. */
const downloads = app.isPackaged ? release?.downloads : undefined
export const UPDATER_ENABLED = downloads !== undefined

export function setupAutoUpdater() {
  const appImage = ownAppImage()
  const { automatic, replacesBundle } = installationOf({
    platform: process.platform,
    appImage,
    environment: process.env,
    isStoreBuild: process.windowsStore || process.mas,
    hasBundleUpdater: release?.macBundleUpdater ?? false
  })
  let feed: Feed | undefined

  async function probe(): Promise<UpdateTarget | undefined> {
    if (!downloads || !release) return undefined
    if (!automatic || replacesBundle) return readManifest(downloads, fetchThroughProxy)
    feed ??= await connectFeed({ downloads, channel: release.channel, appImage, onProgress: updates.setProgress })
    return feed.probe()
  }

  const updates = createDesktopUpdates({
    enabled: UPDATER_ENABLED,
    automatic: UPDATER_ENABLED && automatic,
    currentVersion: app.getVersion(),
    probe,
    quit: () => askBeforeInterrupting("quit", () => app.quit()),
    onError: (error) => write("update", "quorvel update failed", { error }, "warn")
  })
  updates.subscribe((state) => state.percent === undefined && write("update", "quorvel update state", state))

  return {
    ...updates,
    /** Checks now, and then every few hours. */
    start() {
      if (!UPDATER_ENABLED) return
      const timer = setInterval(updates.check, UPDATE_CHECK_INTERVAL).unref()
      app.once("will-quit", () => clearInterval(timer))
      void updates.check()
    },
    /**
     * Postpones the update to the next quit. On Windows, the installer would otherwise end the relaunched app, together
     * with everything that the user has started there.
     */
    postponeInstall: () => feed?.postponeInstall(),
    /** Stops the services, and only then replaces the files that they run from. */
    async finishQuit(stop: () => Promise<unknown>) {
      try {
        await stop()
      } catch (error) {
        feed?.postponeInstall()
        throw error
      }
      if (updates.getState().status === "ready") await feed?.apply()
    }
  }
}
