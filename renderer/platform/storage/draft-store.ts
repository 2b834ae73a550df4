// Stores prompts with their images taken out: a record holds only the ids of its blobs.

import { isRecord } from "#common/json.ts"
import type { StoreChange } from "#common/store-change.ts"
import type { ItemStore } from "#renderer/platform/storage/named-store.ts"

export interface DraftDriver {
  get(key: string): Promise<string | null>
  set(key: string, text: string): Promise<void>
  /** Merges the change into what is stored, in one step, and answers the result. */
  change(key: string, change: StoreChange): Promise<string>
  /** Tells what other windows make of the record by `change`, until the returned function is called. */
  subscribe(key: string, listener: (text: string | null) => void): () => void
  remove(key: string): Promise<void>
  /** Equal bytes get the same id. */
  putBlob(blob: Blob): Promise<string>
  getBlob(id: string): Promise<Blob | null>
}

interface BlobReference {
  id: string
  url: string
}

/** A record is read without its blobs, which may take seconds: they have only their ids. */
export interface DraftStore extends ItemStore {
  /** Gives each blob in the value its address, in place. One whose bytes are gone gets an empty one. */
  openBlobs(value: unknown): Promise<void>
  putBlob(blob: Blob): Promise<BlobReference>
  /** Stores the bytes behind an address of a data or object URL, as an image restored from a sent message has. */
  putAddress(address: string): Promise<BlobReference>
  /** Keeps the addresses of all blobs in the value readable until the returned function is called. */
  retain(value: unknown): () => void
}

/** Time for an address to get from whoever asked for it to whoever retains it, or from one holder to the next. */
const UNHELD_ADDRESS_MS = 60_000

export function createDraftStore(driver: DraftDriver): DraftStore {
  const addresses = createAddresses()
  const newestWrite = new Map<string, object>()
  const moved = new Map<string, Promise<string>>()

  async function openBlobs(value: unknown) {
    await Promise.all(
      blobHolders(value).map(async (holder) => {
        const { id } = holder.blob
        const url = isContentUrl(id) ? id : addresses.find(id)
        const read = async () => (await driver.getBlob(id).then((blob) => blob && addresses.add(id, blob))) ?? ""
        holder.blob = { id, url: url ?? (await read()) }
      })
    )
  }

  /** Answers nothing when a newer write or a removal has taken this one's place. */
  async function write<Answer>(key: string, text: string, send: (record: string) => Promise<Answer>) {
    const own = {}
    newestWrite.set(key, own)
    const value: unknown = JSON.parse(text)
    const moves = takeOutImages(value)
    // Without images to move the driver is called in this very task, which is all that a closing page has left.
    if (moves.length > 0) await Promise.all(moves)
    if (newestWrite.get(key) !== own) return undefined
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
      return isContentUrl(id) ? [moveOnce(id).then((id) => (holder.blob = { id }))] : []
    })
  }

  /** Every keystroke writes the whole prompt, with the same data address in it. */
  function moveOnce(address: string) {
    const known = moved.get(address)
    if (known) return known
    const moving = blobAt(address).then(driver.putBlob)
    const forget = () => moved.delete(address)
    moved.set(address, moving)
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

/** One object URL for each blob, revoked when nobody has held it for a while. */
function createAddresses() {
  const entries = new Map<string, { url: string; holders: number; timer?: ReturnType<typeof setTimeout> }>()

  function find(id: string) {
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
    find(id)
    return entry.url
  }

  function hold(id: string) {
    const entry = entries.get(id)
    if (!entry) return () => {}
    entry.holders++
    return () => {
      entry.holders--
      find(id)
    }
  }

  return { find, add, hold }
}

type BlobHolder = { blob: { id: string; url?: string } }

/** The record as it is stored: the addresses of its blobs last only as long as the page. */
export const draftText = (record: unknown) =>
  JSON.stringify(record, (name, member) => (name === "blob" && isRecord(member) ? { id: member["id"] } : member))

/** The objects, at any depth, whose member `blob` has an id. */
export const blobHolders = (value: unknown) =>
  recordsIn(value).filter(
    (record): record is BlobHolder => isRecord(record["blob"]) && typeof record["blob"]["id"] === "string"
  )

function recordsIn(value: unknown): Record<string, unknown>[] {
  if (Array.isArray(value)) return value.flatMap(recordsIn)
  return isRecord(value) ? [value, ...Object.values(value).flatMap(recordsIn)] : []
}

/** An address that leads to the bytes by itself; the id of a stored blob does not. */
export const isContentUrl = (address: string) => /^(?:data|blob):/.test(address)

const blobAt = async (address: string) =>
  address.startsWith("blob:") ? (await fetch(address)).blob() : blobOfDataUrl(address)

/** Decoded by hand: `fetch` would need "data:" in the page's content security policy. */
export function blobOfDataUrl(address: string) {
  const [head, type = "", base64] = /^data:([^;,]*)[^,]*?(;base64)?,/.exec(address) ?? []
  if (!head) throw new Error("Not a data address")
  const body = address.slice(head.length)
  if (!base64) return new Blob([decodeURIComponent(body)], { type })
  return new Blob([Uint8Array.fromBase64(body)], { type })
}
