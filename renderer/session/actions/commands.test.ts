/*
 * Runs the session commands against a test server and checks what the user would notice: the page,
 * the toasts and the number of requests. Failures are made by intercepting a single route, while
 * the other requests reach the server. The last test needs no server and checks the file names of
 * exports.
 */
import { expect, test } from "vitest"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { sessionExportFilename } from "#renderer/state/session/export.ts"
import { interceptFetch, openDocks, SLOW, toastTitles } from "#renderer/test/docks.tsx"
import { createTestPlatform } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession, prompt } from "#renderer/test/state.tsx"

test("archiving opens the next conversation or a new draft, skips subagents' sessions, and can be undone", async () => {
  const server = await startServer()
  const first = await createSession(server)
  const second = await createSession(server)
  // After both archivings this child is the only session left, so landing on `/new-session` shows
  // that it was skipped.
  await createSession(server, { parentID: second })
  const { run, location, sync } = await openDocks(server, first)
  const archivedAt = async (sessionID: string) => (await server.client.session.get({ sessionID })).data.time.archived
  await sync().session.fetch()
  run("session.archive")
  await expect.poll(() => location.pathname, SLOW).toContain(second)
  expect(await archivedAt(first)).toBeDefined()
  run("session.archive")
  await expect.poll(() => location.pathname, SLOW).toBe("/new-session")

  const [undo] = toasts()[0]!.options().actions!
  // An action may be the word `dismiss` instead of a function, so the check is needed before the
  // call.
  if (undo!.onClick !== "dismiss") undo!.onClick()
  await expect.poll(() => archivedAt(second), SLOW).toBeUndefined()
  await expect.poll(() => sync().data.session.some(({ id }) => id === second), SLOW).toBe(true)
})

test.for([
  ["session.archive", /^PATCH /],
  ["session.compact", /summarize$/]
] as const)("if the server refuses %s, an error is shown and the page stays", async ([command, route]) => {
  const server = await startServer()
  const sessionID = await createSession(server)
  // The session needs a turn, because compacting is disabled in an empty one.
  await server.model.say("好")
  await prompt(server, sessionID)
  const fetch = interceptFetch(route, async () => new Response("", { status: 500 }))
  const { run, location } = await openDocks(server, sessionID, { platform: createTestPlatform({ fetch }) })
  run(command)
  await expect.poll(toastTitles, SLOW).toEqual(["请求失败"])
  expect(location.pathname).toContain(sessionID)
})

test("a double click on compacting sends one request", async () => {
  const server = await startServer()
  const sessionID = await createSession(server)
  await server.model.say("好")
  await prompt(server, sessionID)
  const asked: string[] = []
  const fetch = interceptFetch(/summarize$/, async () => (asked.push("compact"), new Response("true")))
  const { run } = await openDocks(server, sessionID, { platform: createTestPlatform({ fetch }) })
  run("session.compact")
  run("session.compact")
  await expect.poll(() => asked, SLOW).toHaveLength(1)
  // The command is repeated until it gets through, which shows that the guard is released once the
  // first request has ended.
  await expect.poll(() => (run("session.compact"), asked.length), SLOW).toBe(2)
})

// A slash becomes a space, and a name with nothing usable left falls back to the ID. The third
// title is cut to 60 whole characters of two UTF-16 units each: 60 × 4 bytes plus 5 for `.json` is
// 245, within the 255 bytes that common file systems allow.
test.for([
  ["绿地/降温：第二稿?", "绿地 降温：第二稿.json"],
  ["../..", "ses_1.json"],
  ["𠮷".repeat(80), `${"𠮷".repeat(60)}.json`]
] as const)("the export of the conversation %s gets a valid file name", ([title, name]) => {
  expect(sessionExportFilename({ id: "ses_1", title })).toBe(name)
})
