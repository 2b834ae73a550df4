/*
 * Tests the state that belongs to a session, using real contexts on a page connected to a started
 * server. The first test writes comments and a line selection, then opens a second page over the
 * same disk to see what was kept. The second follows the choice of agent and model from a draft
 * into a session.
 */
import { expect, test } from "vitest"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { useComments } from "#renderer/state/directory/comments.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useLocal } from "#renderer/state/model/local.ts"
import { createDisk, createTestPlatform } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession, openPage } from "#renderer/test/state.tsx"

const usePage = () => ({ comments: useComments(), file: useFile(), local: useLocal() })

test("comments and selected lines belong to their session and survive a restart", async () => {
  const server = await startServer()
  // Shared by both platforms below; this is what lets the second page find the data of the first.
  const disk = createDisk()
  const one = await createSession(server)
  const two = await createSession(server)
  const platform = createTestPlatform({}, disk)
  const before = await openPage(server, usePage, platform)
  // Adds to whichever session is open at the time of the call, so it may only be used after
  // `show(one)`.
  const comment = (comment: string) =>
    before.comments.add({ file: "引言.md", selection: { start: 1, end: 2 }, comment })
  await before.show(one)
  const kept = comment("太长")
  const dropped = comment("删去")
  before.comments.update("引言.md", kept.id, "还是太长")
  // Adding a comment moves the focus to it, so the later of the two has it. Removing that comment
  // must clear the focus.
  expect(before.comments.focus()?.id).toBe(dropped.id)
  before.comments.remove("引言.md", dropped.id)
  expect(before.comments.focus()).toBeNull()
  // Passes an absolute path and a reversed range on purpose. Reading back by the relative path
  // must give 3 to 9.
  before.file.setSelectedLines(`${server.directory}/引言.md`, { start: 9, end: 3 })
  await before.show(two)
  expect([before.comments.all(), before.file.selectedLines("引言.md")]).toEqual([[], undefined])
  before.unmount()
  // Pending writes must have reached the disk before the second page reads it.
  await flushPersisted(platform)

  const after = await openPage(server, usePage, createTestPlatform({}, disk))
  await after.show(one)
  // `kept` still has the text from when it was added, because `update` replaces the stored record
  // and not the returned one.
  await expect.poll(after.comments.all).toEqual([{ ...kept, comment: "还是太长" }])
  await expect.poll(() => after.file.selectedLines("引言.md")).toEqual({ start: 3, end: 9 })
})

test("a session keeps the agent and model of its draft, and any other session uses those of its last message", async () => {
  const variants = { low: {}, high: {} }
  const provider = { npm: "@ai-sdk/openai-compatible", options: { baseURL: "http://127.0.0.1:9" } }
  const server = await startServer({
    config: { model: "other/m1", provider: { other: { ...provider, models: { m1: {}, deep: { variants } } } } }
  })
  const sent = await createSession(server)
  const old = await createSession(server)
  const { local, show } = await openPage(server, usePage)
  const chosen = () => [local.agent.current()?.name, local.model.current()?.id, local.model.variant.current()]
  await expect.poll(chosen).toEqual(["build", "m1", undefined])

  // Builds a draft choice that differs from the defaults in all three parts: one step back from
  // "build" gives "plan", and cycling from no variant gives "low".
  local.agent.move(-1)
  local.model.set({ providerID: "other", modelID: "deep" }, { recent: true })
  local.model.variant.cycle()
  local.result.promote(server.directory, sent)
  expect(chosen()).toEqual(["plan", "deep", "low"])

  const message = { agent: "build", model: { providerID: "other", modelID: "deep", variant: "high" } }
  await show(sent)
  // This session already has the promoted choice, so restoring from a message must change nothing.
  // The same call for `old` below does take effect.
  local.result.restore({ ...message, sessionID: sent })
  expect(chosen()).toEqual(["plan", "deep", "low"])
  await show(old)
  expect(chosen()).toEqual(["build", "m1", undefined])
  local.result.restore({ ...message, sessionID: old })
  expect(chosen()).toEqual(["build", "deep", "high"])
})
