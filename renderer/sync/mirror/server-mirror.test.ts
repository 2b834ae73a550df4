// Tests with the real server.

import { createComputed, createRoot } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { generateID } from "#common/identifier.ts"
import { dismissToast, toasts } from "#renderer/kit/toast/toast.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { sessionTreeRequest } from "#renderer/sync/directory/tree.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { listAllSessions } from "#renderer/sync/read/session-lists.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { textPart } from "#renderer/test/records.ts"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { textsOf } from "#renderer/test/session-store.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

const model = { providerID: "scripted", modelID: "m1" }
/**
 * Both ends are included: numbers(1, 3) gives "1，", "2，" and "3，". So the ranges 1 to 80 and 81 to
 * 200 join without a gap or a repetition.
 */
const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => `${from + index}，`)

async function openPage(server: TestServer, platform: Platform = createTestPlatform()) {
  // Toasts belong to the module, not to a page. Those left over would be counted by the next test
  // that expects an exact number.
  onTestFinished(() => toasts().forEach(({ id }) => dismissToast(id)))
  const use = () => ({ mirror: useServerSync()(), view: useSync()(), sdk: useSDK()() })
  const { value, unmount } = await mountValue(use, { wrapper: connectedTo(server), platform })
  async function show(sessionID: string) {
    value.mirror.session.pin(sessionID)
    await value.view.session.sync(sessionID)
    // Returns a function instead of the texts, because the tests read them again while an answer
    // grows.
    return () => textsOf(value.mirror.session, sessionID)
  }
  const loaded = () => expect.poll(() => value.view.status).toBe("complete")
  return { ...value, show, loaded, unmount }
}

const newSession = async (server: TestServer, title: string) => (await server.client.session.create({ title })).data.id
const ask = (server: TestServer, sessionID: string, text: string) =>
  server.client.session.promptAsync({ sessionID, parts: [{ type: "text", text }] })
/**
 * Health checks are left out, so that the tests can count and compare only the requests that load
 * data.
 */
const reads = async (server: TestServer) =>
  (await server.relay.requests()).filter(({ method, url }) => method === "GET" && !url.includes("health"))

/** Creates a platform that passes the requests to some paths through a function. */
const intercepting = (answers: Record<string, (real: () => Promise<Response>) => Promise<Response>>) =>
  createTestPlatform({
    fetch(input, init) {
      const request = new Request(input, init)
      // Sent only when called, so a test can hold back either the request or its finished
      // response, or refuse without asking the server.
      const real = () => fetch(request)
      // The path is compared without its query, so "/session" matches the list with any
      // parameters, but not the path of a single session.
      return answers[new URL(request.url).pathname]?.(real) ?? real()
    }
  })

test("a page loads everything only once, and shows a prompt and its answer once", async () => {
  const server = await startServer({ files: { "笔记.md": "要点" } })
  const sessionID = await newSession(server, "引言")
  const { mirror, view, sdk, show, loaded } = await openPage(server)
  await loaded()
  await expect.poll(() => mirror.ready).toBe(true)
  expect(view.data).toMatchObject({ config: { model: "scripted/m1" }, session: [{ title: "引言" }], mcp_ready: true })
  expect([view.project?.id, view.data.provider.all.has("scripted")]).toEqual([view.data.project, true])
  expect(view.data.agent.map(({ name }) => name)).toContain("build")
  const urls = (await reads(server)).map(({ url }) => url)
  // A set drops repeated URLs and keeps the order of the others, so this fails as soon as one URL
  // was requested twice.
  expect(urls).toEqual([...new Set(urls)])

  const texts = await show(sessionID)
  // The optimistic message and the prompt share this identifier. With a different one, the message
  // from the server would appear as a second prompt.
  const messageID = generateID("message")
  const url = `file://${view.absolute("笔记.md")}`
  const parts = [
    textPart(generateID("part"), messageID, "hi", { sessionID }),
    { id: generateID("part"), messageID, sessionID, type: "file", mime: "text/plain", url } as const
  ]
  await server.model.say(["Hel", "lo"])
  view.session.addOptimisticMessage({ sessionID, messageID, agent: "build", model, parts })
  expect(texts()).toEqual(["hi|"])
  await sdk.api.session.prompt({ sessionID, id: messageID, model, parts })
  // Everything after the first message must be exactly one answer, joined from both chunks. A
  // doubled prompt would show up here too.
  await expect.poll(() => texts()?.slice(1)).toEqual(["Hello"])
  await expect.poll(() => view.data.session_working(sessionID)).toBe(false)

  // The second page has no optimistic message, so equal texts show that the first page agrees with
  // what the server has stored.
  const other = await openPage(server)
  expect((await other.show(sessionID))()).toEqual(texts())
  expect(other.view.data.message[sessionID]?.[0]?.id).toBe(messageID)
  expect(toasts()).toEqual([])
})

