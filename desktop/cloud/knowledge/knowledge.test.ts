/*
 * Tests the client's knowledge features against a test cloud whose replies are set by method and
 * path. A fixture opens the cloud for each test and answers the list of knowledge bases, on which
 * many access checks depend. The tests call a signed-in client, then compare its results and the
 * request bodies that the cloud has seen. Those bodies accumulate during a test, so a count that
 * stays the same proves that a refused call sent nothing. Paging, search hits and upload progress
 * are pure functions and are called directly.
 */
import { readFileSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { test as base, expect } from "vitest"
import * as z from "zod/mini"
import type { KnowledgeSelection } from "#common/cloud/knowledge.ts"
import { contentPage } from "#desktop/cloud/knowledge/excerpt.ts"
import { resourceHit } from "#desktop/cloud/knowledge/search.ts"
import { resourceProgress } from "#desktop/cloud/knowledge/upload.ts"
import { signedInClient, signIn } from "#test/cloud/client.ts"
import { type Cloud, openCloud } from "#test/cloud/cloud.ts"

const test = base.extend<{ cloud: Cloud }>({
  // oxlint-disable-next-line no-empty-pattern -- Vitest reads a fixture's needs from this pattern.
  async cloud({}, use) {
    // The cloud is disposed of when this function ends. It therefore has to wait for `use`, which
    // lasts as long as the test.
    await using cloud = await openCloud()
    cloud.answer("POST", "/knowledgebase/list", () => BASES)
    await use(cloud)
  }
})

/**
 * Only the first two may be listed. The others are deleted, temporary or without an id, and the
 * field `secret` must not get through.
 */
const BASES = [
  { id: "kb-1", name: "我的知识库", type: "personal", role: "owner", secret: 1 },
  { id: "kb-2", name: "", type: "public" },
  { id: "gone", deleted: true },
  { id: "files", type: "temporary" },
  { name: "no id" }
]
const bodies = (cloud: Cloud, path: string) => cloud.seen("POST", path).map(({ body }) => body)
const changed = { code: "account-changed" }

test("the account's knowledge bases are listed, and a failed request is not taken for an empty list", async ({
  cloud
}) => {
  const client = await signedInClient(cloud)
  expect(await client.knowledge()).toEqual([
    { id: "kb-1", name: "我的知识库", type: "personal", role: "owner" },
    { id: "kb-2", name: "", type: "public" }
  ])
  // A list wrapped in an object is not the expected format. It must fail, because an empty result
  // would look like an account without knowledge bases.
  cloud.answer("POST", "/knowledgebase/list", () => ({ items: [] }))
  await expect(client.knowledge()).rejects.toThrow("格式异常")
})

// The columns are name, text, offset, budget in bytes and expected page. The budget includes the
// two enclosing quotes: four escaped quotes take 4 × 2 + 2 = 10 bytes, and two Chinese characters
// 2 × 3 + 2 = 8. A lone half of a surrogate pair is escaped to six bytes, while the whole pair
// takes four, so "ab" with a half needs 10 bytes and doesn't fit into 7.
test.for<[string, string, number, number, object]>([
  ["an empty text", "", 9, 10, { content: "", total_chars: 0, truncated: false }],
  ["an offset past the end", "abc", 5, 10, { content: "", total_chars: 3, truncated: false }],
  ["quotes, of two bytes each", '"'.repeat(9), 0, 10, { content: '""""', next_offset: 4 }],
  ["Chinese, of three", "知识库检索", 1, 8, { content: "识库", next_offset: 3 }],
  ["no half of a character", "ab𠮷", 0, 7, { content: "ab", next_offset: 2 }],
  ["whole characters alone", "a𠮷𠮷", 0, 10, { content: "a𠮷", next_offset: 3 }],
  ["the rest", "ab𠮷", 2, 11, { content: "𠮷", truncated: false }]
])("a page of %s", ([, text, offset, budget, page]) => {
  expect(contentPage(text, offset, budget)).toMatchObject(page)
})

test("an offset inside a character fails, and so does a budget that is too small for one character", () => {
  expect(() => contentPage("𠮷", 1, 100)).toThrow("next_offset")
  // The character needs 4 + 2 = 6 bytes. Without the error, the next offset would be 0 again and a
  // reader would never get ahead.
  expect(() => contentPage("𠮷", 0, 3)).toThrow("预算不足")
})

test("uploaded files are read, and share the space for the text", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  // The numeric id must match the requested "1", and the row "other", which nobody requested, must
  // disappear.
  const rows = [{ id: 1, content: "短" }, { id: "2", content: "长".repeat(11_000), size: 7 }, { id: "other" }]
  cloud.answer("POST", "/knowledgebase/temporary/content", () => rows)
  const [short, long, ...others] = await client.content(["1", "2"])
  expect([short, others]).toEqual([{ id: 1, content: "短" }, []])
  // The short text takes 3 + 2 = 5 of the 30,000 bytes. The long one gets the other 29,995, and
  // (29,995 - 2) / 3 leaves room for 9997 whole characters.
  expect(long).toMatchObject({ size: 7, total_chars: 11_000, truncated: true, next_offset: 9997 })
  expect(await client.content(["1"], { offset: 1 })).toEqual([{ id: 1, content: "", total_chars: 1, truncated: false }])

  // Each text takes 980 × 3 + 2 = 2942 bytes, just below an equal share of 3000. All ten fit, so
  // the rows come back unchanged.
  const notes = Array.from({ length: 10 }, (_, id) => ({ id, content: "记".repeat(980) }))
  cloud.answer("POST", "/knowledgebase/temporary/content", () => notes)
  expect(await client.content(notes.map(({ id }) => String(id)))).toEqual(notes)

  cloud.answer("POST", "/knowledgebase/temporary/content", () => rows)
  rows[0]!.content = ""
  // The text is now empty, so it is the metadata alone that exceeds the limit.
  Object.assign(rows[0]!, { abstract: "x".repeat(40_000) })
  await expect(client.content(["1"])).rejects.toThrow("请逐份读取")
  for (const ids of [[], [" "], Array(11).fill("1")]) await expect(client.content(ids)).rejects.toThrow("1–10")
  await expect(client.content(["1"], { page: 0 })).rejects.toThrow("无效")
})

