/*
 * Runs the knowledge handlers through a signed-in client against a test cloud, so that validation,
 * requests and row conversion are checked together. Each test that needs the cloud calls start for
 * its own, and the first works with the services' own answers, while the PDF and market tests
 * replace single routes by cloud.answer. What the client really sent is then read back with
 * cloud.seen. The translation test needs no cloud.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import type { DesktopResult } from "#common/bridge/result.ts"
import { recordOf } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { knowledgeOperations } from "#desktop/workbench/knowledge/operations.ts"
import { translateLocalMessage } from "#desktop/workbench/translate-local-message.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"

/**
 * What the page gets when a handler throws: the reason is not part of the result, so refused input
 * and failed requests look alike here.
 */
const UNAVAILABLE = { ok: false, code: "unavailable" }

/**
 * Unwraps a successful result and throws the code of a failed one, so a test stops at the real
 * cause and not at a later assertion.
 */
function valueOf<Value>(result: DesktopResult<Value>) {
  if (!result.ok) throw new Error(result.code)
  return result.value
}

/**
 * Builds the same operations object that the desktop would serve. Sync and adoption are stubs that
 * return one unchanging account with generation 0, so no account switch happens during a test.
 */
async function start() {
  const cloud = await openCloud()
  // Registered before the sign-in, so the cloud is closed even if a later step of the setup or the
  // test fails.
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const transport = withLocalServices(fetch, { QUORVEL_LOCAL_URL: cloud.url })
  const client = await signedInClient(cloud, { backend: LOCAL_BACKEND, fetch: transport })
  const account = { ...(await client.status()), name: "" }
  const sync = { ensure: async () => account }
  const adoption = { current: () => account, generation: () => 0 }
  const bridge = knowledgeOperations(Promise.resolve({ client, sync, adoption }))
  return { cloud, client, bridge }
}

test("a document can be uploaded, found, read, and opened as its original file", async () => {
  const { client, bridge } = await start()
  const { knowledge, files, selection } = valueOf(await bridge["quorvel.resources.library"]({}))
  expect([knowledge, files, selection]).toEqual([
    [expect.objectContaining({ kind: "mine", name: "My library" })],
    [],
    { collections: [], documents: [], auto: true }
  ])
  const kb = knowledge[0]!.id
  const text = "苍鹭在浅水中捕鱼。"
  // Uploads through the client because the test needs the task IDs, and the bridge's "add" handler
  // returns nothing.
  const { task_ids } = recordOf(await client.upload([{ name: "苍鹭.txt", data: new Blob([text]) }], { kb_id: kb }))
  // An ID that the service doesn't know must still get a row, so the page can match the states to
  // its uploads.
  const uploads = (task_ids as string[]).concat("unknown")
  // Parsing runs in the background, so the progress is polled every 100 ms for up to 20 seconds. A
  // failed expectation or result inside the callback just leads to the next attempt.
  const states = await vi.waitFor(
    async () => {
      const progress = valueOf(await bridge["quorvel.resources.progress"]({}, uploads))
      expect(progress[0]?.status).toBe("SUCCESS")
      return progress
    },
    { timeout: 20_000, interval: 100 }
  )
  expect(states).toMatchObject([
    { name: "苍鹭.txt", progress: 100 },
    { name: "unknown", status: "UNKNOWN", progress: 0 }
  ])

  const found = valueOf(await bridge["quorvel.resources.find"]({}, { query: "捕鱼", collections: [kb], page: 1 }))
  expect(found).toMatchObject({ total: 1, page: 1, pages: 1, hits: [{ title: "苍鹭", collection: kb, isPdf: false }] })
  const listing = valueOf(await bridge["quorvel.resources.browse"]({}, kb, undefined, 1))
  const document = { name: "苍鹭", preview: true, download: true, isPdf: false }
  expect(listing).toMatchObject({ folders: [], total: 1, documents: [document] })

  const { id } = listing.documents[0]!
  // The text fits on page 1. Page 2 has no content, which the handler treats as an error, not as
  // an empty page.
  const read = (page: number) => bridge["quorvel.resources.read"]({}, kb, id, undefined, page)
  expect([await read(1), await read(2)]).toEqual([
    { ok: true, value: { content: text, truncated: false } },
    UNAVAILABLE
  ])
  // A text file is fetched successfully but isn't a PDF, so the value is empty. An unknown
  // identifier fails.
  expect(await bridge["quorvel.resources.original"]({}, { kb, doc: id })).toEqual({ ok: true, value: {} })
  expect(await bridge["quorvel.resources.original"]({}, { identifier: "unknown" })).toEqual(UNAVAILABLE)

  // The handler returns the stored choice, and the library must report the same one afterwards.
  const choice = { collections: [kb], documents: [], auto: false }
  expect(await bridge["quorvel.resources.select"]({}, choice)).toEqual({ ok: true, value: choice })
  expect(valueOf(await bridge["quorvel.resources.library"]({})).selection).toEqual(choice)
})

