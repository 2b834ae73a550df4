/*
 * These tests follow a prompt from its bare store to a composer with a server behind it. The first
 * works on the store alone and checks how context items are told apart. The second opens two
 * composers in turn on one disk object, which stands for a restart, so it has to flush and unmount
 * the first before it opens the second. The last one watches the titles that the tabs get while
 * the prompt changes.
 */
import { expect, test, vi } from "vitest"
import { createState } from "#renderer/kit/state.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { attachmentUrl } from "#renderer/prompt/send/request.ts"
import { isImage, promptText, selectionFromLines, textPart } from "#renderer/prompt/state/parts.ts"
import { createPromptStateValue, promptStore } from "#renderer/prompt/state/prompt-state.ts"
import { createDisk, createTestPlatform } from "#renderer/test/platform.tsx"
import { openComposer } from "#renderer/test/prompt.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"

vi.setConfig({ testTimeout: 60_000 })

test("there is one context item for each file, range and comment, in its latest version", () => {
  const { context } = createPromptStateValue(createState(promptStore()))
  const chip = { type: "file", path: "a.md" } as const
  const lines = { ...chip, selection: selectionFromLines({ start: 3, end: 5 }) }
  const comments = [
    { comment: "改" },
    { comment: " 改 " },
    { comment: "改", commentID: "c1" },
    { comment: "删", commentID: "c2" }
  ]
  // Seven adds leave five items. The repeated chip counts once, and "改" and " 改 " count as one
  // because neither has an ID; the later text stays, with its spaces. The item c1 stays separate
  // although its text is the same.
  for (const item of [chip, chip, lines, ...comments.map((comment) => ({ ...lines, ...comment }))]) context.add(item)
  context.updateComment("a.md", "c1", { comment: "重写" })
  context.removeComment("a.md", "c2")
  expect(context.items().map((item) => item.comment)).toEqual([undefined, undefined, " 改 ", "重写"])

  // Replacing the comments with none removes the items that have one and keeps the plain file and
  // the range.
  context.replaceComments([])
  expect(context.items().map((item) => item.key)).toEqual(["file:a.md:undefined:undefined", "file:a.md:3:5"])
})

test("each session's prompt survives a restart, with its image stored separately and only once", async () => {
  const server = await startServer()
  const disk = createDisk()
  const sessionID = await createSession(server)
  const other = { dir: base64Encode(server.directory), id: "ses_other" }
  const url = "data:image/png;base64,AQID"

  const before = await openComposer(server, { sessionID, platform: createTestPlatform({}, disk) })
  before.prompt.set([
    textPart("未发送"),
    { type: "image", id: "1", filename: "图.png", mime: "image/png", blob: { id: url, url } }
  ])
  // The scope in the third argument directs this to the other session, so the prompt on the page
  // keeps its text and image.
  before.prompt.set([textPart("另一个")], 0, other)
  // The image's data leaves the prompt asynchronously, so the flush has to wait for it.
  await expect.poll(() => JSON.stringify(before.prompt.current())).not.toContain("data:")
  await flushPersisted(before.platform)
  before.unmount()
  expect(disk.blobs.size).toBe(1)
  expect([...disk.drafts.values()].join()).not.toContain("data:image")

  const after = await openComposer(server, { sessionID, platform: createTestPlatform({}, disk) })
  const picture = await fetch(await attachmentUrl(after.prompt.current().find(isImage)!))
  expect([after.text(), picture.headers.get("content-type"), await picture.bytes()]).toEqual([
    "未发送",
    "image/png",
    new Uint8Array([1, 2, 3])
  ])

  // These changes are made before the stored prompt has loaded.
  const loading = after.prompt.capture(other)
  // Loading must merge with these: the text "另一个" comes from the disk, while the model and the
  // context item come from here.
  loading.model.set({ providerID: "scripted", modelID: "m1" })
  loading.context.add({ type: "file", path: "a.md" })
  await expect.poll(() => loading.context.items().length).toBe(1)
  expect([promptText(loading.current()), loading.model.current()?.modelID]).toEqual(["另一个", "m1"])
})

test("a draft with only an image has a name, so it is kept when its window closes", async () => {
  const { prompt, tabs } = await openComposer(await startServer())
  const names = () => Object.values(tabs.info).map(({ title }) => title)
  const picture = { type: "image", id: "1", filename: "图 1.png", mime: "image/png", blob: { id: "b" } } as const
  // Blank text gives no title, so the file name is used.
  prompt.set([textPart(" "), picture])
  await expect.poll(names).toEqual(["图 1.png"])
  prompt.set([textPart("\n看这张图"), picture])
  await expect.poll(names).toEqual(["看这张图"])
})
