import { randomUUID } from "node:crypto"
import { EventEmitter } from "node:events"
import { requireReady } from "#desktop/host/app/program.ts"
import { browser } from "#desktop/host/browser/browser.ts"
import { frameOrigin } from "#desktop/host/browser/frame-files.ts"
import { createEvent, type Like } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { Frame } from "#desktop/host/window/frame.ts"

/** A system notification that is shown by the frame page of a window. */
export class Notification extends EventEmitter implements Like<Electron.Notification> {
  title: string
  body: string
  silent: boolean
  #dismiss: (() => void) | undefined

  static isSupported = () => true

  constructor({ title = "", body = "", silent = false }: Electron.NotificationConstructorOptions = {}) {
    super()
    requireReady("Cannot create Notification before app is ready")
    this.title = title
    this.body = body
    this.silent = silent
  }

  show() {
    this.close()
    Frame.withAny(async (frame) => {
      const permission = { name: "notifications" }
      await browser.root.send("Browser.setPermission", { origin: frameOrigin, permission, setting: "granted" })
      const box = randomUUID()
      const outcome = frame.call("notify", box, this.title, { body: this.body, silent: this.silent })
      this.#dismiss = () => frame.send("dismiss", box)
      this.emit("show", createEvent())
      this.emit(await outcome, createEvent())
    }).catch(logFailure("show a notification"))
  }

  close() {
    this.#dismiss?.()
  }
}
