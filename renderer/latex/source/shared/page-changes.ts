// What a page has changed in a shared text. If the page ends before all of it is stored, the next page merges it with
// what others have written meanwhile, like after a lost connection.

import { applyUpdate, decodeStateVector, type Doc, encodeStateAsUpdate, encodeStateVector } from "yjs"
import { isRecord } from "#common/json.ts"

export interface PageChanges {
  /** The state vector of the document that the page has loaded. */
  base: string
  update: string
}

export const isPageChanges = (value: unknown): value is PageChanges =>
  isRecord(value) && typeof value["base"] === "string" && typeof value["update"] === "string"

export const changesSince = (document: Doc, base: Uint8Array): PageChanges => ({
  base: base.toBase64(),
  update: encodeStateAsUpdate(document, base).toBase64()
})

/** Returns false if the document doesn't continue the one that the page had loaded. Nothing can be merged then. */
export function mergeChanges(document: Doc, { base, update }: PageChanges) {
  const loaded = [...decodeStateVector(Uint8Array.fromBase64(base))]
  const known = decodeStateVector(encodeStateVector(document))
  // Every document begins with an author of its own, but an empty one has none.
  const isContinued = loaded.length > 0 && loaded.every(([author, clock]) => (known.get(author) ?? 0) >= clock)
  if (isContinued) applyUpdate(document, Uint8Array.fromBase64(update))
  return isContinued
}
