// Stores prompts without their images: a record contains only the ids of its blobs.

import { isRecord } from "#common/json.ts"
import type { StoreChange } from "#common/page-store/store-change.ts"
import type { ItemStore } from "#renderer/platform/storage/named-store.ts"

export interface DraftDriver {
  get(key: string): Promise<string | null>
  set(key: string, text: string): Promise<void>
  /** Merges the change into the stored record atomically, and returns the result. */
  change(key: string, change: StoreChange): Promise<string>
  /** Notifies the listener when another window changes the record, until the returned function is called. */
  subscribe(key: string, listener: (text: string | null) => void): () => void
  remove(key: string): Promise<void>
  /** Returns the same id for equal bytes. */
  putBlob(blob: Blob): Promise<string>
  getBlob(id: string): Promise<Blob | null>
}

interface BlobReference {
  id: string
  url: string
}

/** Records are read without the bytes of their blobs, which take longer. Until `openBlobs`, blobs have no URL. */
export interface DraftStore extends ItemStore {
  /** Sets the URL of each blob in the value, in place. It is empty if the bytes are missing. */
  openBlobs(value: unknown): Promise<void>
  putBlob(blob: Blob): Promise<BlobReference>
  /** Stores the content of a data or object URL, which images have that were restored from a sent message. */
  putAddress(address: string): Promise<BlobReference>
  /** Keeps the URLs of all blobs in the value valid until the returned function is called. */
  retain(value: unknown): () => void
}

/** How long a URL stays valid without a holder, such as between its creation and the call of `retain`. */
const UNHELD_ADDRESS_MS = 60_000

export function createDraftStore(driver: DraftDriver): DraftStore {
  const addresses = createAddresses()
  const newestWrite = new Map<string, object>()
  const movedImages = new Map<string, Promise<string>>()

  async function openBlobs(value: unknown) {
    await Promise.all(
      blobHolders(value).map(async (holder) => {
        const { id } = holder.blob
        const url = isContentUrl(id) ? id : addresses.findAndRenew(id)
        const read = async () => (await driver.getBlob(id).then((blob) => blob && addresses.add(id, blob))) ?? ""
        holder.blob = { id, url: url ?? (await read()) }
      })
    )
  }

  /** Resolves to undefined if a newer write or a removal has replaced this one. */
  async function write<Answer>(key: string, text: string, send: (record: string) => Promise<Answer>) {
    const thisWrite = {}
    newestWrite.set(key, thisWrite)
    const value: unknown = JSON.parse(text)
    const moves = takeOutImages(value)
    // Without images, the driver is called synchronously, because a closing page has no time for more.
    if (moves.length > 0) await Promise.all(moves)
    if (newestWrite.get(key) !== thisWrite) return undefined
    newestWrite.delete(key)
    return send(JSON.stringify(value))
  }

  function takeOutImages(value: unknown) {
    for (const part of recordsIn(value)) {
      if (part["type"] !== "image" || typeof part["dataUrl"] !== "string") continue
      part["blob"] = { id: part["dataUrl"] }
      delete part["dataUrl"]
    }
    return blobHolders(value).flatMap((holder) => {
      const { id } = holder.blob
      holder.blob = { id }
      return isContentUrl(id) ? [storeImageOnce(id).then((id) => (holder.blob = { id }))] : []
    })
  }

  /** Every keystroke writes the whole prompt with the same data URL, so each image is stored only once. */
  function storeImageOnce(address: string) {
    const known = movedImages.get(address)
    if (known) return known
    const moving = blobAt(address).then(driver.putBlob)
    const forget = () => movedImages.delete(address)
    movedImages.set(address, moving)
    moving.then(() => setTimeout(forget, UNHELD_ADDRESS_MS), forget)
    return moving
  }

  async function putBlob(blob: Blob) {
    const id = await driver.putBlob(blob)
    return { id, url: addresses.add(id, blob) }
  }

  return {
    getItem: driver.get,
    openBlobs,
    setItem: (key, text) => write(key, text, (record) => driver.set(key, record)),
    changeItem: async (key, { base, next }) =>
      (await write(key, next, (record) => driver.change(key, { base, next: record }))) ?? next,
    subscribe: driver.subscribe,
    removeItem(key) {
      newestWrite.delete(key)
      return driver.remove(key)
    },
    putBlob,
    putAddress: async (address) => putBlob(await blobAt(address)),
    retain(value) {
      const releases = blobHolders(value).map((holder) => addresses.hold(holder.blob.id))
      return () => releases.splice(0).forEach((release) => release())
    }
  }
}

/** Keeps one object URL per blob, and revokes it when it has had no holder for a while. */
function createAddresses() {
  const entries = new Map<string, { url: string; holders: number; timer?: ReturnType<typeof setTimeout> }>()

  function findAndRenew(id: string) {
    const entry = entries.get(id)
    if (!entry) return undefined
    clearTimeout(entry.timer)
    entry.timer = setTimeout(() => {
      if (entry.holders > 0) return
      URL.revokeObjectURL(entry.url)
      entries.delete(id)
    }, UNHELD_ADDRESS_MS)
    return entry.url
  }

  function add(id: string, blob: Blob) {
    const entry = entries.get(id) ?? { url: URL.createObjectURL(blob), holders: 0 }
    entries.set(id, entry)
    findAndRenew(id)
    return entry.url
  }

  function hold(id: string) {
    const entry = entries.get(id)
    if (!entry) return () => {}
    entry.holders++
    return () => {
      entry.holders--
      findAndRenew(id)
    }
  }

  return { findAndRenew, add, hold }
}

type BlobHolder = { blob: { id: string; url?: string } }

/** Serialises a record without the URLs of its blobs, which are valid only on this page. */
export const serializeDraft = (record: unknown) =>
  JSON.stringify(record, (name, member) => (name === "blob" && isRecord(member) ? { id: member["id"] } : member))

/** Returns the objects, at any depth, that have a member `blob` with an id. */
export const blobHolders = (value: unknown) =>
  recordsIn(value).filter(
    (record): record is BlobHolder => isRecord(record["blob"]) && typeof record["blob"]["id"] === "string"
  )

function recordsIn(value: unknown): Record<string, unknown>[] {
  if (Array.isArray(value)) return value.flatMap(recordsIn)
  return isRecord(value) ? [value, ...Object.values(value).flatMap(recordsIn)] : []
}

/** Whether the text is a URL that contains or refers to the bytes, and not the id of a stored blob. */
export const isContentUrl = (address: string) => /^(?:data|blob):/.test(address)

const blobAt = async (address: string) =>
  address.startsWith("blob:") ? (await fetch(address)).blob() : blobOfDataUrl(address)

/** Decoded without `fetch`, which would require "data:" in the page's content security policy. */
export function blobOfDataUrl(address: string) {
  const [head, type = "", base64] = /^data:([^;,]*)[^,]*?(;base64)?,/.exec(address) ?? []
  if (!head) throw new Error("Not a data address")
  const body = address.slice(head.length)
  if (!base64) return new Blob([decodeURIComponent(body)], { type })
  return new Blob([Uint8Array.fromBase64(body)], { type })
}