test("only documents on the given page that allow a preview are read, and only for one account", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  const data = [
    { id: "a", access: ["preview"] },
    { id: "b", access: ["preview"] },
    { id: "c", access: ["download"] }
  ]
  cloud.answer("POST", "/knowledgebase/doc/list", () => ({ data, total: 60 }))
  cloud.answer("POST", "/knowledgebase/doc/preview", async ({ json }) => {
    const { doc_id } = await json(z.object({ doc_id: z.string() }))
    // The link of the PDF must not appear as its text.
    return doc_id === "a" ? { type: "md", content: "# 引言" } : { type: "pdf", content: "https://x" }
  })
  const target = { kb_id: "kb-1", page: 2 }
  // The results follow the order of the requested ids, not that of the list.
  expect(await client.content(["b", "a"], target)).toMatchObject([
    { id: "b", kb_id: "kb-1", content: "", status: "unavailable" },
    { id: "a", content: "# 引言", truncated: false, status: "success" }
  ])
  expect(bodies(cloud, "/knowledgebase/doc/list")).toEqual([{ kb_id: "kb-1", page: 2, page_size: 50 }])

  await expect(client.content(["a", "c"], target)).rejects.toThrow("quorvel_documents")
  await expect(client.content(["a"], { kb_id: "gone" })).rejects.toThrow("无权访问")
  // Both refusals came before any preview request, so these are still the two from the first call.
  expect(bodies(cloud, "/knowledgebase/doc/preview")).toHaveLength(2)

  // The account changes while the first document is being answered. One more request is seen, for
  // "a", and "b" is never requested.
  cloud.answer("POST", "/knowledgebase/doc/preview", () => client.adopt(signIn(cloud, { userID: "user-2" })))
  await expect(client.content(["a", "b"], target)).rejects.toMatchObject(changed)
  expect(bodies(cloud, "/knowledgebase/doc/preview")).toHaveLength(3)
})

