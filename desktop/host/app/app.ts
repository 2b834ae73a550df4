/*
 * Provides the app object of an Electron-like host: it relays events of windows and web contents,
 * starts the browser and ends the program in a fixed order. Starting sets the ready flag, which
 * other host functions check, and then announces it through a promise and events. Quitting asks
 * the listeners and the windows first and may be called off, whereas exiting can't be stopped once
 * begun. Both share one phase, which keeps a second quit or exit from running alongside the first.
 * The instance lock and the planned relaunches are handled last, after the browser has stopped.
 */
import { spawn } from "node:child_process"
import { EventEmitter } from "node:events"
import { existsSync } from "node:fs"
import type { Server } from "node:net"
import { join } from "node:path"
import { endProcess } from "#common/node/end-process.ts"
import { lockInstance } from "#desktop/host/app/instance.ts"
import { commandLine, getPath, program, requireReady, setPath } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import { closeRegistration } from "#desktop/host/browser/scheme.ts"
import { contentsEvents, webContents } from "#desktop/host/contents/contents.ts"
import { createEvent, emitAndCheckPrevented, type Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { watchDownloads } from "#desktop/host/session/download.ts"
import { waitForErrorBoxes } from "#desktop/host/system/dialog/dialog.ts"
import { readDisplays } from "#desktop/host/window/screen.ts"
import { BrowserWindow, windowEvents } from "#desktop/host/window/window.ts"

class App extends EventEmitter implements Like<Electron.App, "commandLine"> {
  /** True if a folder of resources is configured, as in an installed app. */
  readonly isPackaged = process.env["DESKTOP_HOST_RESOURCES"] !== undefined
  readonly commandLine = commandLine
  readonly setPath = setPath
  readonly #ready = Promise.withResolvers<void>()
  /**
   * Goes from "running" to "closing windows" in quit(), and back if a window or a listener
   * objects. "exiting" is final.
   */
  #phase: "running" | "closing windows" | "exiting" = "running"
  #lock: Server | undefined
  readonly #relaunches: (() => void)[] = []

  constructor() {
    super()
    contentsEvents.on("created", (contents) => {
      // Passes on the original event instead of a new one, so that a listener on the app can
      // prevent the default for the contents that emitted it.
      contents.on("login", (event, ...args) => this.emit("login", event, contents, ...args))
      this.emit("web-contents-created", createEvent(), contents)
    })
    contentsEvents.on("crashed", (...args) => this.emit("render-process-gone", createEvent(), ...args))
    windowEvents.on("created", (window) => this.emit("browser-window-created", createEvent(), window))
    windowEvents.on("focus", (window) => this.emit("browser-window-focus", createEvent(), window))
    windowEvents.on("blur", (window) => this.emit("browser-window-blur", createEvent(), window))
    windowEvents.on("all-closed", () => {
      // emit() returns false if nobody listens, and then the program quits by default. The phase
      // is checked because windows that close during quit() would otherwise start the same process
      // again.
      if (this.#phase === "running" && !this.emit("window-all-closed")) this.quit()
    })
  }

  /** Starts the browser. Called when the main module has run to its end. */
  async start() {
    // The main module may already have quit or exited while it ran, and then the browser must not
    // be started.
    if (this.#phase !== "running") return
    closeRegistration()
    await browser.start(() => this.quit())
    await Promise.all([readDisplays(), watchDownloads(webContents.findByFrame)])
    // If the browser has crashed or was ended from outside, the program quits in the usual order.
    void browser.ended.then(() => this.quit())
    // Checked again, because quit() or exit() may have been called during the awaits above. The
    // app then doesn't become ready.
    if (this.#phase !== "running") return
    // The flag comes first, since listeners may call functions that use requireReady. Listeners of
    // "ready" run before the callbacks of whenReady(), because a resolved promise continues only
    // after the current synchronous code.
    program.isReady = true
    this.#ready.resolve()
    this.emit("will-finish-launching")
    this.emit("ready", createEvent(), {})
    await browser.installed
  }

  whenReady = () => this.#ready.promise
  isReady = () => program.isReady
  getAppPath = () => program.root
  getVersion = () => program.version
  getName = () => program.name
  setName = (name: string) => void (program.name = name)
  getLocale = () => (program.isReady ? locale : "")
  getPreferredSystemLanguages = () => [locale]
  getSystemLocale() {
    requireReady("app.getSystemLocale() can only be called after app is ready")
    return locale
  }

  /** Windows can't name a folder of the user that is gone. */
  getPath(name: string) {
    // Calls the imported function, not this method. Only the names in userFolders are checked for
    // existence, so a userData folder that has yet to be created is still returned.
    const path = getPath(name)
    const isGone = process.platform === "win32" && userFolders.has(name) && !existsSync(path)
    if (isGone) throw new Error(`Failed to get '${name}' path`)
    return path
  }

  focus = () => BrowserWindow.getAllWindows()[0]?.focus()

  /** The desktop can't start Node for a link, or group its windows, so these do nothing. */
  setAsDefaultProtocolClient = () => false
  setAppUserModelId() {}

  get name() {
    return program.name
  }

  get userAgentFallback() {
    return program.userAgent
  }

  set userAgentFallback(agent) {
    program.userAgent = agent
  }

  requestSingleInstanceLock(data?: Record<string, unknown>) {
    // A lock that is already held is kept, so calling this again is harmless. A later start that
    // arrives while the app is loading is announced once the app is ready.
    this.#lock ??= lockInstance(getPath("userData"), { argv: process.argv, cwd: process.cwd(), data }, (start) => {
      void this.whenReady().then(() => this.emit("second-instance", createEvent(), start.argv, start.cwd, start.data))
    })
    return this.hasSingleInstanceLock()
  }

  hasSingleInstanceLock() {
    return this.#lock !== undefined
  }

  releaseSingleInstanceLock() {
    this.#lock?.close()
    this.#lock = undefined
  }

  /** Starts the program again after the exit, with a copy of the current environment. */
  relaunch({ args = process.argv.slice(1) }: Electron.RelaunchOptions = {}) {
    const allArguments = [...process.execArgv, join(import.meta.dirname, "../main.mjs"), ...args]
    const env = { ...process.env }
    // Only queues the start, which #end carries out. Each call adds another one. The new process
    // is detached and unreferenced, so that it can outlive this one.
    this.#relaunches.push(() =>
      spawn(process.execPath, allArguments, { env, detached: true, stdio: "inherit" }).unref()
    )
  }

  /**
   * Asks in three steps: "before-quit", then all windows at once, then "will-quit". If any of them
   * refuses, the program keeps running and a later quit() starts from the beginning.
   */
  quit() {
    if (this.#phase !== "running" || emitAndCheckPrevented(this, "before-quit")) return
    this.#phase = "closing windows"
    const closing = BrowserWindow.getAllWindows().map((window) => window.requestClose())
    Promise.all(closing)
      .then((closed) => {
        // exit() may have been called while the windows were closing, and its phase must not be
        // overwritten.
        if (this.#phase === "exiting") return
        // If the browser has ended, a window can no longer keep the program open.
        const mayExit = closed.every(Boolean) || !browser.running
        if (mayExit && !emitAndCheckPrevented(this, "will-quit")) this.exit()
        else this.#phase = "running"
      })
      .catch((error) => {
        logFailure("quit")(error)
        this.exit(1)
      })
  }

  /**
   * Skips the questions of quit(), so no window or listener can prevent it. The code of the first
   * call counts. The process is ended even if a step of #end fails.
   */
  exit(code = 0) {
    if (this.#phase === "exiting") return
    this.#phase = "exiting"
    void this.#end(code)
      .catch(logFailure("exit in order"))
      .finally(() => endProcess(code))
  }

  /**
   * The order matters: listeners of "quit" run while the browser is still there, and the lock is
   * released before the relaunches, since a new process would otherwise find it held and count as
   * a later start.
   */
  async #end(code: number) {
    await waitForErrorBoxes()
    this.emit("quit", createEvent(), code)
    await browser.stop()
    this.releaseSingleInstanceLock()
    for (const start of this.#relaunches) start()
  }
}

const userFolders = new Set(["desktop", "documents", "downloads", "pictures"])

/** Read from `navigator`, because `Intl` would delay the start by loading its tables. */
const locale = navigator.language

export const app = new App()