test("changes during a lost connection are loaded after it is restored", async () => {
  const server = await startServer({ config: { permission: { bash: "ask" } } })
  const sessionID = await newSession(server, "计数")
  const doomed = await newSession(server, "将被删除")
  const { view, show, loaded } = await openPage(server)
  await loaded()
  const texts = await show(sessionID)
  // The gate stops the answer after 80, so that the connection is cut at a known point.
  await server.model.say([...numbers(1, 80), { gate: "cut" }, ...numbers(81, 200)])
  await ask(server, sessionID, "数到两百")
  await expect.poll(() => texts()?.[1]).toBe(numbers(1, 80).join(""))
  expect(view.data.session_working(sessionID)).toBe(true)

  // The connection must be cut before the gate opens. Otherwise the page could still receive some
  // of the numbers from 81 on as events.
  await server.relay.cut()
  await server.model.open("cut")
  // Asks the server directly, since the page can't learn of the end now. The first answer must be
  // over before the next one is scripted.
  await expect.poll(async () => (await server.client.session.status()).data).toEqual({})
  await server.client.session.delete({ sessionID: doomed })
  const parentID = await newSession(server, "新对话")
  const { id: child } = (await server.client.session.create({ parentID, title: "子任务" })).data
  await server.model.say({ call: "bash", with: { command: "ls", description: "列出" } })
  await ask(server, child, "看看")
  // The command waits for a permission that nobody gives, so the child session is still busy when
  // the connection returns.
  await expect.poll(async () => (await server.client.permission.list()).data).toHaveLength(1)
  await server.relay.mend()

  // All values are read in one poll, so they must be correct at the same time, not just one after
  // another.
  const shown = () => ({
    text: texts()?.[1],
    working: [sessionID, child].map(view.data.session_working),
    titles: view.data.session.map(({ title }) => title),
    asking: sessionTreeRequest(view.session.tree(), view.data.permission, parentID)?.sessionID
  })
  // The text includes what was missed, the deleted session is gone, and both new ones are listed.
  // The request of the child is found from its parent.
  await expect.poll(shown).toEqual({
    text: numbers(1, 200).join(""),
    working: [false, true],
    titles: ["子任务", "新对话", "计数"],
    asking: child
  })
})

test("a window that opens during an answer shows the session as busy, and the text without gaps", async () => {
  const server = await startServer()
  const sessionID = await newSession(server, "计数")
  // 199 pauses of 10 ms make the answer last about two seconds, which leaves time to open the
  // second window in the middle of it.
  const slowly = numbers(1, 199).flatMap((number) => [number, { wait: 10 }])
  await server.model.say([...slowly, { gate: "end" }, "200，"])
  const first = await openPage(server)
  const firstTexts = await first.show(sessionID)
  await ask(server, sessionID, "数到两百")
  // The second window must open only after the answer has begun, so that it has missed the first
  // events.
  await expect.poll(() => firstTexts()?.[1]).toContain("10，")

  const { view, mirror, show } = await openPage(server)
  const seen: string[] = []
  onTestFinished(
    createRoot((dispose) => {
      // Runs again at each change of the text, and so also records short intermediate states that
      // a poll would miss.
      createComputed(() => seen.push(textsOf(mirror.session, sessionID)?.[1] ?? ""))
      return dispose
    })
  )
  await show(sessionID)
  await expect.poll(() => view.data.session_working(sessionID)).toBe(true)
  // The gate is still closed, so the window has to catch up with a running answer, not load a
  // finished one.
  await expect.poll(() => seen.at(-1)).toBe(numbers(1, 199).join(""))
  await server.model.open("end")
  const whole = numbers(1, 200).join("")
  await expect.poll(() => seen.at(-1)).toBe(whole)
  // Each recorded text must be a beginning of the whole. "1，3，" would reveal a gap, and "1，1，" a
  // chunk that was applied twice.
  expect(seen.filter((text) => !whole.startsWith(text))).toEqual([])
})

