/*
 * Checks the registry through real local storage: moving drafts, removal, shared titles, blocked
 * storage and the reading of older formats. Several registries over the same storage stand for
 * several windows, as each has its own memory and order counter.
 */
import { beforeEach, expect, test } from "vitest"
import { itemName, LEGACY_KEY, PREVIOUS_KEY, STORAGE_KEY } from "#renderer/session/documents/records.ts"
import { createSessionDocumentRegistry } from "#renderer/session/documents/registry.ts"

/**
 * The `ids` helper opens a new registry at each call, so its results come from storage and not
 * from the memory of the registry under test.
 */
const openWindow = (storage = () => localStorage) => createSessionDocumentRegistry(storage)
const ids = (key: string) =>
  openWindow()
    .sessionDocuments(key)
    .map(({ id }) => id)

beforeEach(() => localStorage.clear())

test("a draft's documents move to its session, and a removed document returns only with `bind`", () => {
  const registry = openWindow()
  registry.recordSessionDocument("draft-1", "latex", "a", { title: "论文", generated: true })
  registry.adoptSessionDocuments("draft-1", "s")
  // The draft's key still works after the adoption, and the document lands in the session.
  registry.recordSessionDocument("draft-1", "writing", "b")
  expect(ids("s")).toEqual(["b", "a"])

  // An empty title doesn't erase the known one, but recording the document again moves it to the
  // front.
  registry.recordSessionDocument("s", "latex", "a", { title: "" })
  expect(registry.sessionDocuments("s")[0]).toEqual({ module: "latex", id: "a", title: "论文", generated: true })
  // Every written entry gets a new order, so an identical storage proves that nothing was written.
  const stored = JSON.stringify(localStorage)
  registry.recordSessionDocument("s", "latex", "a", { title: "论文" })
  expect(JSON.stringify(localStorage)).toBe(stored)

  registry.unlinkSessionDocument("s", "b")
  registry.recordSessionDocument("s", "writing", "b")
  expect(ids("s")).toEqual(["a"])
  registry.recordSessionDocument("s", "writing", "b", { bind: true })
  expect(ids("s")).toEqual(["b", "a"])
})

test("a document has its newest title in all windows and conversations", () => {
  const one = openWindow()
  const other = openWindow()
  one.recordSessionDocument("s", "writing", "a", { title: "初稿" })
  one.updateSessionDocument("a", { title: "二稿" })
  other.updateSessionDocument("a", { title: "定稿", docType: "deck" })
  // This entry is newer but carries the first title. The separate title record still wins.
  one.recordSessionDocument("t", "writing", "a", { title: "初稿" })
  expect(one.sessionDocuments("t")).toEqual([{ module: "writing", id: "a", title: "定稿", docType: "deck" }])
})

test("without access to local storage, the documents are remembered until the page is closed", () => {
  // Throws at each access, so both reading and writing have to fall back to memory.
  const registry = openWindow(() => {
    throw new Error("denied")
  })
  registry.recordSessionDocument("s", "latex", "a")
  expect(registry.sessionDocuments("s")).toHaveLength(1)
})

const latex = (id: string) => ({ module: "latex", id })
// In turn: the oldest format with its `type` field and a null item, a newer format that takes
// precedence, a removal in the third version, a damaged newest format that hides the older one,
// and an entry whose name and value disagree.
test.for<[Record<string, unknown>, string[]]>([
  [{ [LEGACY_KEY]: { s: [{ type: "latex", id: "a" }, null, { type: "word", id: "b" }] } }, ["a", "b"]],
  [{ [PREVIOUS_KEY]: { s: [latex("a")] }, [LEGACY_KEY]: { s: [{ type: "latex", id: "b" }] } }, ["a"]],
  [{ [STORAGE_KEY]: { documents: { s: [latex("a"), latex("b")] }, unlinked: { s: ["a"] } } }, ["b"]],
  [{ [STORAGE_KEY]: "damaged", [PREVIOUS_KEY]: { s: [latex("a")] } }, []],
  [{ [itemName(["entry", "s", "a"])]: { item: latex("b"), order: 1 } }, []]
])("earlier formats and damaged records can be read (%#)", ([items, expected]) => {
  // "damaged" is stored as a valid JSON string, so this case tests a wrong shape and not a syntax
  // error.
  for (const [name, value] of Object.entries(items)) localStorage.setItem(name, JSON.stringify(value))
  expect(ids("s")).toEqual(expected)
})
