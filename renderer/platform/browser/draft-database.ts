// Stores drafts and their images in IndexedDB.

import { parseJson } from "#common/json.ts"
import { applyDraftChange } from "#common/page-store/draft-change.ts"
import type { StoreChange } from "#common/page-store/store-change.ts"
import { isPageClosing } from "#renderer/platform/browser/tabs.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { blobHolders, type DraftDriver } from "#renderer/platform/storage/draft-store.ts"
import type { NamedStore } from "#renderer/platform/storage/named-store.ts"

interface StoredBlob {
  blob: Blob
  stored: number
}

/** How long a blob without a record is kept. Another tab may not have written the record yet. */
const UNUSED_BLOB_MS = 24 * 60 * 60 * 1000

/** The transactions of a closing page may never run, so it leaves its last texts in `handover` for the next page. */
export function createDraftDatabase(handover: NamedStore, name = "kestrune.drafts"): DraftDriver {
  const channel = new BroadcastChannel(name)
  let opening: Promise<IDBDatabase> | undefined

  async function connect() {
    const forget = () => (opening = undefined)
    opening ??= open(name, forget)
    opening.catch(forget)
    return opening
  }

  async function run<T>(
    table: "document" | "blob",
    mode: IDBTransactionMode,
    makeRequest: (store: IDBObjectStore) => IDBRequest<T>
  ) {
    const transaction = (await connect()).transaction(table, mode)
    const request = makeRequest(transaction.objectStore(table))
    // Without this call, a page that is closing would lose the write.
    transaction.commit()
    await completion(transaction)
    return request.result
  }

  async function write<T>(key: string, makeRequest: (store: IDBObjectStore) => IDBRequest<T>) {
    const handedOver = handover.getItem(key)
    await run("document", "readwrite", makeRequest)
    if ((await handedOver) !== null) await handover.removeItem(key)
  }

  async function change(key: string, change: StoreChange) {
    const handedOver = await handover.getItem(key)
    const transaction = (await connect()).transaction("document", "readwrite")
    const documents = transaction.objectStore("document")
    const request: IDBRequest<string | undefined> = documents.get(key)
    let text = change.next
    request.onsuccess = () => {
      text = applyDraftChange(handedOver ?? request.result ?? null, change)
      documents.put(text, key)
    }
    await completion(transaction)
    if (handedOver !== null) await handover.removeItem(key)
    channel.postMessage({ key, text })
    return text
  }

  /** The last text of a closing page arrives through `handover`, which later also reports its removal. */
  function subscribe(key: string, listener: (text: string | null) => void) {
    const unsubscribeHandover = handover.subscribe(key, (text) => text !== null && listener(text))
    const onMessage = ({ data }: MessageEvent<{ key: string; text: string }>) => data.key === key && listener(data.text)
    channel.addEventListener("message", onMessage)
    return () => {
      unsubscribeHandover()
      channel.removeEventListener("message", onMessage)
    }
  }

  return {
    subscribe,
    // A closing page can't wait for the text that another page has written.
    change: async (key, storeChange) => {
      if (!isPageClosing()) return change(key, storeChange)
      await handover.setItem(key, storeChange.next)
      return storeChange.next
    },
    get: async (key) =>
      (await handover.getItem(key)) ??
      (await run<string | undefined>("document", "readonly", (store) => store.get(key))) ??
      null,
    set: (key, text) => (isPageClosing() ? handover.setItem(key, text) : write(key, (store) => store.put(text, key))),
    remove: (key) => write(key, (store) => store.delete(key)),
    getBlob: async (id) =>
      (await run<StoredBlob | undefined>("blob", "readonly", (store) => store.get(id)))?.blob ?? null,
    async putBlob(source) {
      // A picked file only refers to the disk, where its content may change.
      const bytes = await source.arrayBuffer()
      const id = await identify(bytes)
      const blob = new Blob([bytes], { type: source.type })
      await run("blob", "readwrite", (store) => store.put({ blob, stored: Date.now() } satisfies StoredBlob, id))
      return id
    }
  }
}

async function open(name: string, onClose: () => void) {
  const request = indexedDB.open(name, 1)
  request.onupgradeneeded = () => ["document", "blob"].forEach((table) => request.result.createObjectStore(table))
  await new Promise((resolve, reject) => {
    request.onsuccess = resolve
    request.onerror = () => reject(request.error)
  })
  const database = request.result
  database.onclose = onClose
  database.onversionchange = () => {
    database.close()
    onClose()
  }
  await deleteUnusedBlobs(database).catch(logFailure("delete the images of former drafts"))
  return database
}

/** Deletes old blobs that no record refers to. */
function deleteUnusedBlobs(database: IDBDatabase) {
  const transaction = database.transaction(["document", "blob"], "readwrite")
  const documents: IDBRequest<string[]> = transaction.objectStore("document").getAll()
  documents.onsuccess = () => {
    const usedIDs = new Set(blobHolders(documents.result.map(parseJson)).map((holder) => holder.blob.id))
    const cursorRequest = transaction.objectStore("blob").openCursor()
    cursorRequest.onsuccess = () => {
      if (!cursorRequest.result) return
      const { stored }: StoredBlob = cursorRequest.result.value
      if (!usedIDs.has(String(cursorRequest.result.key)) && Date.now() - stored > UNUSED_BLOB_MS)
        cursorRequest.result.delete()
      cursorRequest.result.continue()
    }
  }
  return completion(transaction)
}

const completion = (transaction: IDBTransaction) =>
  new Promise((resolve, reject) => {
    transaction.oncomplete = resolve
    transaction.onabort = () => reject(transaction.error)
  })

/** Digests need a secure context. Without one, ids are random, and equal images are stored twice. */
async function identify(bytes: ArrayBuffer) {
  const id = isSecureContext
    ? new Uint8Array(await crypto.subtle.digest("SHA-256", bytes))
    : crypto.getRandomValues(new Uint8Array(32))
  return Array.from(id, (byte) => byte.toString(16).padStart(2, "0")).join("")
}
