/*
 * Runs the writing client against a local test cloud and checks which requests it sends, what ends
 * up stored and which errors the caller sees. The figure tests call insertWritingFigure directly
 * on plain document trees, while the others go through a signed-in client whose backend answers
 * are set by route. An answer set later in a test replaces an earlier one, which is how a stored
 * state is made to go wrong halfway. Several tests repeat the same call, because a repeated
 * insertion or import must not write twice.
 */
import { createHash, randomUUID } from "node:crypto"
import { expect, onTestFinished, test } from "vitest"
import { recordOf } from "#common/json.ts"
import { insertWritingFigure } from "#desktop/cloud/writing/figure.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveWriting } from "#test/cloud/writing.ts"

const SRC = "https://images.test/a.png"
const PNG = Buffer.from("89504e470d0a1a0a00", "hex")
const block = (block_id: string) => ({
  type: "paragraph",
  attrs: { block_id },
  content: [{ type: "text", text: "正文" }]
})
const tree = (...ids: string[]) => ({ type: "doc", content: ids.map(block) })
const action = (more: object = {}) => ({ kind: "insert_figure", new_block_id: "f", src: SRC, ...more })
/**
 * Reduces a document to its block ids in order, so that a test can compare positions without
 * spelling out whole blocks.
 */
const idsIn = (document: unknown) =>
  (recordOf(document)["content"] as object[]).map((each) => recordOf(recordOf(each)["attrs"])["block_id"])

/**
 * Gives each test its own cloud and client. The disposal is registered before anything else can
 * fail, so the cloud is closed even when signing in throws.
 */
async function start(config = {}) {
  const cloud = await openCloud()
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  return { cloud, writing: serveWriting(cloud), client: await signedInClient(cloud, config) }
}

test("a figure is inserted after the given block or at the end, and only once", () => {
  expect(idsIn(insertWritingFigure(tree("a", "b"), action({ after_block_id: "a" })))).toEqual(["a", "f", "b"])
  expect(idsIn(insertWritingFigure(tree(), action()))).toEqual(["f"])
  const inserted = insertWritingFigure(tree("a"), action({ caption_text: "图 1", batch_id: "b1" }))
  // The block id "f" is what marks the figure as present. The second action has no caption or
  // batch, yet the document comes back as the same object, which toBe checks by identity.
  expect(insertWritingFigure(inserted, action())).toBe(inserted)
  expect(recordOf(inserted)["content"]).toMatchObject([
    {},
    {
      attrs: { pending_kind: "insert", pending_batch_id: "b1" },
      content: [{ attrs: { src: SRC, alt: "" } }, { type: "caption", content: [{ text: "图 1" }] }]
    }
  ])
})

// Each row holds a document, the fields that override a valid action, and a part of the expected
// message. In the row with tree("f") the id belongs to a paragraph, so it is a conflict and not a
// repeated insertion as in the test above.
test.for<[unknown, object, string]>([
  [{ slides: [] }, {}, "不支持图片插入"],
  [tree(), { new_block_id: "" }, "稳定的块编号"],
  [tree(), { src: "http://images.test/a.png" }, "不安全"],
  [tree(), { src: "https://a:b@images.test/a.png" }, "不安全"],
  [tree(), { caption_text: "见 {{cite:x}}" }, "原编辑器"],
  [tree("f"), {}, "块编号冲突"],
  [tree(), { after_block_id: "gone" }, "插图位置已变化"]
])("refuses to change %j by %j", ([document, more, message]) => {
  expect(() => insertWritingFigure(document, action(more))).toThrow(message)
})

test("a generated image is inserted into a document once, based on the version that was read", async () => {
  const { cloud, writing, client } = await start()
  const document = writing.addDocument("论文", { content_json: tree("a") })
  const { id, updated_at } = document
  cloud.answer("GET", "/writing/images", () => [{ id: "7", url: SRC }])
  const insert = () => client.reuseGeneratedImage("writing.image_insert", { image_id: "7", document_id: id })
  expect(await insert()).toEqual({ document_id: id, inserted: true, images: [{ id: "7", url: SRC }] })
  // The repeated call must find the figure and send nothing. The single PATCH expected below
  // proves it, since toMatchObject also compares the length of an array.
  await insert()
  expect(idsIn(document.content_json)).toEqual(["a", "quorvel-image-7"])
  expect(cloud.seen("PATCH", `/writing/documents/${id}`).map(({ body }) => body)).toMatchObject([
    { base_content_json: tree("a"), base_updated_at: updated_at }
  ])

  // From here on the PATCH succeeds without storing anything. The client must therefore notice
  // that the figure is absent when it reads the document back, and not rely on the successful
  // answer.
  cloud.answer("PATCH", "/writing/documents/{id}", () => ({}))
  const other = writing.addDocument("空", { content_json: tree() })
  await expect(
    client.reuseGeneratedImage("writing.image_insert", { image_id: "7", document_id: other.id })
  ).rejects.toThrow("插图回读未确认")
})