test("a new window finds a session that waits for an answer in another directory", async () => {
  const server = await startServer({ files: { "章节/一.md": "" }, config: { permission: { bash: "ask" } } })
  const directory = `${server.directory}/章节`
  const { id } = (await server.client.session.create({ directory, title: "别处" })).data
  await server.model.say({ call: "bash", with: { command: "ls", description: "列出" } })
  await ask(server, id, "看看")
  // The request exists before the page opens, so the page can't learn of it from a new event and
  // has to load it.
  await expect.poll(async () => (await server.client.permission.list({ directory })).data).toHaveLength(1)

  const { view } = await openPage(server)
  await expect.poll(() => view.data.permission[id]).toHaveLength(1)
  expect(view.data.session_working(id)).toBe(true)
})

test("sessions that are created or deleted while their list is loading are listed correctly", async () => {
  const server = await startServer({ files: { "章节/一.md": "" } })
  const deleted = await newSession(server, "删除")
  const archived = await newSession(server, "归档")
  const isRead = Promise.withResolvers<void>()
  const mayAnswer = Promise.withResolvers<void>()
  // Fetches the response first and then holds it back. So the list is outdated when it arrives: it
  // has the deleted and the archived session, but not the new one.
  const holdBack = async (real: () => Promise<Response>) => {
    const response = await real()
    isRead.resolve()
    return mayAnswer.promise.then(() => response)
  }
  const { view, loaded } = await openPage(server, intercepting({ "/session": holdBack }))
  await isRead.promise
  await server.client.session.delete({ sessionID: deleted })
  await view.session.archive(archived)
  const created = await newSession(server, "新建")
  // Waits until the page has handled the event of the new session. If the list were released
  // earlier, the event might come after it, and nothing would have to be merged.
  await expect.poll(() => view.session.get(created)).toBeDefined()
  mayAnswer.resolve()
  await loaded()
  expect([view.data.session.map(({ title }) => title), view.data.sessionTotal]).toEqual([["新建"], 1])

  const tree = view.session.tree()
  await server.client.session.update({ sessionID: created, title: "改名" })
  await expect.poll(() => view.data.session[0]?.title).toBe("改名")
  // Compares the identity: a new title must not create a new tree, since the relations between the
  // sessions are the same.
  expect(view.session.tree()).toBe(tree)

  const destination = { directory: `${server.directory}/章节` }
  // The session still exists afterwards, but in another directory, so it has to leave this list.
  await server.client.experimental.controlPlane.moveSession({ sessionID: created, destination })
  await expect.poll(() => view.data.session).toEqual([])
})

test("a list contains enough sessions that aren't archived, and a full listing has more than 100", async () => {
  const server = await startServer()
  const ids: string[] = []
  for (let index = 0; index < 130; index++) ids.push(await newSession(server, `第 ${index} 个`))
  // Archives the 60 sessions created last and leaves 70. If the page just took the latest 50 of
  // all, it could get nothing but archived ones.
  for (const sessionID of ids.slice(70)) await server.client.session.update({ sessionID, time: { archived: 1 } })
  const { view, mirror, sdk, loaded } = await openPage(server)
  await loaded()
  expect([view.data.session.length, view.data.sessionTotal]).toEqual([50, 70])

  const before = (await reads(server)).length
  // 50 sessions are already listed, which is more than the limit of 5, so no request may be sent.
  await mirror.project.loadSessions(server.directory, { limit: 5 })
  expect(await reads(server)).toHaveLength(before)
  await view.session.fetch()
  // One more step adds 10 to the 50 sessions, although 70 exist.
  expect(view.data.session).toHaveLength(60)
  expect(await listAllSessions(sdk.api.session, { directory: server.directory })).toHaveLength(130)
})

test("a directory is reloaded when its instance is closed, but not while its worktree is being changed", async () => {
  const server = await startServer()
  const { view, mirror, loaded } = await openPage(server)
  await loaded()
  await mirror.updateConfig({ username: "研究者" })
  // Needs no poll, because updateConfig waits for the server's settings. The directory is reloaded
  // later, after an event, so its value is polled.
  expect(mirror.data.config.username).toBe("研究者")
  await expect.poll(() => view.data.config.username).toBe("研究者")

  await mirror.project.changeWorktree(server.directory, "reset", async () => {
    await server.client.config.update({ config: { username: "合作者" } })
    await server.client.instance.dispose()
    // This session is created after the instance was closed. Once it is shown, the earlier event
    // has arrived too, so the unchanged name proves that the reload is held back and not just
    // late.
    const marker = await newSession(server, "之后")
    await expect.poll(() => view.session.get(marker)).toBeDefined()
    expect(view.data.config.username).toBe("研究者")
  })
  // The delayed reload starts when the work has ended. This needs "reset", since "remove" would
  // deactivate the directory.
  await expect.poll(() => view.data.config.username).toBe("合作者")
})

