// A page in the browser, with the functions that all parts of a `WebContents` share.

import type { EventEmitter } from "node:events"
import { readFileSync } from "node:fs"
import { browser } from "#desktop/host/browser/browser.ts"
import type { Channel } from "#desktop/host/browser/channel.ts"
import type { Frame } from "#desktop/host/window/frame.ts"

export type Owner = EventEmitter & { id: number; isDestroyed(): boolean }

export class Page {
  readonly owner: Owner
  readonly frame: Frame
  readonly channel: Channel
  /** The id of the target, and also of its main frame. */
  readonly targetId: string
  readonly #worlds = new Map<string, Promise<number>>()
  readonly #frames: Set<string>

  constructor(owner: Owner, frame: Frame, target: { channel: Channel; targetId: string }) {
    this.owner = owner
    this.frame = frame
    this.channel = target.channel
    this.targetId = target.targetId
    this.#frames = new Set([target.targetId])
    this.channel.on("Runtime.executionContextsCleared", () => this.#worlds.clear())
    this.channel.on("Page.frameAttached", ({ frameId }) => this.#frames.add(frameId))
    // A frame that loads another site moves to another process, which also counts as detached.
    this.channel.on("Page.frameDetached", ({ frameId, reason }) => reason === "remove" && this.#frames.delete(frameId))
  }

  containsFrame = (frameId: string) => this.#frames.has(frameId)

  /** Runs a script in an isolated world of the main frame. The world exists as long as the document. */
  async evaluateIn<Value>(worldName: string, script: string): Promise<Value> {
    const world =
      this.#worlds.get(worldName) ??
      this.channel
        .send("Page.createIsolatedWorld", { frameId: this.targetId, worldName })
        .then((made) => made.executionContextId)
    this.#worlds.set(worldName, world)
    return this.channel.evaluate<Value>(script, { contextId: await world })
  }

  /**
   * Runs a script before those of every new document, in an isolated world, or in the page's own if no name is given.
   */
  inject(source: string, worldName = "") {
    return this.channel.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName, runImmediately: true })
  }

  openDevTools() {
    return browser.root.send("Target.openDevTools", { targetId: this.targetId })
  }

  /** Defines a global function in one isolated world. It passes a text to `listener`. */
  bind(worldName: string, name: string, listener: (payload: string, contextId: number) => void) {
    this.channel.on(
      "Runtime.bindingCalled",
      (call) => call.name === name && listener(call.payload, call.executionContextId)
    )
    return this.channel.send("Runtime.addBinding", { name, executionContextName: worldName })
  }
}

/** Returns an expression for the default export of a module in page/script, which the build has bundled. */
export function pageScript(
  name: "bridge" | "copy-image" | "drawn" | "keys" | "unload" | "values" | "watch" | "worlds"
): string {
  const script = readFileSync(new URL(`../../../dist/host/script/${name}.js`, import.meta.url), "utf8")
  return `(() => {${script}\nreturn run })()`
}