test("a generated image is uploaded to a LaTeX project once, and compared with the stored file", async () => {
  const storage = new Map<string, Buffer>()
  const authURL = "https://storage.test"
  const { cloud, client } = await start({
    authURL,
    // Serves the stored files from memory and passes other addresses on to the real fetch, so that
    // requests to the test cloud still work.
    fetch: async (url: string, init: RequestInit) => {
      const stored = storage.get(url)
      return stored ? new Response(new Uint8Array(stored)) : fetch(url, init)
    }
  })
  const project_id = String(
    recordOf(await client.ecosystem("latex.create", { title: "论文", engine: "xelatex" }))["id"]
  )
  // The path follows from the SHA-256 of the bytes, as in projectImagePath. The same image thus
  // gets the same path on each import, and the second call can recognise it.
  const path = `agent-images/${createHash("sha256").update(PNG).digest("hex")}.png`
  const storage_url = `${authURL}/storage/v1/object/public/latex-assets/${project_id}/a.png`
  let bytes = PNG
  cloud.answer("GET", "/writing/images", () => [{ id: "7", url: SRC }])
  cloud.answer(
    "GET",
    "/writing/images/{id}/download",
    () =>
      new Response(new Uint8Array(bytes), {
        headers: { "content-type": "image/png", "content-length": `${bytes.length}` }
      })
  )
  cloud.answer("GET", "/latex/projects/{id}/files/{*path}", () => ({ path, storage_url, size: PNG.length }))
  storage.set(storage_url, PNG)

  const add = () => client.reuseGeneratedImage("latex.image_import", { image_id: "7", project_id })
  expect(await add()).toMatchObject({ project_id, path, uploaded: true })
  await add()
  const uploads = () => cloud.seen("POST", `/latex/projects/${project_id}/files/upload`).length
  expect(uploads()).toBe(1)

  // The replaced file keeps its length of 9 bytes and differs only in content, so comparing sizes
  // would not reveal the change.
  storage.set(storage_url, Buffer.from(PNG).fill(1))
  await expect(add()).rejects.toThrow("字节校验未通过")
  // The download still declares image/png, so this import can fail only if the bytes themselves
  // are examined. The count below shows that neither failure led to another upload.
  bytes = Buffer.from("ffd8ffe000104a46", "hex")
  await expect(add()).rejects.toThrow("不是有效 PNG")
  expect(uploads()).toBe(1)
})

test("lists usable documents and modes, and leaves out unknown prices", async () => {
  const { cloud, client } = await start()
  cloud.answer("GET", "/writing/projects", () => ({
    projects: [{ id: "p", name: "论文", document_count: 0 }, { id: "q" }, { id: "r", name: "甲", document_count: -1 }]
  }))
  // A project without a name is left out. A count of 0 is kept as a real value, while -1 drops
  // just the count and keeps the project.
  expect(await client.writingProjects()).toEqual([
    { id: "p", name: "论文", description: "", documentCount: 0 },
    { id: "r", name: "甲", description: "" }
  ])
  // With these numbers a coin buys 20,000 tokens instead of the listed 10,000, so the multiplier
  // of 3 is expected to become 3 × 10,000 / 20,000 = 1.5, with 3 as the list price. The mode
  // "fast" has no price fields and gets no multiplier.
  const price = { coin_multiplier: 3, tokens_per_coin: 20_000, list_tokens_per_coin: 10_000 }
  cloud.answer("GET", "/writing/me/writing-mode", () => ({
    writing_mode: "expert",
    available_modes: [{ id: "Pro" }, { id: "expert", label: "专家", promo_applied: true, ...price }, { id: "fast" }]
  }))
  expect(await client.writingModes()).toEqual({
    current: "expert",
    modes: [
      { id: "expert", name: "专家", description: "", multiplier: "1.5", list: "3" },
      { id: "fast", name: "fast", description: "" }
    ]
  })
  cloud.answer("GET", "/writing/documents/{id}", () => ({ document: { id: randomUUID() } }))
  await expect(client.writingDocument("d")).rejects.toThrow("文稿格式异常")
})

// The limit is inclusive: 15,728,640 bytes pass and one more byte fails. The type is judged by the
// extension alone, regardless of case, so zero-filled bytes are enough for an accepted image.
test.for([
  ["photo.PNG", 15 * 1024 * 1024, true],
  ["photo.png", 15 * 1024 * 1024 + 1, false],
  ["photo.png", 0, false],
  ["photo.bmp", 1, false]
] as const)("whether the image %s of %d bytes is accepted", async ([name, size, isSent]) => {
  const { cloud, client } = await start()
  cloud.answer("POST", "/writing/chat-images/upload", () => ({ url: SRC }))
  // Turns a rejection into its message, so that one expectation can cover both outcomes.
  const answer = client
    .uploadWritingImage(new File([new Uint8Array(size)], name))
    .catch((error: Error) => error.message)
  expect(await answer).toEqual(isSent ? { url: SRC } : expect.stringContaining("15 MB"))
})
