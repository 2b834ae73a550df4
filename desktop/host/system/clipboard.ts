// Accesses the system's clipboard through the frame page of a window.

import { browser } from "#desktop/host/browser/browser.ts"
import { frameOrigin } from "#desktop/host/browser/frame-files.ts"
import { logFailure } from "#desktop/host/failure.ts"
import { Frame } from "#desktop/host/window/frame.ts"

export class ClipboardItem {
  readonly #contents: Record<string, string | Blob | Promise<string | Blob>>

  constructor(contents: Record<string, string | Blob | Promise<string | Blob>>) {
    this.#contents = contents
  }

  get types() {
    return Object.keys(this.#contents)
  }

  async getType(type: string): Promise<Blob> {
    const content = await this.#contents[type]
    if (content === undefined) throw new Error(`The type '${type}' was not found`)
    return new Blob([content], { type })
  }
}

export const clipboard = {
  async read(): Promise<ClipboardItem[]> {
    const contents = Object.entries(await withFocus((frame) => frame.call("readClipboard")))
    const blobs = contents.map(([type, base64]) => [type, new Blob([Buffer.from(base64, "base64")])] as const)
    return blobs.length > 0 ? [new ClipboardItem(Object.fromEntries(blobs))] : []
  },
  async write(items: ClipboardItem[]): Promise<void> {
    const contents: Record<string, string> = {}
    for (const item of items)
      for (const type of item.types)
        contents[type] = Buffer.from(await (await item.getType(type)).arrayBuffer()).toString("base64")
    await withFocus((frame) => frame.call("writeClipboard", contents))
  },
  async readText(): Promise<string> {
    const [item] = await clipboard.read()
    return item?.types.includes("text/plain") ? (await item.getType("text/plain")).text() : ""
  },
  writeText: (text: string) => clipboard.write([new ClipboardItem({ "text/plain": text })]),
  has: async (type: string) => (await clipboard.read()).some((item) => item.types.includes(type)),
  clear: (): void => void clipboard.writeText("").catch(logFailure("clear the clipboard"))
}

let lastUse: Promise<unknown> = Promise.resolve()

/** A page can only use the clipboard while it has the focus, so the focus is emulated. Uses run one after another. */
function withFocus<Value>(work: (frame: Frame) => Promise<Value>): Promise<Value> {
  const use = () =>
    Frame.withAny(async (frame) => {
      const pretendFocus = (enabled: boolean) => frame.channel.send("Emulation.setFocusEmulationEnabled", { enabled })
      const permission = { name: "clipboard-read" }
      await browser.root.send("Browser.setPermission", { origin: frameOrigin, permission, setting: "granted" })
      await pretendFocus(true)
      return work(frame).finally(() => pretendFocus(false))
    })
  const result = lastUse.then(use)
  lastUse = Promise.allSettled([result])
  return result
}
