// A window of the browser. It contains the frame page, which holds the program's pages and draws dialogs over them.

import { EventEmitter, once } from "node:events"
import { setTimeout as sleep } from "node:timers/promises"
import type { Protocol } from "devtools-protocol"
import { program } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import { frameOrigin } from "#desktop/host/browser/frame-files.ts"
import { DestroyedError, logFailure } from "#desktop/host/failure.ts"
import { hasDisplay } from "#desktop/host/machine.ts"
import type { FrameCalls, FrameNotices, Language, Look } from "#desktop/host/page/contract.ts"
import { centeredPosition, screen } from "#desktop/host/window/screen.ts"

type GetBounds = () => { left: number; top: number; width: number; height: number }

/**
 * A new window is minimized until it has drawn something. Without a window manager, nothing minimizes it, so it is also
 * placed off the screen.
 */
const hiddenBounds = { background: true, focus: false, windowState: "minimized", left: 30_000, top: 30_000 } as const
/** Only tested on X11. On Wayland, a program can't restore a minimized window. */
const canHide = process.platform === "linux" && hasDisplay() && !process.env["WAYLAND_DISPLAY"]
const maxShadowMs = 500
/** Calls that need the user, so they show the window even if its page hasn't drawn anything yet. */
const dialogCalls = new Set<keyof FrameCalls>(["message", "browse", "menu"])

const frames = new Set<Frame>()
const openingFrames = new Set<Promise<Frame>>()
let lastLanguage = languageOf(navigator.language)

type FrameEvents = FrameNotices & {
  answered: []
  leaving: []
  ended: []
  vacated: []
  /** Emitted when a page enters or leaves the full screen. */
  fullScreen: [isEntered: boolean]
}

export class Frame extends EventEmitter<FrameEvents> {
  readonly channel: Channel
  readonly targetId: string
  readonly #windowId: number
  readonly #getBounds: GetBounds
  readonly #revealed = Promise.withResolvers<void>()
  /** Settles when the window is visible. */
  readonly revealed = this.#revealed.promise
  isHidden = canHide
  #look: Look = { title: program.name, background: "", scheme: "system", language: lastLanguage }
  /** The position of the last right click. */
  pointer = { x: 0, y: 0 }

  /** Opens a window. `getBounds` is called when it is created, and again when it is shown. */
  static open(getBounds: GetBounds): Promise<Frame> {
    const frame = Frame.#launch(getBounds).finally(() => openingFrames.delete(frame))
    openingFrames.add(frame)
    return frame
  }

  static async #launch(getBounds: GetBounds = centeredBounds): Promise<Frame> {
    await browser.installed
    const { targetId } = await browser.root.send("Target.createTarget", {
      url: frameOrigin,
      newWindow: true,
      ...getBounds(),
      ...(canHide && hiddenBounds)
    })
    const [channel, { windowId }] = await Promise.all([
      browser.attach(targetId),
      browser.root.send("Browser.getWindowForTarget", { targetId })
    ])
    const frame = new Frame(channel, targetId, windowId, getBounds)
    await Promise.all([frame.#connect(), frame.drawHidden(channel)])
    frames.add(frame)
    return frame
  }

  /** Runs work in any open window. If there is none, opens a temporary one. */
  static async withAny<Value>(work: (frame: Frame) => Promise<Value>): Promise<Value> {
    if (frames.size === 0) await Promise.allSettled(openingFrames)
    const [openFrame] = frames
    if (openFrame) return work(openFrame)
    const frame = await Frame.#launch()
    frames.delete(frame)
    frame.changeLook({})
    return work(frame).finally(() => frame.close())
  }

  private constructor(channel: Channel, targetId: string, windowId: number, getBounds: GetBounds) {
    super()
    this.setMaxListeners(0)
    this.channel = channel
    this.targetId = targetId
    this.#windowId = windowId
    this.#getBounds = getBounds
    if (!canHide) this.#revealed.resolve()
    channel.on("Runtime.bindingCalled", ({ payload }) => {
      const [name, ...args]: [string, ...unknown[]] = JSON.parse(payload)
      EventEmitter.prototype.emit.call(this, name, ...args)
    })
    channel.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return
      // The window stays open, and is closed in the same way as by the program.
      channel.send("Page.handleJavaScriptDialog", { accept: false }).catch(logFailure("keep a window open"))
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
    if (dialogCalls.has(name)) this.reveal().catch(logFailure("show a window"))
    const expression = `frame.${name}(...${JSON.stringify(args)})`
    const answer = this.channel.evaluate<Awaited<ReturnType<FrameCalls[Name]>>>(expression, { userGesture: true })
    if (dialogCalls.has(name))
      answer.then(
        () => this.emit("answered"),
        () => undefined // The caller handles the error.
      )
    return answer
  }

  /** Calls a function without waiting for its result. */
  send<Name extends keyof FrameCalls>(name: Name, ...args: Parameters<FrameCalls[Name]>): void {
    this.call(name, ...args).catch(logFailure(`${name} in the window frame`))
  }

  changeLook(change: Partial<Look>) {
    this.#look = { ...this.#look, ...change }
    lastLanguage = this.#look.language
    this.send("dress", this.#look)
  }

  /** Lets a page draw in a hidden window. The browser only does that if it believes that the window has the focus. */
  async drawHidden(page: Channel) {
    if (!this.isHidden) return
    const pretendFocus = (enabled: boolean) => page.send("Emulation.setFocusEmulationEnabled", { enabled })
    this.revealed.then(() => pretendFocus(false)).catch(logFailure("draw a hidden window"))
    await pretendFocus(true)
  }

  /** Shows the window for the first time. */
  async reveal() {
    if (!this.isHidden) return
    this.isHidden = false
    const { left, top, width, height } = this.#getBounds()
    try {
      const hidden = await this.getBounds()
      // The protocol can't move a minimized window, but its own page can.
      await this.channel.evaluate(`moveTo(${left}, ${top})`).catch(logFailure("move a hidden window"))
      await this.setBounds({ windowState: "normal" })
      // KWin takes the shadow off a minimized window, and adds it again a little later. A size that is set before would
      // grow by the shadow.
      if (hidden.width! < width) await this.#waitForOtherWidth(hidden.width)
      await this.setBounds({ left, top, width, height })
    } finally {
      this.#revealed.resolve()
    }
  }

  async #waitForOtherWidth(width: number | undefined) {
    const end = performance.now() + maxShadowMs
    while (performance.now() < end && (await this.getBounds()).width === width) await sleep(10)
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
    browser.root.send("Target.closeTarget", { targetId: this.targetId }).catch(logFailure("close a window"))
  }

  async #connect() {
    const ended = new AbortController()
    this.once("ended", () => ended.abort(new DestroyedError()))
    // The page's script may run before or after the binding is created. Whichever comes second reports "ready".
    await Promise.all([
      once(this, "ready", { signal: ended.signal }),
      this.channel.send("Runtime.enable"),
      this.channel.send("Page.enable"),
      this.channel.send("Runtime.addBinding", { name: "hostFrame" }),
      this.channel.evaluate(`globalThis.frame && hostFrame('["ready"]')`).catch(logFailure("reach the window frame"))
    ])
  }
}

export function languageOf(tag: string): Language {
  if (!/^zh\b/i.test(tag)) return "en"
  return /-(hant|tw|hk|mo)\b/i.test(tag) ? "zht" : "zh"
}

function centeredBounds() {
  const size = { width: 800, height: 600 }
  const { x: left, y: top } = centeredPosition(screen.getPrimaryDisplay().workArea, size)
  return { left, top, ...size }
}