test("passages are found only in the account's knowledge bases, and contain the name of their knowledge base", async ({
  cloud
}) => {
  const client = await signedInClient(cloud)
  const items = [{ title: "甲" }, { title: "乙", collection_id: "kb-2" }, { title: "丙" }]
  cloud.answer("POST", "/search/precise/chunks", () => ({ items, took: 3 }))
  // The result is cut to the limit of 2, but the total still counts all three items. The first
  // item names no collection and two were passed, so it gets no name. The second belongs to a
  // knowledge base whose name is empty.
  expect(await client.search({ query: "图像", collections: ["kb-1", "kb-1"], limit: 2 })).toEqual({
    items: [{ title: "甲" }, { title: "乙", collection_id: "kb-2" }],
    took: 3,
    total: 3
  })
  // With a single collection, an item that names none must come from it, so its name can be added.
  expect((await client.search({ query: "图像", collections: ["kb-1"], identifiers: ["x"] })).items[0]).toEqual({
    title: "甲",
    kb_name: "我的知识库"
  })
  expect(bodies(cloud, "/search/precise/chunks")).toMatchObject([
    { collection_ids: ["kb-1"], filters: {}, page_size: 2 },
    { filters: { identifier: ["x"] }, page_size: 6 }
  ])
  for (const wrong of [{ query: " " }, { collections: [] }, { limit: 21 }, { identifiers: Array(11).fill("x") }])
    await expect(client.search({ query: "图像", collections: ["kb-1"], ...wrong })).rejects.toThrow()
  await expect(client.search({ query: "图像", collections: ["gone"] })).rejects.toThrow("无权访问")
  // The wrong queries and the inaccessible knowledge base were refused before a search was sent.
  expect(bodies(cloud, "/search/precise/chunks")).toHaveLength(2)

  cloud.answer("POST", "/search/precise", () => ({ items: null }))
  await expect(client.find({ query: "图像", collections: ["kb-1"], page: 1 })).rejects.toThrow("格式异常")
})

test("a search result is built from any fields that the service provides", () => {
  const empty = { authors: [], types: [], journal: "", publisher: "", collection: "", doi: "", volume: "", issue: "" }
  // A highlight that is a list instead of an object yields neither a marked title nor snippets.
  // The title falls back to the file name, and a lone start page stands for the whole range.
  expect(resourceHit({ identifier: "x", doc_name: "论文.pdf", start_page: 3, highlight: ["?"] })).toEqual({
    ...empty,
    identifier: "x",
    title: "论文.pdf",
    marked: "",
    snippets: [],
    pages: "3"
  })
  // Contents and pages are matched by position. The blank and the number are dropped without
  // shifting the rest, so "c" keeps page 5, and "d" is beyond the limit of three snippets.
  const highlight = { title: ["", "<em>论</em>文"], content: ["a", " ", 5, "b", "c", "d"], pages: [1, 2, 3, null, 5] }
  const item = { highlight, author: "李", publish_year: 2020, start_page: 3, end_page: "9", volume: 4 }
  expect(resourceHit(item)).toMatchObject({
    marked: "<em>论</em>文",
    snippets: [{ text: "a", page: 1 }, { text: "b" }, { text: "c", page: 5 }],
    authors: ["李"],
    year: 2020,
    pages: "3-9",
    volume: "4"
  })
})

