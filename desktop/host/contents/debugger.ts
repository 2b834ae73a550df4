import { EventEmitter } from "node:events"
import { browser } from "#desktop/host/browser/browser.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import type { Page } from "#desktop/host/contents/page.ts"
import { createEvent, type Like } from "#desktop/host/electron-like.ts"
import { logFailure, resultWithin } from "#desktop/host/failure.ts"

/** A page that hangs reports nothing. */
const reportTimeoutMs = 1000

/** Gives the program its own protocol session, so that it can't interfere with the one that this layer uses. */
export class Debugger extends EventEmitter implements Like<Electron.Debugger> {
  readonly #page: () => Promise<Page>
  readonly #whenStarted: Promise<unknown>
  #session: Promise<Channel> | undefined
  /** Whether the program makes the page believe that it has the focus, so that the page can't tell. */
  emulatesFocus = false

  constructor(page: () => Promise<Page>, whenStarted: Promise<unknown>) {
    super()
    this.#page = page
    this.#whenStarted = whenStarted
  }

  isAttached() {
    return this.#session !== undefined
  }

  attach() {
    if (this.#session) throw new Error("Debugger is already attached to the target")
    const session = (this.#session = this.#page().then((page) => browser.attach(page.targetId)))
    session.then((channel) => {
      channel.on("message", (method, params) => this.emit("message", createEvent(), method, params, ""))
      channel.on("ended", () => this.#session === session && this.detach())
    }, logFailure("attach the debugger"))
  }

  detach() {
    if (!this.#session) return
    this.#session.then((channel) => browser.detach(channel)).catch(logFailure("detach the debugger"))
    this.#session = undefined
    this.emulatesFocus = false
    this.emit("detach", createEvent(), "target closed")
  }

  async sendCommand(method: string, params?: Record<string, unknown>) {
    if (!this.#session) throw new Error("No target available")
    const isEmulation = method === "Emulation.setFocusEmulationEnabled"
    if (isEmulation) this.emulatesFocus = true
    const channel = await this.#session
    // In Electron, the process that answers is only created with the page's first navigation.
    await this.#whenStarted
    const answer = await channel.sendAny(method, params)
    const page = await this.#page()
    if (isEmulation) {
      this.emulatesFocus = params?.["enabled"] === true
      // The page hasn't reported what has happened to its focus meanwhile.
      page.frame.emit("changed")
    }
    // Electron emits "input-event" before it answers. Here, the page reports it, unless the press has closed the page.
    if (params?.["type"] === "mousePressed")
      await resultWithin(
        reportTimeoutMs,
        page.evaluateIn("watch", "").catch(() => undefined)
      )
    return answer
  }
}
