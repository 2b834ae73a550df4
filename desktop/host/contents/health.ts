// Tells when a page has crashed, hangs or has recovered.

import type { Protocol } from "devtools-protocol"
import { browser } from "../browser/browser.ts"
import { report } from "../failure.ts"
import type { Page } from "./page.ts"

const pingMs = 5000

export class Health {
  state: "responsive" | "unresponsive" | "crashed" = "responsive"
  readonly #page: Page
  #pinged = false
  /** A page answers nothing either while it shows `confirm`, or while a navigation waits for its server. */
  #excused = false

  constructor(page: Page, onCrash: (details: Electron.RenderProcessGoneDetails) => void) {
    this.#page = page
    const { channel, targetId } = page
    const crashed = ({ targetId: id, status, errorCode: exitCode }: Protocol.Target.TargetCrashedEvent) => {
      if (id !== targetId) return
      this.state = "crashed"
      onCrash({ reason: status === "killed" || status === "oom" ? status : "crashed", exitCode })
    }
    browser.root.on("Target.targetCrashed", crashed)
    channel.on("Inspector.targetReloadedAfterCrash", () => (this.state = "responsive"))

    const timer = setInterval(() => this.#check(), pingMs)
    const excuse = (excused: boolean, frameId = targetId) => {
      if (frameId !== targetId) return
      this.#excused = excused
      timer.refresh()
    }
    channel.on("Page.javascriptDialogOpening", () => excuse(true))
    channel.on("Page.javascriptDialogClosed", () => excuse(false))
    channel.on("Page.frameStartedNavigating", ({ frameId }) => excuse(true, frameId))
    channel.on("Page.frameNavigated", ({ frame }) => excuse(false, frame.id))
    channel.on("Page.frameStoppedLoading", ({ frameId }) => excuse(false, frameId))
    channel.on("ended", () => {
      clearInterval(timer)
      browser.root.off("Target.targetCrashed", crashed)
    })
  }

  #check() {
    const { owner, channel } = this.#page
    if (this.state !== "responsive" || owner.listenerCount("unresponsive") === 0) return
    if (this.#pinged) return void (this.#excused || this.#become("unresponsive"))
    this.#pinged = true
    void channel
      .evaluate("0")
      .then(() => this.state === "unresponsive" && this.#become("responsive"), report("ping a page"))
      .finally(() => (this.#pinged = false))
  }

  #become(state: "responsive" | "unresponsive") {
    this.state = state
    this.#page.owner.emit(state)
  }
}
