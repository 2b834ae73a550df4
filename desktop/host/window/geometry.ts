// The position, size and state of a window. Electron's functions return immediately, but the browser needs time. So
// they return the requested values until the browser has applied them.

import { EventEmitter } from "node:events"
import type { Protocol } from "devtools-protocol"
import type { Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { Frame } from "#desktop/host/window/frame.ts"
import { centeredPosition, screen } from "#desktop/host/window/screen.ts"

type State = Protocol.Browser.WindowState

const stateEvents: Partial<Record<State, { enter: string; leave: string }>> = {
  maximized: { enter: "maximize", leave: "unmaximize" },
  minimized: { enter: "minimize", leave: "restore" },
  fullscreen: { enter: "enter-full-screen", leave: "leave-full-screen" }
}

export class Geometry extends EventEmitter implements Like<Electron.BaseWindow> {
  resizable = true
  maximizable = true
  protected readonly frame: Promise<Frame>
  /** Where the window is: as requested while changes are pending, and then as the browser has reported it. */
  #bounds: Electron.Rectangle
  #normalBounds: Electron.Rectangle
  #state: State = "normal"
  #minimum: Electron.Size
  /** The size of the title bar and the borders. */
  #border: Electron.Size = { width: 0, height: 0 }
  /** The state that the last event has announced. */
  #announcedState: State = "normal"
  #changes: Promise<unknown> = Promise.resolve()
  #pendingChanges = 0

  constructor(options: Electron.BaseWindowConstructorOptions) {
    super()
    const { width = 800, height = 600, minWidth = 0, minHeight = 0 } = options
    const middle = centeredPosition(screen.getPrimaryDisplay().workArea, { width, height })
    this.#minimum = { width: minWidth, height: minHeight }
    this.#bounds = this.#normalBounds = { x: options.x ?? middle.x, y: options.y ?? middle.y, width, height }
    this.frame = Frame.open(this.#getRequestedBounds)
    // All changes of the window wait until it is visible.
    this.#queueChange((frame) => frame.revealed)
    this.setBounds({})
    if (options.fullscreen) this.setFullScreen(true)
  }

  getBounds = () => ({ ...this.#bounds })
  getNormalBounds = () => ({ ...this.#normalBounds })
  getPosition = () => [this.#bounds.x, this.#bounds.y]
  getSize = () => [this.#bounds.width, this.#bounds.height]
  getMinimumSize = () => [this.#minimum.width, this.#minimum.height]
  setPosition = (x: number, y: number) => this.setBounds({ x, y })
  setSize = (width: number, height: number) => this.setBounds({ width, height })
  setMinimumSize = (width: number, height: number) => void (this.#minimum = { width, height })
  center = () => this.setBounds(centeredPosition(screen.getDisplayMatching(this.#bounds).workArea, this.#bounds))

  isResizable = () => this.resizable
  isMaximizable = () => this.maximizable
  setResizable = (on: boolean) => void (this.resizable = on)
  setMaximizable = (on: boolean) => void (this.maximizable = on)

  isNormal = () => this.#state === "normal"
  isMaximized = () => this.#state === "maximized"
  isMinimized = () => this.#state === "minimized"
  isFullScreen = () => this.#state === "fullscreen"
  maximize = () => this.#enter("maximized")
  unmaximize = () => this.#leave("maximized")
  minimize = () => this.#enter("minimized")
  restore = () => this.#leave("minimized")
  setFullScreen = (on: boolean) => (on ? this.#enter("fullscreen") : this.#leave("fullscreen"))

  getContentBounds() {
    const { x, y, width, height } = this.#bounds
    return { x, y: y + this.#border.height, width: width - this.#border.width, height: height - this.#border.height }
  }

  getContentSize() {
    const { width, height } = this.getContentBounds()
    return [width, height]
  }

  setBounds(change: Partial<Electron.Rectangle>) {
    const { x, y, ...size } = { ...this.#normalBounds, ...change }
    const width = Math.max(size.width, this.#minimum.width)
    const height = Math.max(size.height, this.#minimum.height)
    this.#bounds = this.#normalBounds = { x, y, width, height }
    this.#state = "normal"
    this.#change(this.#getRequestedBounds)
  }

  /** Reads what the user has changed. The browser reports a new size, but not a new position. */
  protected async readGeometry(contentSize?: Electron.Size) {
    const {
      left: x = 0,
      top: y = 0,
      width = 0,
      height = 0,
      windowState = "normal"
    } = await (await this.frame).getBounds()
    if (this.#pendingChanges > 0) return
    const before = this.#bounds
    this.#bounds = { x, y, width, height }
    this.#state = windowState
    if (windowState === "normal") this.#normalBounds = this.#bounds
    if (contentSize) this.#border = { width: width - contentSize.width, height: height - contentSize.height }

    const previousState = this.#announcedState
    this.#announcedState = windowState
    const events =
      previousState === windowState ? [] : [stateEvents[previousState]?.leave, stateEvents[windowState]?.enter]
    if (x !== before.x || y !== before.y) events.push("move", "moved")
    for (const name of events) if (name) this.emit(name)
  }

  readonly #getRequestedBounds = () => {
    const { x: left, y: top, width, height } = this.#normalBounds
    return { left, top, width, height }
  }

  #enter(state: State) {
    this.#state = state
    this.#change(() => ({ windowState: state }))
  }

  #leave(state: State) {
    if (this.#state === state) this.#enter("normal")
  }

  #change(bounds: () => Protocol.Browser.Bounds) {
    this.#queueChange(async (frame) => {
      // The browser can't change directly between the maximized, minimized and fullscreen states.
      await frame.setBounds({ windowState: "normal" })
      await frame.setBounds(bounds())
    })
  }

  #queueChange(change: (frame: Frame) => Promise<void>) {
    this.#pendingChanges++
    this.#changes = this.#changes
      .then(async () => change(await this.frame))
      .catch(logFailure("move a window"))
      .then(async () => {
        if (--this.#pendingChanges === 0) (await this.frame).emit("changed")
      })
      .catch(logFailure("read a window's place"))
  }
}