test("if models can't be loaded, a notice offers a retry, and all other data is loaded", async () => {
  const server = await startServer()
  let isBroken = true
  // Reads the flag at each request, so the retry succeeds once it has changed.
  const refuse = async (real: () => Promise<Response>) => (isBroken ? Response.json({}, { status: 500 }) : real())
  const { view, loaded } = await openPage(server, intercepting({ "/provider": refuse }))
  const notice = () => toasts().find((toast) => toast.options().title === "无法加载模型列表")
  await expect.poll(notice).toBeDefined()
  await expect.poll(() => view.ready).toBe(true)
  // Failed models don't keep the directory from being ready. They only lower its status to
  // "partial".
  expect([view.data.provider_ready, view.status]).toEqual([false, "partial"])

  isBroken = false
  const again = notice()?.options().actions?.[0]?.onClick
  if (typeof again === "function") again()
  await loaded()
  expect(view.data.provider_ready).toBe(true)
})

test("a directory that couldn't be loaded can be retried, even while its other data is still loading", async () => {
  const server = await startServer()
  let isGone = true
  const refuse = async (real: () => Promise<Response>) => (isGone ? Response.json({}, { status: 400 }) : real())
  const models = Promise.withResolvers<void>()
  // Here the request itself waits, so the directory is still loading its models when the retry is
  // called.
  const holdBack = (real: () => Promise<Response>) => models.promise.then(real)
  const { view, loaded } = await openPage(server, intercepting({ "/agent": refuse, "/provider": holdBack }))
  await expect.poll(() => toasts().length).toBe(1)
  isGone = false
  view.retry()
  models.resolve()
  await loaded()
  expect(view.data.agent).not.toEqual([])
})

test("a missing directory is reported when it is opened, but not when a tab loads it in advance", async () => {
  const server = await startServer()
  const { mirror, loaded } = await openPage(server)
  await loaded()
  const isTold = () => toasts().some((toast) => toast.options().title === "无法加载“旧论文”")
  mirror.ensureDirSyncContext("/旧论文", { ahead: true })
  const asked = async () =>
    (await reads(server)).filter(({ url }) => url.includes(encodeURIComponent("/旧论文"))).length
  // Many requests for the directory show that it is really being loaded, so a missing notice isn't
  // just due to an idle page.
  await expect.poll(asked).toBeGreaterThan(8)
  // That something doesn't appear can't be polled, so a notice gets 300 ms to show up.
  await new Promise((done) => setTimeout(done, 300))
  expect(isTold()).toBe(false)
  mirror.ensureDirSyncContext("/旧论文")
  await expect.poll(isTold).toBe(true)
})

test("an MCP server is connected or disconnected by its status, and a directory's name and icon are stored", async () => {
  // The command "false" exits at once with an error. The change from "disabled" to "failed" thus
  // shows that a connection was attempted.
  const server = await startServer({ config: { mcp: { 文献: { type: "local", command: ["false"], enabled: false } } } })
  const disk = createDisk()
  const { view, mirror, loaded, unmount } = await openPage(server, createTestPlatform({}, disk))
  await loaded()
  expect(view.data.mcp["文献"]?.status).toBe("disabled")
  await view.mcp.toggle("文献")
  expect(view.data.mcp["文献"]?.status).toBe("failed")

  mirror.project.meta(server.directory, { name: "博士论文", icon: { color: "blue" } })
  // The second patch has only a URL. The color from the first must remain, which gives { color:
  // "blue", url: "a.png" } at the end.
  mirror.project.meta(server.directory, { icon: { url: "a.png" } })
  mirror.project.icon(server.directory, "b.png")
  // The icon is set last. Wait until it is on the disk before the page is closed, because the next
  // page starts from the same disk.
  await expect.poll(() => [...disk.items.values()].join()).toContain("b.png")
  unmount()
  const next = await openPage(server, createTestPlatform({}, disk))
  await expect.poll(() => next.view.data.icon).toBe("b.png")
  expect(next.view.data.projectMeta).toEqual({ name: "博士论文", icon: { color: "blue", url: "a.png" } })
})
