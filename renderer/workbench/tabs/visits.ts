// The documents that an account has opened, newest first. All windows share the list through local storage.

import { isRecord } from "#common/json.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import { recentsScope, scopeIdentity } from "#renderer/workbench/scope-key.ts"
import type { WorkspaceTarget } from "#renderer/workbench/tabs/workspace-tab.ts"

interface DocumentVisit {
  kind: "word" | "latex"
  id: string
  /**
   * The time comes from `Date.now()`, but nothing here sorts by it. The order of the list is the
   * position of its entries.
   */
  opened: number
}

const PREFIX = "quorvel.documents.visits."
const MAX_VISITS = 50
const MAX_LEGACY_VISITS = 20

/** `scope` is a `recentsScope`. */
export const readDocumentVisits = (scope: string) => (scope ? readList(PREFIX + scope).filter(isVisit) : [])

export function recordTabVisit(conversationScope: string, { module, targetID: id, manuscriptReview }: WorkspaceTarget) {
  const identity = scopeIdentity(conversationScope)
  // A tab without a target id shows a module's home, so there is no document to list.
  if (!identity || !id || manuscriptReview || module === "review") return
  const scope = recentsScope(identity.environment, identity.accountID)
  const kind = module === "latex" ? "latex" : "word"
  // The old entry is left out before the new one goes in front, so a document is listed once. With
  // latex p before word d, opening d again gives word d, latex p.
  writeVisits(scope, [{ kind, id, opened: Date.now() }, ...otherVisits(scope, kind, id)])
}

export function forgetDocumentVisit(scope: string, kind: DocumentVisit["kind"], id: string) {
  writeVisits(scope, otherVisits(scope, kind, id))
}

/** Returns ids of writing documents that an earlier version has stored without times. */
export const legacyWordVisits = (backend: string, accountID: string) =>
  readList(`quorvel.word.recent.${backend}.${accountID}`)
    .filter((id): id is string => typeof id === "string" && id !== "")
    .slice(0, MAX_LEGACY_VISITS)

const otherVisits = (scope: string, kind: DocumentVisit["kind"], id: string) =>
  readDocumentVisits(scope).filter((visit) => visit.kind !== kind || visit.id !== id)

function writeVisits(scope: string, visits: DocumentVisit[]) {
  // Cuts from the end, where the oldest visits are: a 51st visit drops the first one made.
  writeLocal(PREFIX + scope, visits.slice(0, MAX_VISITS))
  // The event carries no list, so listeners have to read it again.
  sendEvent("quorvel:documents-recents")
}

function readList(key: string): unknown[] {
  const stored = readLocal(key)
  return Array.isArray(stored) ? stored : []
}

/**
 * Entries that fail this check are skipped on reading, and vanish from storage at the next write,
 * which starts from the filtered list.
 */
const isVisit = (value: unknown): value is DocumentVisit =>
  isRecord(value) &&
  (value["kind"] === "word" || value["kind"] === "latex") &&
  typeof value["id"] === "string" &&
  value["id"] !== "" &&
  Number.isFinite(value["opened"])
