// Remembers which documents belong to which conversation. Stored in local storage, which all windows share.

import { createSignal } from "solid-js"
import type { LambrekDocumentType, SessionDocument } from "#renderer/session/documents/document.ts"
import {
  adoptedKey,
  ENTRY_PREFIX,
  itemName,
  LEGACY_KEY,
  linksOf,
  type RecordName
} from "#renderer/session/documents/records.ts"

interface Description {
  title?: string | undefined
  docType?: LambrekDocumentType | undefined
}

/**
 * Storage is passed as a function, so an error on access is caught at each use and doesn't break
 * the import.
 */
export const SessionDocumentRegistry = createSessionDocumentRegistry(() => localStorage)

export function createSessionDocumentRegistry(storage: () => Storage) {
  /** Contains only values that could not be stored. Others would hide newer values from other windows. */
  const memory = new Map<string, string>()
  // The signal has no value of its own. Without `equals: false`, setting `undefined` again would
  // notify nobody.
  const [trackChanges, refresh] = createSignal(undefined, { equals: false })
  let lastOrder = 0
  // Rises strictly within a window, even if the clock stands still or goes back: after 1000,
  // another call at 1000 gives 1001.
  const nextOrder = () => (lastOrder = Math.max(Date.now(), lastOrder + 1))
  // The browser sends this event only to other windows, so local changes call `refresh`
  // themselves. The key is null when the whole storage is cleared.
  addEventListener("storage", ({ key }) => (key === null || isRegistryItem(key)) && refresh())

  function readItems() {
    try {
      const names = Object.keys(storage()).filter(isRegistryItem)
      // Memory comes last, so a value that couldn't be stored replaces the stored one of the same
      // name.
      return new Map([...names.map((name) => [name, storage().getItem(name) ?? ""] as const), ...memory])
    } catch (error) {
      console.warn("Could not read the documents of conversations", error)
      return memory
    }
  }

  function writeItem(record: RecordName, value: unknown) {
    const name = itemName(record)
    const text = JSON.stringify(value)
    try {
      storage().setItem(name, text)
      memory.delete(name)
    } catch (error) {
      console.warn("A document's link lasts only as long as this page", error)
      memory.set(name, text)
    }
  }

  const loadLinks = () => linksOf(readItems())
  const adoptedSession = (key: string) => adoptedKey(readItems(), key)

  function sessionDocuments(key: string | undefined): readonly SessionDocument[] {
    // Tracked before the key is checked, so that a caller without a key still subscribes.
    trackChanges()
    return (key && loadLinks().documents.get(adoptedSession(key))) || []
  }

  function isSessionDocumentUnlinked(key: string, id: string) {
    trackChanges()
    return loadLinks().unlinked.get(adoptedSession(key))?.includes(id) ?? false
  }

  /** Adds a document to a conversation. If the user has removed it from there, this has no effect without `bind`. */
  function recordSessionDocument(
    givenKey: string | undefined,
    module: string,
    id: string,
    options: Description & { generated?: boolean; bind?: boolean } = {}
  ) {
    if (!givenKey || !id) return
    const { documents, unlinked } = loadLinks()
    // New entries are saved under the session's key even if the caller still uses the draft's.
    const key = adoptedSession(givenKey)
    if (unlinked.get(key)?.includes(id) && !options.bind) return
    const listedDocuments = documents.get(key) ?? []
    const existing = listedDocuments.find((item) => item.id === id)
    const item = {
      module,
      id,
      title: options.title || existing?.title,
      docType: options.docType ?? existing?.docType,
      generated: options.generated || existing?.generated
    }
    // The list of keys makes both texts use the same properties in the same order. They are equal
    // only if the document is already first and unchanged; then a write would only wake the other
    // windows. A document further down continues and moves to the front.
    if (!options.bind && JSON.stringify(item) === JSON.stringify(listedDocuments[0], Object.keys(item))) return
    writeItem(["entry", key, id], { item, order: nextOrder() })
    // Cancels an earlier removal, which would otherwise keep hiding the new entry.
    if (options.bind) writeItem(["unlink", key, id], { value: false, order: nextOrder() })
    refresh()
  }

  /** Changes the title or type of a document in all conversations. */
  function updateSessionDocument(id: string, { title, docType }: Description) {
    // The listed documents already include separate titles and types, so the comparison is with
    // what is shown now. A document without a visible link changes nothing.
    const entries = [...loadLinks().documents.values()].flat().filter((item) => item.id === id)
    const isRetitled = title && entries.some((item) => item.title !== title)
    const isRetyped = docType && entries.some((item) => item.docType !== docType)
    if (isRetitled) writeItem(["title", id], title)
    if (isRetyped) writeItem(["type", id], docType)
    if (isRetitled || isRetyped) refresh()
  }

  function unlinkSessionDocument(key: string, id: string) {
    // The entry itself stays stored. A draft's key can be used as it is, because reading maps it
    // to the session.
    writeItem(["unlink", key, id], { value: true, order: nextOrder() })
    refresh()
  }

  function adoptSessionDocuments(draftKey: string, sessionID: string) {
    // One record moves everything: the draft's items keep their names and are regrouped whenever
    // the links are read.
    writeItem(["adopt", draftKey], sessionID)
    refresh()
  }

  return {
    sessionDocuments,
    isSessionDocumentUnlinked,
    recordSessionDocument,
    updateSessionDocument,
    unlinkSessionDocument,
    adoptSessionDocuments
  }
}

const isRegistryItem = (name: string) => name.startsWith(ENTRY_PREFIX) || name.startsWith(LEGACY_KEY)
