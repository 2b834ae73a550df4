// Joins the updates to this installation and to the end of the app.

import { app, net } from "electron"
import { release } from "#common/release.ts"
import { write } from "#desktop/shell/log/log.ts"
import { connectFeed, type Feed } from "#desktop/shell/update/feed.ts"
import { installationOf, ownAppImage } from "#desktop/shell/update/installation.ts"
import { readManifest } from "#desktop/shell/update/manifest.ts"
import { createDesktopUpdates, type UpdateTarget } from "#desktop/shell/update/updates.ts"

const UPDATE_CHECK_INTERVAL = 4 * 60 * 60 * 1000

/** Where newer versions of this build are. A build of the sources is updated by who has built it. */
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
    if (!automatic || replacesBundle) return readManifest(downloads, (url, init) => net.fetch(url, init))
    feed ??= await connectFeed({ downloads, channel: release.channel, appImage, onProgress: updates.progress })
    return feed.probe()
  }

  const updates = createDesktopUpdates({
    enabled: UPDATER_ENABLED,
    automatic: UPDATER_ENABLED && automatic,
    currentVersion: app.getVersion(),
    probe,
    quit: () => app.quit(),
    onError: (error) => write("update", "quorvel update failed", { error }, "warn")
  })
  updates.subscribe((state) => state.percent === undefined && write("update", "quorvel update state", state))

  return {
    ...updates,
    /** The first check, and from then on one every few hours. */
    start() {
      if (!UPDATER_ENABLED) return
      const timer = setInterval(updates.check, UPDATE_CHECK_INTERVAL).unref()
      app.once("will-quit", () => clearInterval(timer))
      void updates.check()
    },
    /**
     * Leaves the update for the next quit. On Windows its installer would end the app that starts again beside it, with
     * all that the user has begun there.
     */
    holdBack: () => feed?.holdBack(),
    /** Stops the services, and only then replaces what they run from. */
    async finishQuit(stop: () => Promise<unknown>) {
      try {
        await stop()
      } catch (error) {
        feed?.holdBack()
        throw error
      }
      if (updates.getState().status === "ready") await feed?.apply()
    }
  }
}
