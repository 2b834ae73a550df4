// The running browser and its targets, which are windows and pages.

import { EventEmitter } from "node:events"
import { join } from "node:path"
import type { Protocol } from "devtools-protocol"
import { getPath, setBrowserVersion, switches } from "#desktop/host/app/program.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import { frameOrigin } from "#desktop/host/browser/frame-files.ts"
import { laneRule } from "#desktop/host/browser/lanes.ts"
import { type BrowserProcess, launch } from "#desktop/host/browser/launch.ts"
import { endLeftoverBrowser } from "#desktop/host/browser/leftover.ts"
import { installAddress, listen } from "#desktop/host/browser/listener.ts"
import { DestroyedError, logFailure, resultWithin } from "#desktop/host/failure.ts"

type Target = Protocol.Target.TargetInfo

class Browser {
  /** Settles when windows can be opened. */
  installed: Promise<void> = Promise.resolve()
  running = false
  userAgent = ""
  #launched: BrowserProcess | undefined
  readonly #unclaimed = new Map<string, Target>()
  readonly #targetEvents = new EventEmitter<{ target: [] }>().setMaxListeners(0)

  get root(): Channel {
    return this.#process.pipe.root
  }

  get ended(): Promise<void> {
    return this.#process.ended
  }

  async start(quit: () => void) {
    const profile = join(getPath("sessionData"), "Browser")
    const [address] = await Promise.all([listen(), endLeftoverBrowser(profile)])
    const rules = [address, laneRule, switches.get("host-resolver-rules") ?? []].flat().join()
    const browserSwitches = new Map(switches).set("host-resolver-rules", rules)
    const port = switches.get("remote-debugging-port")
    if (port) browserSwitches.set("remote-debugging-port", "0")
    // On a busy computer, the browser occasionally crashes before its first answer.
    this.userAgent = await this.#open(profile, browserSwitches).catch((cause) => {
      if (!this.#process.hasCrashed()) throw cause
      return this.#open(profile, browserSwitches)
    })
    setBrowserVersion(this.userAgent.replace("Headless", ""))
    if (port)
      Promise.all([import("#desktop/host/browser/debugging-port.ts"), this.#process.endpoint])
        .then(([{ openDebuggingPort }, endpoint]) => openDebuggingPort(Number(port), endpoint, quit))
        .catch(logFailure("open the debugging port"))
  }

  async #open(profile: string, browserSwitches: Map<string, string>) {
    this.#launched = launch(profile, browserSwitches)
    this.running = true
    const { root } = this
    root.prependListener("ended", () => (this.running = false))
    root.on("Target.targetCreated", ({ targetInfo }) => this.#addTarget(targetInfo))
    root.on(
      "Target.targetInfoChanged",
      ({ targetInfo }) => this.#unclaimed.has(targetInfo.targetId) && this.#addTarget(targetInfo)
    )
    root.on("Target.targetDestroyed", ({ targetId }) => this.#unclaimed.delete(targetId))

    // Auto-attach isn't used, because attaching to a popup while it opens freezes its opener.
    const discovering = root.send("Target.setDiscoverTargets", { discover: true })
    this.installed = this.#installFrame()
    // Avoids an unhandled rejection. The error is reported when a window is opened, which awaits this promise.
    this.installed.catch(() => undefined)
    // The first use of `Response` is slow, so it happens while the program waits for the browser.
    void new Response()
    const [{ userAgent }] = await Promise.all([root.send("Browser.getVersion"), discovering])
    return userAgent
  }

  /** Attaches to the first matching target that isn't claimed yet. Waits until there is one. */
  async claim(isWanted: (target: Target) => boolean): Promise<{ targetId: string; channel: Channel }> {
    const found = Promise.withResolvers<string>()
    const tryToClaim = () => {
      const target = Array.from(this.#unclaimed.values()).find(isWanted)
      if (!target) return
      this.#unclaimed.delete(target.targetId)
      this.#targetEvents.off("target", tryToClaim)
      found.resolve(target.targetId)
    }
    this.#targetEvents.on("target", tryToClaim)
    tryToClaim()
    const targetId = await resultWithin(60_000, found.promise)
    this.#targetEvents.off("target", tryToClaim)
    if (!targetId) throw this.running ? new Error("The browser has not opened the page") : new DestroyedError()
    return { targetId, channel: await this.attach(targetId) }
  }

  attach = (targetId: string) => this.#process.pipe.attach(targetId)
  detach = (channel: Channel) => this.#process.pipe.detach(channel)

  /** Closes the browser, so that it can write its cookies and storage, and kills it if it doesn't end. */
  async stop() {
    if (!this.#launched) return
    const { ended, kill } = this.#launched
    this.root.send("Browser.close").catch(logFailure("close the browser"))
    await resultWithin(10_000, ended)
    kill()
    await ended
  }

  get #process(): BrowserProcess {
    if (!this.#launched) throw new Error("This cannot be used before the app is ready")
    return this.#launched
  }

  #addTarget(target: Target) {
    this.#unclaimed.set(target.targetId, target)
    this.#targetEvents.emit("target")
  }

  async #installFrame() {
    try {
      await this.root.send("PWA.install", { manifestId: frameOrigin, installUrlOrBundleUrl: installAddress })
    } catch (cause) {
      if (cause instanceof DestroyedError) throw cause
      if (String(cause).includes("already installed")) return
      throw new Error(noDeveloperModeMessage, { cause })
    }
  }
}

const noDeveloperModeMessage =
  "This browser does not allow isolated apps in developer mode, which the window is made of. " +
  "Start with DESKTOP_HOST=electron, or name another Chromium in DESKTOP_HOST_BROWSER."

export const browser = new Browser()
