/*
 * Tests automatic answers to permission requests with a test server, a scripted model and one or
 * two opened pages. A test usually queues the model's steps, prompts a session and then checks
 * which requests were shown and which replies reached the server. A prompt that is awaited
 * finishes only when its requests are answered, so some tests need no further assertion. Pages
 * that share a disk share the stored switches, which stands for several windows or a reopened one.
 */
import { createEffect } from "solid-js"
import { expect, test, vi } from "vitest"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { createDisk, createTestPlatform } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { createSession, openPage, prompt } from "#renderer/test/state.tsx"

/**
 * Each edit needs an answer, so a turn stops until somebody gives one.
 */
const config = { permission: { edit: "ask" } } as const
const edit = (filePath: string) => ({ call: "write", with: { filePath, content: "新" } })

/** `shown` collects all requests that a view would have shown to the user, even for a moment. */
function usePage() {
  const permission = usePermission()
  const server = useServerSync()
  const shown = new Set<string>()
  // Reruns when the requests or their automatic handling change. Nothing is ever removed from
  // `shown`, so even a brief appearance fails a test that expects none.
  createEffect(() => {
    const requests = Object.values(server().session.data.permission).flat()
    for (const request of requests) if (!permission.autoResponds(request)) shown.add(request.id)
  })
  return { permission, shown }
}

/**
 * Counts what arrived at the server through the relay, not what the page believes it sent.
 */
const replies = async (server: TestServer) =>
  (await server.relay.requests()).filter(({ method, url }) => method === "POST" && /^\/permission\/.*\/reply/.test(url))

test("auto-accept answers each request of a session and its subagents once, and shows none of them", async () => {
  const server = await startServer({ config })
  const { permission, shown } = await openPage(server, usePage)
  const parentID = await createSession(server)
  permission.enableAutoAccept(parentID, server.directory)
  // The steps are used up in order: the parent's turn takes the first two edits and a closing
  // text, the subagent's turn the rest.
  await server.model.say(edit("一.md"), edit("二.md"), "好了", edit("三.md"), "好了")
  await prompt(server, parentID)
  await prompt(server, await createSession(server, { parentID }))

  expect([(await replies(server)).length, shown.size]).toEqual([3, 0])
  expect((await server.client.file.read({ path: "三.md" })).data.content).toBe("新")
})

test("turning auto-accept off in one window stops it in all, and turning it on again answers pending requests", async () => {
  const server = await startServer({ config })
  const disk = createDisk()
  const one = await openPage(server, usePage, createTestPlatform({}, disk))
  const two = await openPage(server, usePage, createTestPlatform({ windowID: "window-2" }, disk))
  const sessionID = await createSession(server)
  const onInTwo = () => two.permission.isAutoAccepting(sessionID, server.directory)
  one.permission.toggleAutoAcceptDirectory(server.directory)
  // The change travels through the shared disk, so the other window has to be polled. Waiting here
  // also makes sure that the later "false" comes from the second toggle.
  await expect.poll(onInTwo).toBe(true)
  // The session's own switch overrides the one of its directory.
  one.permission.toggleAutoAccept(sessionID, server.directory)
  await expect.poll(onInTwo).toBe(false)

  await server.model.say(edit("一.md"), "好了")
  const turn = prompt(server, sessionID)
  // Both windows show the request, as neither may answer it now.
  await expect.poll(() => [one.shown.size, two.shown.size]).toEqual([1, 1])
  expect(await replies(server)).toEqual([])

  // The turn can end only if the request that is already pending gets accepted.
  two.permission.toggleAutoAccept(sessionID, server.directory)
  await turn
})

