// Pauses a page's script, to answer whether a key is taken, and to read its call stack when it hangs.

import type { Protocol } from "devtools-protocol"
import { fromBrowserURL } from "#desktop/host/browser/scheme.ts"
import type { Page } from "#desktop/host/contents/page.ts"
import { emitAndCheckPrevented } from "#desktop/host/electron-like.ts"
import { logFailure, resultWithin } from "#desktop/host/failure.ts"

type CallFrame = Protocol.Debugger.CallFrame

export class Pauses {
  readonly #page: Page
  readonly #scripts = new Map<string, string>()
  #enabled: Promise<unknown> | undefined
  #sample: PromiseWithResolvers<CallFrame[]> | undefined

  constructor(page: Page) {
    this.#page = page
    const { channel } = page
    channel.on("Debugger.scriptParsed", ({ scriptId, url }) => url && this.#scripts.set(scriptId, fromBrowserURL(url)))
    channel.on("Runtime.executionContextsCleared", () => this.#scripts.clear())
    channel.on(
      "Debugger.paused",
      ({ callFrames }) => void this.#handlePause(callFrames).catch(logFailure("answer a page"))
    )
  }

  /** Must be called early, because a page in an endless loop still obeys "pause", but no longer "enable". */
  enable() {
    return (this.#enabled ??= this.#page.channel.send("Debugger.enable", { maxScriptsCacheSize: 0 }))
  }

  async callStack(): Promise<string> {
    const sample = (this.#sample ??= Promise.withResolvers())
    this.enable()
      .then(() => this.#page.channel.send("Debugger.pause"))
      .catch(logFailure("pause a page"))
    const frames = (await resultWithin(1000, sample.promise)) ?? []
    const lines = frames.map(({ functionName, location: { scriptId, lineNumber, columnNumber = 0 } }) => {
      const place = `${this.#scripts.get(scriptId) ?? "<anonymous>"}:${lineNumber + 1}:${columnNumber + 1}`
      return `\n    at ${functionName || "<anonymous>"} (${place})`
    })
    return lines.join("")
  }

  async #handlePause(frames: CallFrame[]) {
    const sample = this.#sample
    this.#sample = undefined
    sample?.resolve(frames)
    const [top] = frames
    try {
      if (top?.functionName === "askHost") await this.#answer(top)
    } finally {
      // Always resumes, so that a `debugger` statement of a website doesn't freeze it.
      await this.#page.channel.send("Debugger.resume")
    }
  }

  /**
   * The script is paused in `askHost(question)`, which returns the value that is written into its variable `answer`.
   */
  async #answer({ callFrameId }: CallFrame) {
    const { channel, owner } = this.#page
    const evaluate = (expression: string) => channel.send("Debugger.evaluateOnCallFrame", { callFrameId, expression })
    const { value } = (await evaluate("question")).result
    await evaluate(`answer = ${emitAndCheckPrevented(owner, "before-input-event", JSON.parse(value))}`)
  }
}
