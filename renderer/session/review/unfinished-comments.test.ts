/*
 * Checks unfinished comments through two pages that are opened one after the other on the same
 * server and disk. The first page writes two comments, resets one and changes the session; the
 * second must find the remaining one.
 */
import { expect, test } from "vitest"
import { quoteLines } from "#renderer/content/comment/quote.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { createUnfinishedComments } from "#renderer/session/review/unfinished-comments.ts"
import { createDisk, createTestPlatform } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession, openPage } from "#renderer/test/state.tsx"

test("an unfinished comment belongs to its session and survives a restart", async () => {
  const server = await startServer()
  const disk = createDisk()
  const one = await createSession(server)
  const two = await createSession(server)
  const platform = createTestPlatform({}, disk)
  const before = await openPage(server, createUnfinishedComments, platform)
  await before.show(one)
  const line = { start: 3, end: 3 }
  const unfinished = before.commentStateOf("论文.tex")
  const finished = before.commentStateOf("提纲.md")
  // Both get the same text, so the reset below is the only thing that can tell them apart.
  for (const { openDraft, setDraft } of [unfinished, finished]) {
    openDraft(line, quoteLines(["甲", "乙", "丙"], line))
    setDraft("这里要补引用")
  }
  finished.reset()
  expect(before.commentedViews()).toEqual(["论文.tex"])
  await before.show(two)
  // The other session is asked for the same view name, so a store keyed by view alone would fail
  // here.
  expect(before.commentStateOf("论文.tex").commenting()).toBeNull()
  before.unmount()
  // What was written must be on the disk before the second page reads it.
  await flushPersisted(platform)

  const after = await openPage(server, createUnfinishedComments, createTestPlatform({}, disk))
  await after.show(one)
  // Polls, because the stored comments may arrive after the page is shown.
  await expect.poll(after.commentedViews).toEqual(["论文.tex"])
  const back = after.commentStateOf("论文.tex")
  expect([back.draft(), back.commenting(), back.quote()?.anchor.lines]).toEqual(["这里要补引用", line, ["丙"]])
})
