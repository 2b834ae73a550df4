// Detects when a page has crashed, hangs or responds again.

import type { Protocol } from "devtools-protocol"
import { browser } from "#desktop/host/browser/browser.ts"
import type { Page } from "#desktop/host/contents/page.ts"
import { logFailure, resultWithin } from "#desktop/host/failure.ts"

const pingMs = 5000
/** Electron also waits fifteen seconds. On a busy computer, a large file may block a page for more than five. */
const MAX_MISSES = 3
const PIPE_LIMIT_MS = 1000

export class Health {
  state: "responsive" | "unresponsive" | "crashed" = "responsive"
  readonly #page: Page
  /** The current ping, until it is answered. */
  #ping: { misses: number } | undefined
  /** Whether the page is expected not to answer, because it shows a dialog or a navigation waits for its server. */
  #expectsNoAnswer = false

  constructor(page: Page, onCrash: (details: Electron.RenderProcessGoneDetails) => void) {
    this.#page = page
    const { channel, targetId } = page
    const handleCrash = ({ targetId: id, status, errorCode: exitCode }: Protocol.Target.TargetCrashedEvent) => {
      if (id !== targetId) return
      this.state = "crashed"
      onCrash({ reason: status === "killed" || status === "oom" ? status : "crashed", exitCode })
    }
    browser.root.on("Target.targetCrashed", handleCrash)
    channel.on("Inspector.targetReloadedAfterCrash", () => (this.state = "responsive"))

    const timer = setInterval(() => this.#check(), pingMs)
    const setExpectsNoAnswer = (expectsNoAnswer: boolean, frameId = targetId) => {
      if (frameId !== targetId) return
      this.#expectsNoAnswer = expectsNoAnswer
      timer.refresh()
    }
    channel.on("Page.javascriptDialogOpening", () => setExpectsNoAnswer(true))
    channel.on("Page.javascriptDialogClosed", () => setExpectsNoAnswer(false))
    channel.on("Page.frameStartedNavigating", ({ frameId }) => setExpectsNoAnswer(true, frameId))
    channel.on("Page.frameNavigated", ({ frame }) => setExpectsNoAnswer(false, frame.id))
    channel.on("Page.frameStoppedLoading", ({ frameId }) => setExpectsNoAnswer(false, frameId))
    channel.on("ended", () => {
      clearInterval(timer)
      browser.root.off("Target.targetCrashed", handleCrash)
    })
  }

  #check() {
    const { owner, channel } = this.#page
    if (this.state !== "responsive" || owner.listenerCount("unresponsive") === 0) return
    if (this.#ping) {
      if (++this.#ping.misses >= MAX_MISSES) void this.#checkUnresponsive(this.#ping).catch(logFailure("watch a page"))
      return
    }
    const ping = (this.#ping = { misses: 0 })
    void channel
      .evaluate("0")
      .then(() => this.state === "unresponsive" && this.#setState("responsive"), logFailure("ping a page"))
      .finally(() => this.#ping === ping && (this.#ping = undefined))
  }

  /**
   * Marks the page as unresponsive, unless a large message on the pipe delays the ping or its answer. In that case the
   * browser itself, which never hangs, also answers late.
   */
  async #checkUnresponsive(ping: object) {
    const isPipeFree = await resultWithin(PIPE_LIMIT_MS, browser.root.send("Browser.getVersion"))
    if (isPipeFree && this.#ping === ping && !this.#expectsNoAnswer && this.state === "responsive")
      this.#setState("unresponsive")
  }

  #setState(state: "responsive" | "unresponsive") {
    this.state = state
    this.#page.owner.emit(state)
  }
}