test("files are uploaded if the quota allows it", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  const file = (name: string, size = 10) => ({ name, data: new Blob(["x".repeat(size)]) })
  cloud.answer("GET", "/knowledgebase/quota", () => ({ max_size: 20, upload_bytes: 30 }))
  const forms: object[] = []
  for (const path of ["/knowledgebase/doc/upload", "/knowledgebase/temporary/upload-file"])
    cloud.answer("POST", path, async ({ form }) => {
      const { fields, files } = await form(1000)
      forms.push([Object.fromEntries(fields), ...files.map(({ name }) => name)])
      return { task_ids: ["t"] }
    })
  // Both limits are inclusive: one file has exactly 20 bytes, and together they have 30. The case
  // of the extension doesn't matter.
  expect(await client.upload([file("论文.PDF", 20), file("a.md")])).toEqual({ task_ids: ["t"] })
  await client.upload([file("a.txt")], { kb_id: "kb-1" })
  expect(forms).toEqual([
    [{}, "论文.PDF", "a.md"],
    [{ kb_id: "kb-1", parse_mode: "standard" }, "a.txt"]
  ])

  // In order: no file, an empty file, an extension that isn't accepted, a file one byte too large,
  // and two files that are fine alone but have 31 bytes together.
  const refused = [
    [],
    [file("a.md", 0)],
    [file("a.markdown")],
    [file("a.md", 21)],
    [file("a.md", 20), file("b.md", 11)]
  ]
  // Eleven files of one byte stay within both sizes, so only their number can be the reason.
  for (const files of [...refused, Array(11).fill(file("a.md", 1))])
    await expect(client.upload(files)).rejects.toThrow("exceeds quota")
  // A quota that lacks a limit is an error, and is not taken for unlimited space.
  cloud.answer("GET", "/knowledgebase/quota", () => ({ max_size: 20 }))
  await expect(client.upload([file("a.md")])).rejects.toThrow("Invalid upload quota")
  expect(forms).toHaveLength(2)
})

test("the progress of every upload is reported", () => {
  const rows = [
    { id: "a", file_name: "论文.pdf", status: "parsing", progress_target: 130 },
    { id: "b", progress: "soon", message: "扫描件没有文字" }
  ]
  // The order is that of the ids. Progress is capped at 100 and is 0 if it isn't a number. An
  // upload without a row is UNKNOWN, whereas a row without a status keeps an empty one.
  expect(resourceProgress(rows, ["b", "a", "c"])).toEqual([
    { id: "b", name: "b", status: "", progress: 0, message: "扫描件没有文字" },
    { id: "a", name: "论文.pdf", status: "PARSING", progress: 100, message: "" },
    { id: "c", name: "c", status: "UNKNOWN", progress: 0, message: "" }
  ])
})

test("the agent's search scope may contain only the account's own knowledge bases, and is saved", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  const everything = { collections: [], documents: [], auto: true }
  cloud.answer("POST", "/knowledgebase/temporary/list", () => [{ id: "f1" }])
  expect(await client.clientSelection()).toEqual(everything)

  const chosen: KnowledgeSelection = { collections: ["kb-1", "kb-1"], documents: ["f1"], auto: false }
  const saved = { ...chosen, collections: ["kb-1"] }
  expect(await client.clientSelection(chosen)).toEqual(saved)
  expect(await client.clientSelection()).toEqual(saved)
  const file = join(client.config.directory, "selection.json")
  // The file contains `auto` only when it is true, so it is taken out of the expected content.
  const { auto: _, ...selection } = saved
  const stored = { userID: "user-1", backend: client.backend, version: 3, selection }
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual(stored)
  if (process.platform !== "win32") expect(statSync(file).mode & 0o777).toBe(0o600)

  // Eleven equal ids fail as well, because the length is checked before duplicates are removed.
  for (const wrong of [{ collections: ["gone"] }, { documents: ["f2"] }, { documents: Array(11).fill("f1") }])
    await expect(client.clientSelection({ ...chosen, ...wrong })).rejects.toThrow(/unavailable|Invalid/)
  expect(await client.clientSelection()).toEqual(saved)

  // Version 1 keeps its documents, but its collections are ignored and the scope becomes
  // automatic.
  writeFileSync(file, JSON.stringify({ ...stored, version: 1 }))
  expect(await client.clientSelection()).toEqual({ ...everything, documents: ["f1"] })
  // The first two can't be read as a record. The third is valid JSON of the right account, but its
  // collections are not a list. All must end in a scope that allows nothing.
  const damaged = ['{"userID":', "", JSON.stringify({ ...stored, selection: { ...selection, collections: "kb-1" } })]
  for (const text of damaged) {
    writeFileSync(file, text)
    expect(await client.clientSelection()).toEqual({ ...everything, auto: false, isLost: true })
  }
  // An intact file of another account is not damage, so the second user gets the default and not
  // the lost selection.
  writeFileSync(file, JSON.stringify(stored))
  await client.adopt(signIn(cloud, { userID: "user-2" }))
  expect(await client.clientSelection()).toEqual(everything)
})

