// The storage format of the links between conversations and documents. Each link is an item of its own, so that windows
// can't overwrite each other's changes.

import { listOf, parseJson, recordOf } from "#common/json.ts"
import { lambrekDocumentType, type SessionDocument } from "#renderer/session/documents/document.ts"

/**
 * The colon keeps these names apart from the older keys below, which have an "s" in its place.
 */
export const ENTRY_PREFIX = "quorvel.session-document:"
// Earlier formats, newest first, with all links in one item. They are only read.
export const STORAGE_KEY = "quorvel.session-documents.v3"
export const PREVIOUS_KEY = "quorvel.session-documents.v2"
/**
 * Also the beginning of the two newer keys, so a prefix check with it matches all three.
 */
export const LEGACY_KEY = "quorvel.session-documents"

/**
 * For `title` and `type` the second part is a document's id, for `adopt` the key of a draft.
 */
export type RecordName = ["entry" | "unlink", key: string, id: string] | ["adopt" | "title" | "type", key: string]

/** By conversation key, with the most recent documents first. */
interface Links {
  documents: Map<string, SessionDocument[]>
  unlinked: Map<string, string[]>
}

/**
 * A statement about one document in one conversation. The highest `order` wins.
 */
interface Fact<Value> {
  key: string
  id: string
  value: Value
  order: number
}

/**
 * JSON keeps the parts distinct whatever characters they contain: an entry ends in
 * `["entry","s","a"]`.
 */
export const itemName = (name: RecordName) => ENTRY_PREFIX + JSON.stringify(name)

/**
 * Collects facts from the older format and the single items, merges them by conversation, and only
 * then applies removals and descriptions. Items with an unexpected shape are skipped one by one,
 * so they don't affect the others.
 */
export function linksOf(items: ReadonlyMap<string, string>): Links {
  const { entries, unlinks } = readOlderFacts(items)
  for (const [name, text] of items) {
    const nameParts = name.startsWith(ENTRY_PREFIX) && parseJson(name.slice(ENTRY_PREFIX.length))
    const [kind, key, id]: unknown[] = listOf(nameParts)
    if (typeof key !== "string" || typeof id !== "string") continue
    const { order, item, value } = recordOf(parseJson(text))
    if (typeof order !== "number") continue
    const document = documentOf(item)
    // The id in the name must match the one in the value, otherwise the entry is ignored.
    if (kind === "entry" && document?.id === id) entries.push({ key, id, value: document, order })
    if (kind === "unlink" && typeof value === "boolean") unlinks.push({ key, id, value, order })
  }

  const readItem = (name: RecordName) => parseJson(items.get(itemName(name)) ?? "null")
  // Facts saved under a draft and under its session fall into one group, so the newest of both
  // decides.
  const byConversation = <Value>(facts: Fact<Value>[]) =>
    [...Map.groupBy(facts, ({ key }) => adoptedKey(items, key))].map(
      ([key, facts]) => [key, newestFacts(facts)] as const
    )

  // A later `false` cancels an earlier removal.
  const unlinked = new Map(
    byConversation(unlinks).map(([key, facts]) => [key, facts.filter(({ value }) => value).map(({ id }) => id)])
  )
  // Spread last, so a separate title or type overrides the one in the entry, in every
  // conversation.
  const withDescription = ({ value, id }: Fact<SessionDocument>) => ({
    ...value,
    ...toDescription(readItem(["title", id]), readItem(["type", id]))
  })
  // The orders of entries and removals aren't compared: a newer entry alone doesn't bring a
  // removed document back.
  const documents = new Map(
    byConversation(entries).map(([key, facts]) => [
      key,
      facts.filter(({ id }) => !unlinked.get(key)?.includes(id)).map(withDescription)
    ])
  )
  return { documents, unlinked }
}

/** Returns the session that a draft has become, or `key` itself. */
export function adoptedKey(items: Pick<ReadonlyMap<string, string>, "get">, key: string) {
  // Follows one step only; the session found isn't looked up again.
  const session = parseJson(items.get(itemName(["adopt", key])) ?? "null")
  return (typeof session === "string" && session) || key
}

/**
 * Returns the newest fact for each document, most recent first. If two have the same order, the later one in the list
 * wins.
 */
function newestFacts<Value>(facts: Fact<Value>[]) {
  // The sort is stable and `Map` keeps the last value per id: of orders 3 and 7, the fact with 7
  // remains.
  const newestByID = new Map(facts.toSorted((a, b) => a.order - b.order).map((fact) => [fact.id, fact]))
  return [...newestByID.values()].sort((a, b) => b.order - a.order)
}

function readOlderFacts(items: ReadonlyMap<string, string>) {
  // Only the newest format present is read. If its content is damaged, older ones aren't tried.
  const name = [STORAGE_KEY, PREVIOUS_KEY, LEGACY_KEY].find((name) => items.has(name))
  const stored = recordOf(name && parseJson(items.get(name) ?? "null"))
  const { documents, unlinked } = name === STORAGE_KEY ? stored : { documents: stored, unlinked: {} }

  const entries = Object.entries(recordOf(documents)).flatMap(([key, list]) =>
    listOf(list).flatMap((item, index): Fact<SessionDocument>[] => {
      const { type, id } = recordOf(item)
      const value = documentOf(name === LEGACY_KEY ? { module: type, id } : item)
      // Old lists have no order, so the position supplies one: index 0 gets -1 and index 1 gets
      // -2. This keeps their sequence and ranks them below new records, whose orders are
      // timestamps.
      return value ? [{ key, id: value.id, value, order: -1 - index }] : []
    })
  )
  const unlinks = Object.entries(recordOf(unlinked)).flatMap(([key, ids]) =>
    listOf(ids).flatMap((id): Fact<boolean>[] => (typeof id === "string" ? [{ key, id, value: true, order: -1 }] : []))
  )
  return { entries, unlinks }
}

function documentOf(item: unknown): SessionDocument | undefined {
  const { module, id, title, docType, generated } = recordOf(item)
  if (typeof module !== "string" || typeof id !== "string") return undefined
  return { module, id, ...toDescription(title, docType), ...(generated === true && { generated }) }
}

function toDescription(title: unknown, type: unknown) {
  const docType = lambrekDocumentType(type)
  return { ...(typeof title === "string" && { title }), ...(docType && { docType }) }
}