test("messages of the local services are translated, and those of a cloud are not changed", () => {
  expect(translateLocalMessage(messageText("local.partlyScanned", { pages: 14, scanned: 9 }))).toMatch(
    /^No text on 9 of 14 pages/
  )
  expect(translateLocalMessage(messageText("local.noTool", { tool: "biber" }))).toMatch(/^This document needs biber, /)
  // Texts that aren't encoded local messages pass through unchanged, even if they look like a page
  // count.
  expect(["文件没有文字", "9 页"].map(translateLocalMessage)).toEqual(["文件没有文字", "9 页"])
})

test("the original of a PDF is returned with its content", async () => {
  const { cloud, bridge } = await start()
  // Two steps are faked: the service first returns an address, and the file is then fetched from
  // there.
  cloud.answer("POST", "/knowledgebase/doc/download", () => ({ url: `${LOCAL_BACKEND}/a.pdf` }))
  cloud.answer("GET", "/a.pdf", () => new Response("%PDF-1.7 论文"), { isPublic: true })
  const original = await bridge["quorvel.resources.original"]({}, { kb: "kb", doc: "a" })
  expect(Buffer.from(valueOf(original).pdf ?? []).toString()).toBe("%PDF-1.7 论文")
  // The download address must not receive the account's credentials.
  expect(cloud.seen("GET", "/a.pdf")[0]?.headers).not.toHaveProperty("authorization")
  // Replaces the answer for the same address, to show that an HTTP error becomes a failed result.
  cloud.answer("GET", "/a.pdf", () => new Response(null, { status: 410 }), { isPublic: true })
  expect(await bridge["quorvel.resources.original"]({}, { kb: "kb", doc: "a" })).toEqual(UNAVAILABLE)
})

test("the market lists only approved knowledge bases, and only HTTPS pictures", async () => {
  const { cloud, bridge } = await start()
  // The cast lets the test pass an order that the types forbid, as a page could at run time.
  const list = (page: number, order = "doc_count") => bridge["quorvel.market.list"]({}, page, order as "doc_count")
  const items = [
    { id: "a", cover: "http://files.test/a.png", average_rating: 4.5, rating_count: 0, publisher_is_certified: true },
    {
      id: "b",
      name: "材料",
      status: "approved",
      cover: "data:image/png;base64,",
      average_rating: 4.5,
      viewable: false
    },
    { id: "c", status: "pending" }
  ]
  // With 24 items to a page and no "total_pages" in the answer, 49 items give 3 pages.
  cloud.answer("GET", "/subscription/list", () => ({ items, total: 49 }))
  const page = valueOf(await list(2))
  expect(page).toMatchObject({ page: 2, total: 49, pages: 3 })
  // "a" has no status and counts as approved, takes its ID as its name and has its cover moved to
  // HTTPS. "b" loses its data URL, and the pending "c" is dropped.
  expect(page.items).toMatchObject([
    { id: "a", name: "a", cover: "https://files.test/a.png", certified: true, viewable: true },
    { id: "b", name: "材料", cover: "", rating: 4.5, viewable: false }
  ])
  // An average over zero ratings means nothing, so it is left out.
  expect(page.items[0]).not.toHaveProperty("rating")
  expect(cloud.seen("GET", "/subscription/list").map(({ query }) => String(query))).toEqual([
    "page=2&page_size=24&order_by=doc_count&order_desc=true"
  ])
  for (const refused of [list(0), list(1.5), list(1001), list(1, "name")]) expect(await refused).toEqual(UNAVAILABLE)
  // The refused calls threw before sending, so the one valid call is the sole request.
  expect(cloud.requests).toHaveLength(1)
})

test("in the market, the root is loaded page by page, and other folders at once", async () => {
  const { cloud, bridge } = await start()
  const folders = [
    { id: "f", folder_name: "综述", parent_folder_id: "" },
    { id: "g", name: "方法", parent_id: "f" }
  ]
  cloud.answer("POST", "/subscription/browse/folders", () => folders)
  cloud.answer("POST", "/subscription/browse/docs-root", () => ({ data: [{ id: 1, doc_name: "甲" }], total: 80 }))
  cloud.answer("POST", "/subscription/browse/docs-folder", () => [
    { id: "2", title: "乙", author: ["李", 5], publish_year: 2020 }
  ])
  // The numeric ID 1 becomes text, and the empty parent of "f" is left out. The total of 80 comes
  // from the service, not from the single row.
  expect(await bridge["quorvel.market.browse"]({}, "kb", undefined, 2)).toEqual({
    ok: true,
    value: {
      folders: [
        { id: "f", name: "综述" },
        { id: "g", name: "方法", parent: "f" }
      ],
      documents: [{ id: "1", name: "甲", authors: [] }],
      total: 80
    }
  })
  // A folder's answer is a bare array, so its length is the total. The author 5 isn't text and is
  // removed.
  expect(valueOf(await bridge["quorvel.market.browse"]({}, "kb", "f"))).toMatchObject({
    documents: [{ id: "2", name: "乙", authors: ["李"], year: 2020 }],
    total: 1
  })
  expect(cloud.seen("POST", "/subscription/browse/docs-root")[0]?.body).toEqual({ kb_id: "kb", page: 2, page_size: 50 })
  expect(await bridge["quorvel.market.browse"]({}, "")).toEqual(UNAVAILABLE)
})
