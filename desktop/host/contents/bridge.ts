// The main process's end of `ipcRenderer`, and the preload script that holds the other.

import { randomUUID } from "node:crypto"
import { readFileSync } from "node:fs"
import { leaveParcel, parcelPath, takeParcel } from "../browser/parcels.ts"
import { schemePort } from "../browser/scheme.ts"
import { report } from "../failure.ts"
import { createEvent } from "../like.ts"
import type { ToMain, ToPage } from "../page/contract.ts"
import values from "../page/script/values.ts"
import { ipcMain, type IpcMain } from "./ipc.ts"
import { pageScript, type Page } from "./page.ts"

const decode = (text: string) => takeParcel(text) ?? new Uint8Array(Buffer.from(text, "base64"))
const { unpack } = values({ encode: base64Of, decode })
const world = "bridge"
const PARCEL_BYTES = 100_000

/** `names` are those of the parcels that the page has to fetch. */
function packMessage(message: ToPage, canFetch: boolean) {
  const names: string[] = []
  /** As text, a scanned paper would hold the page up for seconds. */
  function encode(bytes: Uint8Array<ArrayBuffer>) {
    if (!canFetch || bytes.length < PARCEL_BYTES) return base64Of(bytes)
    const name = leaveParcel(bytes)
    names.push(name)
    return name
  }
  return { text: values({ encode, decode }).pack(message), names }
}

function base64Of(bytes: Uint8Array) {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64")
}

export class Bridge {
  readonly #page: Page
  readonly #sender: { ipc: IpcMain; mainFrame: object }
  /** The preload script's world in the present document. */
  #contextId: number | undefined

  constructor(page: Page, sender: { ipc: IpcMain; mainFrame: object }) {
    this.#page = page
    this.#sender = sender
    page.channel.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.name === world && context.auxData?.frameId === page.targetId) this.#contextId = context.id
    })
    page.channel.on("Runtime.executionContextsCleared", () => (this.#contextId = undefined))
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
    const [near, far] = [randomUUID(), randomUUID()]
    const onlyInPages = `if (window === top && location.href.split("#")[0] !== "about:blank")`
    await Promise.all([
      page.bind(world, "hostCall", (payload, contextId) => {
        const message = unpack<ToMain>(payload)
        if ("failed" in message) page.owner.emit("preload-error", createEvent(), preload, message.failed)
        else void this.#receive(message, contextId)
      }),
      page.inject(`${onlyInPages} ${pageScript("worlds")}("${near}", "${far}")`),
      page.inject(
        `${onlyInPages} ${pageScript("bridge")}({
          toMain: hostCall,
          parcels: location.port === "${schemePort}" ? "${parcelPath}" : undefined,
          values: ${pageScript("values")},
          expose: ${pageScript("worlds")}("${far}", "${near}"),
          process: ${JSON.stringify(process)},
          preload: function (require, process, module, exports) {${source}\n}
        })`,
        world
      )
    ])
  }

  send(channel: string, args: unknown[]) {
    this.#deliver(packMessage({ channel, args }, false), this.#contextId)
  }

  async #receive(
    { channel, args, call, parcels: canFetch = false }: Exclude<ToMain, { failed: unknown }>,
    contextId: number
  ) {
    const { owner } = this.#page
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

    // Worlds are numbered per process, so after a navigation the caller's number may be somebody else's.
    let sameDocument = true
    const left = () => (sameDocument = false)
    this.#page.channel.once("Runtime.executionContextsCleared", left)
    let answer: ReturnType<typeof packMessage>
    try {
      const handler = ipc.handlerOf(channel) ?? ipcMain.handlerOf(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      answer = packMessage({ call, value: await handler(event, ...args) }, canFetch)
    } catch (error) {
      console.error(`Error occurred in handler for '${channel}':`, error)
      answer = packMessage({ call, error: `Error invoking remote method '${channel}': ${String(error)}` }, canFetch)
    }
    this.#page.channel.off("Runtime.executionContextsCleared", left)
    if (sameDocument) this.#deliver(answer, contextId)
  }

  #deliver({ text, names }: ReturnType<typeof packMessage>, executionContextId: number | undefined) {
    if (executionContextId === undefined) return
    const functionDeclaration = "(text, names) => void globalThis.hostDeliver?.(text, names)"
    const given = [text, names].map((value) => ({ value }))
    this.#page.channel
      .send("Runtime.callFunctionOn", { functionDeclaration, executionContextId, arguments: given })
      .catch(report("deliver a message to a page"))
  }
}
