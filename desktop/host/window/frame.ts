// One window of the browser with the frame page in it, which holds the program's pages and draws dialogs over them.

import { EventEmitter, once } from "node:events"
import type { Protocol } from "devtools-protocol"
import { program } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import { frameOrigin } from "#desktop/host/browser/frame-files.ts"
import { Gone, report } from "#desktop/host/failure.ts"
import { hasDisplay } from "#desktop/host/machine.ts"
import type { FrameCalls, FrameNotices, Language, Look } from "#desktop/host/page/contract.ts"
import { centered, screen } from "#desktop/host/window/screen.ts"

type Place = () => { left: number; top: number; width: number; height: number }

/** A window begins minimized, and as nothing minimizes it on a display without a window manager, also off the screen. */
const outOfSight = { background: true, focus: false, windowState: "minimized", left: 30_000, top: 30_000 } as const
/** Tried on X11 only. On Wayland a program can't bring a minimized window back. */
const canHide = process.platform === "linux" && hasDisplay() && !process.env["WAYLAND_DISPLAY"]
/** These are for the user, also in a window that has nothing else to show yet. */
const dialogs = new Set<keyof FrameCalls>(["message", "browse", "menu"])

const frames = new Set<Frame>()
const opening = new Set<Promise<Frame>>()
let lastLanguage = languageOf(navigator.language)

export class Frame extends EventEmitter<FrameNotices & { answered: []; leaving: []; ended: []; vacated: [] }> {
  readonly channel: Channel
  readonly #targetId: string
  readonly #windowId: number
  readonly #place: Place
  readonly #revealed = Promise.withResolvers<void>()
  /** Settles when the user can see the window. */
  readonly revealed = this.#revealed.promise
  isHidden = canHide
  #look: Look = { title: program.name, background: "", scheme: "system", language: lastLanguage }
  /** Where the last context menu was asked for. */
  pointer = { x: 0, y: 0 }

  /** The place is asked for when the window is made, and again when it is revealed. */
  static open(place: Place): Promise<Frame> {
    const frame = Frame.#launch(place).finally(() => opening.delete(frame))
    opening.add(frame)
    return frame
  }

  static async #launch(place: Place = middle): Promise<Frame> {
    await browser.installed
    const { targetId } = await browser.root.send("Target.createTarget", {
      url: frameOrigin,
      newWindow: true,
      ...place(),
      ...(canHide && outOfSight)
    })
    const [channel, { windowId }] = await Promise.all([
      browser.attach(targetId),
      browser.root.send("Browser.getWindowForTarget", { targetId })
    ])
    const frame = new Frame(channel, targetId, windowId, place)
    await Promise.all([frame.#connect(), frame.drawHidden(channel)])
    frames.add(frame)
    return frame
  }

  /** Lends any window for some work; when there is none, one is opened for that time. */
  static async borrow<Value>(work: (frame: Frame) => Promise<Value>): Promise<Value> {
    if (frames.size === 0) await Promise.allSettled(opening)
    const [present] = frames
    if (present) return work(present)
    const frame = await Frame.#launch()
    frames.delete(frame)
    frame.dress({})
    return work(frame).finally(() => frame.close())
  }

  private constructor(channel: Channel, targetId: string, windowId: number, place: Place) {
    super()
    this.setMaxListeners(0)
    this.channel = channel
    this.#targetId = targetId
    this.#windowId = windowId
    this.#place = place
    if (!canHide) this.#revealed.resolve()
    channel.on("Runtime.bindingCalled", ({ payload }) => {
      const [name, ...args]: [string, ...unknown[]] = JSON.parse(payload)
      EventEmitter.prototype.emit.call(this, name, ...args)
    })
    channel.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return
      // The window stays for now, and goes the way of one that the program closes.
      channel.send("Page.handleJavaScriptDialog", { accept: false }).catch(report("keep a window open"))
      this.emit("leaving")
    })
    channel.on("Inspector.targetCrashed", () => {
      console.error("[host] The frame of a window has crashed, so the window is closed.")
      this.close()
    })
    channel.on("ended", () => {
      frames.delete(this)
      this.emit("ended")
    })
  }

  get language(): Language {
    return this.#look.language
  }

  call<Name extends keyof FrameCalls>(name: Name, ...args: Parameters<FrameCalls[Name]>) {
    if (dialogs.has(name)) this.reveal().catch(report("show a window"))
    const expression = `frame.${name}(...${JSON.stringify(args)})`
    const answer = this.channel.evaluate<Awaited<ReturnType<FrameCalls[Name]>>>(expression, { userGesture: true })
    if (dialogs.has(name))
      answer.then(
        () => this.emit("answered"),
        () => "told to the caller"
      )
    return answer
  }

  /** A call whose answer nobody waits for. */
  tell<Name extends keyof FrameCalls>(name: Name, ...args: Parameters<FrameCalls[Name]>): void {
    this.call(name, ...args).catch(report(`${name} in the window frame`))
  }

  dress(change: Partial<Look>) {
    this.#look = { ...this.#look, ...change }
    lastLanguage = this.#look.language
    this.tell("dress", this.#look)
  }

  /** Lets a page draw in a hidden window: the browser does so only for one that it takes to have the focus. */
  async drawHidden(page: Channel) {
    if (!this.isHidden) return
    const pretendFocus = (enabled: boolean) => page.send("Emulation.setFocusEmulationEnabled", { enabled })
    this.revealed.then(() => pretendFocus(false)).catch(report("draw a hidden window"))
    await pretendFocus(true)
  }

  /** Brings the window into sight, for good. */
  async reveal() {
    if (!this.isHidden) return
    this.isHidden = false
    const { left, top, width, height } = this.#place()
    // The protocol can't move a minimized window, but its page can.
    await this.channel
      .evaluate(`resizeTo(${width}, ${height}); moveTo(${left}, ${top})`)
      .catch(report("move a hidden window"))
    await this.setBounds({ windowState: "normal" })
      .then(() => this.setBounds({ left, top, width, height }))
      .finally(this.#revealed.resolve)
  }

  async getBounds(): Promise<Protocol.Browser.Bounds> {
    return (await browser.root.send("Browser.getWindowBounds", { windowId: this.#windowId })).bounds
  }

  setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    return browser.root.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds })
  }

  close() {
    frames.delete(this)
    this.emit("vacated")
    browser.root.send("Target.closeTarget", { targetId: this.#targetId }).catch(report("close a window"))
  }

  async #connect() {
    const ended = new AbortController()
    this.once("ended", () => ended.abort(new Gone()))
    // The page's script may run before the binding is there, or after: whichever comes second says "ready".
    await Promise.all([
      once(this, "ready", { signal: ended.signal }),
      this.channel.send("Runtime.enable"),
      this.channel.send("Page.enable"),
      this.channel.send("Runtime.addBinding", { name: "hostFrame" }),
      this.channel.evaluate(`globalThis.frame && hostFrame('["ready"]')`).catch(report("reach the window frame"))
    ])
  }
}

export function languageOf(tag: string): Language {
  if (!/^zh\b/i.test(tag)) return "en"
  return /-(hant|tw|hk|mo)\b/i.test(tag) ? "zht" : "zh"
}

function middle() {
  const size = { width: 800, height: 600 }
  const { x: left, y: top } = centered(screen.getPrimaryDisplay().workArea, size)
  return { left, top, ...size }
}
