// Runs the preload script in its isolated world. It provides what a sandboxed script gets from `require("electron")`.

import type { ParcelMessage, ToMain, ToPage } from "#desktop/host/page/contract.ts"
import type values from "#desktop/host/page/script/values.ts"

type Listener = ((event: object, ...args: unknown[]) => void) & { original?: Listener }
type BridgeOptions = {
  /** A function that exists only in this isolated world. */
  toMain: (text: string) => void
  /** The path for transferring large binary data. It is undefined on pages of other sites. */
  parcels: string | undefined
  /** The window frame answers requests to this path, on any site, with the path of the file that they contain. */
  filePaths: string
  values: typeof values
  expose: (name: string, value: unknown) => void
  process: object
  preload: (require: (name: string) => object, process: object, module: object, exports: object) => void
}

export default function bridge({ toMain, parcels, filePaths, values, expose, process, preload }: BridgeOptions) {
  const { pack, unpack } = values({ encode, decode: (text) => fetchedParcels.get(text) ?? Uint8Array.fromBase64(text) })
  const PARCEL_BYTES = 100_000
  let uploads: Promise<unknown>[] = []
  const fetchedParcels = new Map<string, Uint8Array>()
  let lastDelivery = Promise.resolve()
  let waitingCount = 0
  const calls = new Map<number, PromiseWithResolvers<unknown>>()
  const listeners = new Map<string, Listener[]>()
  let count = 0

  /**
   * A photograph that is sent as text would block the page for seconds, so it is posted separately, and the message
   * contains its name.
   */
  function encode(bytes: Uint8Array<ArrayBuffer>) {
    if (!parcels || bytes.length < PARCEL_BYTES) return bytes.toBase64()
    const name = crypto.randomUUID()
    uploads.push(fetch(parcels + name, { method: "POST", body: new Blob([bytes]) }))
    return name
  }

  function post(message: ToMain) {
    const text = pack(message)
    if (uploads.length === 0) return toMain(text)
    const sent = Promise.all(uploads)
    uploads = []
    return sent.then(() => toMain(text))
  }

  function on(channel: string, listener: Listener) {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    return ipcRenderer
  }

  function off(channel: string, listener: Listener) {
    const current = listeners.get(channel) ?? []
    const index = current.findLastIndex((one) => one === listener || one.original === listener)
    if (index >= 0) listeners.set(channel, current.toSpliced(index, 1))
    return ipcRenderer
  }

  const ipcRenderer: object = {
    on,
    off,
    addListener: on,
    removeListener: off,
    removeAllListeners: (channel: string) => void listeners.delete(channel),
    once(channel: string, original: Listener) {
      const once: Listener = (...args) => {
        off(channel, once)
        original(...args)
      }
      return on(channel, Object.assign(once, { original }))
    },
    send: (channel: string, ...args: unknown[]) => void post({ channel, args }),
    async invoke(channel: string, ...args: unknown[]) {
      const call = ++count
      const answer = Promise.withResolvers()
      calls.set(call, answer)
      await post({ channel, args, call })
      return answer.promise
    }
  }

  /**
   * Receives a message. `names` are the parcels that have to be fetched first. Later messages wait too, so that they
   * stay in order.
   */
  async function hostDeliver(text: string, names: string[]) {
    if (names.length === 0 && waitingCount === 0) return deliver(text)
    const previousDelivery = lastDelivery
    const done = Promise.withResolvers<void>()
    waitingCount++
    lastDelivery = done.promise
    const fetching = Promise.allSettled(names.map(fetchParcel))
    await previousDelivery
    try {
      const failure = (await fetching).find((outcome) => outcome.status === "rejected")
      const { call, parcel }: Partial<ParcelMessage> = names.length > 0 ? JSON.parse(text) : {}
      if (failure && call === undefined) throw failure.reason
      if (failure) deliver(pack({ call, error: String(failure.reason) }))
      else deliver(parcel ? new TextDecoder().decode(fetchedParcels.get(parcel)) : text)
    } finally {
      for (const name of names) fetchedParcels.delete(name)
      waitingCount--
      done.resolve()
    }
  }

  async function fetchParcel(name: string) {
    const response = await fetch(parcels + name)
    if (!response.ok) throw new Error(`The bytes of a message are gone: ${response.status}`)
    fetchedParcels.set(name, new Uint8Array(await response.arrayBuffer()))
  }

  function deliver(text: string) {
    const message = unpack<ToPage>(text)
    if ("channel" in message) {
      for (const listener of listeners.get(message.channel) ?? []) listener({ sender: ipcRenderer }, ...message.args)
      return
    }
    const call = calls.get(message.call)
    calls.delete(message.call)
    if ("error" in message) call?.reject(new Error(message.error))
    else call?.resolve(message.value)
  }
  Object.assign(globalThis, { hostDeliver })

  /** Blocks the page by a request, because a page that is paused at `debugger` loses what the user enters meanwhile. */
  function getPathForFile(file: File): string {
    const form = new FormData()
    form.append("file", file)
    const request = new XMLHttpRequest()
    request.open("POST", filePaths, false)
    request.send(form)
    return request.responseText
  }

  const electron = { ipcRenderer, contextBridge: { exposeInMainWorld: expose }, webUtils: { getPathForFile } }
  const require = (name: string) => {
    if (name === "electron" || name === "electron/renderer") return electron
    throw new Error(`module not found: ${name}`)
  }
  try {
    const exports = {}
    preload(require, process, { exports }, exports)
  } catch (failed) {
    void post({ failed })
  }
}