test("a writing document can be selected only if it can be opened", async ({ cloud }) => {
  const client = await signedInClient(cloud)
  const id = "0b9f6f0e-5c1d-4c58-9d52-3f1d6a7b8c90"
  cloud.answer("GET", "/writing/documents/{id}", ({ params }) =>
    params.id === id ? {} : new Response(null, { status: 404 })
  )
  expect([await client.writingSelection(id), await client.writingSelection()]).toEqual([id, id])
  // The changed id is still a valid UUID, so it reaches the service, which answers 404. The next
  // one fails the format check.
  await expect(client.writingSelection(id.replace("0b", "1b"))).rejects.toThrow("404")
  await expect(client.writingSelection("../x")).rejects.toThrow("ID 无效")
  // The elements are awaited in order: the failed attempts left the selection alone, null clears
  // it, and the last call reads the cleared state.
  expect([
    await client.writingSelection(),
    await client.writingSelection(null),
    await client.writingSelection()
  ]).toEqual([id, undefined, undefined])
})

test.for<[unknown, string]>([
  ["https://files.test/论文?sig=1", "https://files.test/%E8%AE%BA%E6%96%87?sig=1"],
  [{ signedUrl: "https://files.test/a" }, "https://files.test/a"],
  [{ url: "http://files.test/a" }, "无效下载地址"],
  ["https://me:pw@files.test/a", "无效下载地址"],
  [{}, "未返回文件下载地址"]
])("the answer %j to a download request results in %s", async ([answer, outcome], { cloud }) => {
  const client = await signedInClient(cloud)
  cloud.answer("POST", "/knowledgebase/doc/download", () => Response.json(answer))
  // Errors become their message, so that one column can hold either an address or a failure.
  const address = await client.downloadURL("kb-1", "a", "original").catch((error: Error) => error.message)
  expect(address).toContain(outcome)
})

test("a public document is requested only after the service confirms it, and for the same account", async ({
  cloud
}) => {
  const client = await signedInClient(cloud)
  const available = { items: { "10.1/a": { public_download_available: true } } }
  cloud.answer("POST", "/public-kb/download-availability", () => available)
  cloud.answer("POST", "/public-kb/download", () => ({ url: "https://files.test/a" }))
  expect(await client.publicDownloadURL("10.1/a")).toBe("https://files.test/a")
  // An ordinary object inherits "constructor", so a plain lookup would find something. The line
  // break is refused before any request.
  for (const [identifier, message] of [
    ["constructor", "尚未确认"],
    ["10.1/a\n", "原始 identifier"]
  ] as const)
    await expect(client.publicDownloadURL(identifier)).rejects.toThrow(message)

  cloud.answer("POST", "/public-kb/download-availability", async () => {
    await client.adopt(signIn(cloud, { userID: "user-2" }))
    return available
  })
  await expect(client.publicDownloadURL("10.1/a")).rejects.toMatchObject(changed)
  // The one request is from the successful call at the start.
  expect(bodies(cloud, "/public-kb/download")).toHaveLength(1)
})