test("a request that came while the page was closed or disconnected is answered", async () => {
  const server = await startServer({ config })
  const disk = createDisk()
  const platform = createTestPlatform({}, disk)
  const before = await openPage(server, usePage, platform)
  const sessionID = await createSession(server)
  before.permission.enableAutoAccept(sessionID, server.directory)
  before.unmount()
  // The switch must be on the disk before the next page reads it.
  await flushPersisted(platform)
  // Asks the server directly, since no connected page could tell at that time.
  const asked = () => expect.poll(async () => (await server.client.permission.list()).data).toHaveLength(1)

  await server.model.say(edit("一.md"), "好了", edit("二.md"), "好了")
  const first = prompt(server, sessionID)
  await asked()
  await openPage(server, usePage, createTestPlatform({}, disk))
  await first

  // The second request arrives while the page is open but cut off, so it has to be picked up after
  // the connection returns.
  await server.relay.cut()
  const second = prompt(server, sessionID)
  await asked()
  await server.relay.mend()
  await second
})

test.each<ConfigInfo>([
  { permission: { "*": "allow" }, agent: { build: { permission: { edit: "ask" } } } },
  { permission: { "*": "allow", edit: "ask" } }
])('requests that the server sends despite the rule {"*": "allow"} are shown to the user: %j', async (config) => {
  const server = await startServer({ config })
  const { shown } = await openPage(server, usePage)
  await server.model.say(edit("一.md"))
  // Doesn't wait for the turn, which can't end because nobody answers the request.
  await server.client.session.promptAsync({
    sessionID: await createSession(server),
    parts: [{ type: "text", text: "请继续" }]
  })
  await expect.poll(() => shown.size).toBe(1)
  expect(await replies(server)).toEqual([])
})

test('with the server setting "allow", requests are accepted until the setting changes or the user turns that off', async () => {
  const server = await startServer()
  const { permission, mirror } = await openPage(server, () => ({ ...usePage(), mirror: useServerSync() }))
  const [, update] = mirror().peek(server.directory)
  const isOnWith = (setting: "allow" | "ask") => {
    // Changes the setting in the page's own copy of the server state, without a request to the
    // server.
    update((draft) => Object.assign(draft.config, { permission: setting }))
    // No such session exists, so the result rests on the directory and the setting alone.
    return permission.isAutoAccepting("ses_any", server.directory)
  }
  expect([isOnWith("allow"), isOnWith("ask"), isOnWith("allow")]).toEqual([true, false, true])
  // The user's choice outlasts the setting: "allow" no longer turns acceptance on.
  permission.toggleAutoAcceptDirectory(server.directory)
  expect(isOnWith("allow")).toBe(false)
})

test("smart approval takes precedence over auto-accept, and requests that it doesn't answer are shown", async () => {
  const server = await startServer({ config })
  const review = vi.fn(async (_sessionID: string, _directory: string, requestID: string) => {
    // The current call is already counted, so the first request is answered and the second is only
    // reported as reviewed.
    if (review.mock.calls.length === 1) await server.client.permission.reply({ requestID, reply: "once" })
    return true
  })
  const setMode = vi.fn(async () => {})
  const { permission, shown } = await openPage(
    server,
    usePage,
    createTestPlatform({ smartApproval: { review, setMode } })
  )
  const { directory } = server
  const sessionID = await createSession(server)
  permission.enableAutoAccept(sessionID, directory)
  const announce = (serverURL: string) =>
    dispatchEvent(
      new CustomEvent("quorvel:approval-mode", { detail: { serverURL, sessionID, directory, enabled: true } })
    )
  // An event for a different server must leave auto-accept on.
  announce("http://another")
  expect(permission.isAutoAccepting(sessionID, directory)).toBe(true)
  // The slash at the end must not keep the URL from matching.
  announce(`${server.connection.http.url}/`)
  expect(permission.isAutoAccepting(sessionID, directory)).toBe(false)

  await server.model.say(edit("一.md"), edit("二.md"), "好了")
  const turn = prompt(server, sessionID)
  await expect.poll(() => review.mock.calls.length).toBe(2)
  // The third argument of the second call is the ID of the request that was left unanswered.
  await expect.poll(() => [...shown]).toEqual([review.mock.calls[1]?.[2]])

  // Switching auto-accept on again answers that request and turns smart approval off in the
  // desktop app, which `setMode` confirms below.
  permission.enableAutoAccept(sessionID, directory)
  await turn
  expect(setMode).toHaveBeenCalledExactlyOnceWith(sessionID, directory, false)
})
