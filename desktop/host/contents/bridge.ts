// The main process's side of `ipcRenderer`. It also runs the preload script, which has the page's side.

import { randomUUID } from "node:crypto"
import { readFileSync } from "node:fs"
import { schemePort } from "#common/network/scheme-port.ts"
import { parcelPath, storeParcel, takeParcel } from "#desktop/host/browser/parcels.ts"
import { type IpcMain, ipcMain } from "#desktop/host/contents/ipc.ts"
import { type Page, pageScript } from "#desktop/host/contents/page.ts"
import { createEvent } from "#desktop/host/electron-like.ts"
import { logFailure } from "#desktop/host/failure.ts"
import type { ParcelMessage, ToMain, ToPage } from "#desktop/host/page/contract.ts"
import values from "#desktop/host/page/script/values.ts"

const decode = (text: string) => takeParcel(text) ?? new Uint8Array(Buffer.from(text, "base64"))
const { unpack } = values({ encode: base64Of, decode })
const bridgeWorld = "bridge"
const PARCEL_BYTES = 100_000
/** The path is secret, and only known in the isolated world of the bridge. */
const filePathsRoute = `/${randomUUID()}`

/** Encodes a message. `names` are the parcels that the page has to fetch for it. */
function packMessage(message: ToPage, canFetch: boolean) {
  const names: string[] = []
  const isLarge = ({ length }: { length: number }) => canFetch && length >= PARCEL_BYTES
  function storeBytes(bytes: Uint8Array<ArrayBuffer>) {
    const name = storeParcel(bytes)
    names.push(name)
    return name
  }
  /** A scanned paper that is sent as text would block the page for seconds. */
  const encode = (bytes: Uint8Array<ArrayBuffer>) => (isLarge(bytes) ? storeBytes(bytes) : base64Of(bytes))
  const text = values({ encode, decode }).pack(message)
  if (!isLarge(text)) return { text, names }
  const letter: ParcelMessage = {
    parcel: storeBytes(new TextEncoder().encode(text)),
    ...("call" in message && { call: message.call })
  }
  return { text: JSON.stringify(letter), names }
}

function base64Of(bytes: Uint8Array) {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64")
}

export class Bridge {
  readonly #page: Page
  readonly #sender: { ipc: IpcMain; mainFrame: object }
  /** The preload script's isolated world in the current document. Pages of other sites can't fetch parcels. */
  #context: { id: number; canFetch: boolean } | undefined

  constructor(page: Page, sender: { ipc: IpcMain; mainFrame: object }) {
    this.#page = page
    this.#sender = sender
    page.channel.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.name !== bridgeWorld || context.auxData?.frameId !== page.targetId) return
      this.#context = { id: context.id, canFetch: URL.parse(context.origin)?.port === String(schemePort) }
    })
    page.channel.on("Runtime.executionContextsCleared", () => (this.#context = undefined))
  }

  async install(preload: string, additionalArguments: string[] = []) {
    const page = this.#page
    let source: string
    try {
      source = readFileSync(preload, "utf8")
    } catch (error) {
      return void page.owner.emit("preload-error", createEvent(), preload, error)
    }
    const process = {
      argv: ["page", ...additionalArguments],
      platform: globalThis.process.platform,
      type: "renderer",
      env: {}
    }
    const toPreloadEvent = randomUUID()
    const toPageEvent = randomUUID()
    const onlyInPages = `if (window === top && location.href.split("#")[0] !== "about:blank")`
    await Promise.all([
      page.frame.call("answerFilePaths", page.owner.id, filePathsRoute),
      page.bind(bridgeWorld, "hostCall", (payload) => {
        const message = unpack<ToMain>(payload)
        if ("failed" in message) page.owner.emit("preload-error", createEvent(), preload, message.failed)
        else void this.#receive(message)
      }),
      page.inject(`${onlyInPages} ${pageScript("worlds")}("${toPreloadEvent}", "${toPageEvent}")`),
      page.inject(
        `${onlyInPages} ${pageScript("bridge")}({
          toMain: hostCall,
          parcels: location.port === "${schemePort}" ? "${parcelPath}" : undefined,
          filePaths: "${filePathsRoute}",
          values: ${pageScript("values")},
          expose: ${pageScript("worlds")}("${toPageEvent}", "${toPreloadEvent}"),
          process: ${JSON.stringify(process)},
          preload: function (require, process, module, exports) {${source}\n}
        })`,
        bridgeWorld
      )
    ])
  }

  send(channel: string, args: unknown[]) {
    this.#deliver({ channel, args })
  }

  async #receive({ channel, args, call }: Exclude<ToMain, { failed: unknown }>) {
    const { owner } = this.#page
    // The last messages of a closing page may arrive after its end.
    if (owner.isDestroyed()) return
    const { ipc, mainFrame } = this.#sender
    const reply = (name: string, ...answer: unknown[]) => this.send(name, answer)
    const event = createEvent({
      type: "frame",
      sender: owner,
      senderFrame: mainFrame,
      frameId: 1,
      processId: owner.id,
      reply
    })
    if (call === undefined) {
      owner.emit("ipc-message", event, channel, ...args)
      for (const receiver of [ipc, ipcMain]) receiver.emit(channel, event, ...args)
      return
    }

    const callerContext = this.#context
    // Each document starts counting its calls again, so an answer must not reach the next one.
    const answer = (message: ToPage) => void (callerContext === this.#context && this.#deliver(message))
    try {
      const handler = ipc.handlerOf(channel) ?? ipcMain.handlerOf(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      answer({ call, value: await handler(event, ...args) })
    } catch (error) {
      console.error(`Error occurred in handler for '${channel}':`, error)
      answer({ call, error: `Error invoking remote method '${channel}': ${String(error)}` })
    }
  }

  #deliver(message: ToPage) {
    if (!this.#context) return
    const { id: executionContextId, canFetch } = this.#context
    const { text, names } = packMessage(message, canFetch)
    const functionDeclaration = "(text, names) => void globalThis.hostDeliver?.(text, names)"
    const callArguments = [text, names].map((value) => ({ value }))
    this.#page.channel
      .send("Runtime.callFunctionOn", { functionDeclaration, executionContextId, arguments: callArguments })
      .catch(logFailure("deliver a message to a page"))
  }
}
