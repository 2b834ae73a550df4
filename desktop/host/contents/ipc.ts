/*
 * Keeps at most one handler per channel, separate from the emitter's ordinary listeners, and a
 * taken channel must be freed before it can be registered again.
 */
import { EventEmitter } from "node:events"

type Handler = (event: object, ...args: unknown[]) => unknown

export class IpcMain extends EventEmitter {
  readonly #handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler) {
    if (this.#handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this.#handlers.set(channel, handler)
  }

  handleOnce(channel: string, handler: Handler) {
    this.handle(channel, (...args) => {
      // Removed before the call, so a handler that throws is used up too, and it may register the
      // channel anew.
      this.removeHandler(channel)
      return handler(...args)
    })
  }

  removeHandler(channel: string) {
    this.#handlers.delete(channel)
  }

  handlerOf(channel: string): Handler | undefined {
    return this.#handlers.get(channel)
  }
}

export const ipcMain = new IpcMain()
