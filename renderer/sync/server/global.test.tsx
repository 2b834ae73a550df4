/*
 * Mounts the sync hooks in one test page and runs them against servers that the tests start, so
 * health checks, bundles, event streams and loaded data are covered together. What the page shows
 * is read through the hooks, and what reached a server through the request list of its relay.
 * Loading and streaming go on in the background, so such results are polled, while changes to the
 * server list or the selection are mostly asserted at once, because the page has to follow them
 * synchronously.
 */
import { expect, test } from "vitest"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { startServer, type TestServer } from "#renderer/test/server.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

async function openPage(server: Pick<TestServer, "connection" | "directory">, platform = createTestPlatform()) {
  const hooks = () => ({
    list: useServer(),
    global: useGlobal(),
    serverSDK: useServerSDK(),
    sdk: useSDK(),
    sync: useSync()
  })
  const { value } = await mountValue(hooks, { wrapper: connectedTo(server), platform })
  // Calls `sync()` again each time, so a polled `titles` sees sessions that arrive after mounting.
  return { ...value, titles: () => value.sync().data.session.map(({ title }) => title) }
}

/**
 * Counts only the event streams that are still connected, so an empty result can mean that they
 * were closed or not opened yet.
 */
const openStreams = async (server: TestServer) =>
  (await server.relay.requests()).filter(({ url, isOpen }) => url.startsWith("/global/event") && isOpen)

test("a page that opens before its server loads the sessions later, without requests under /api/", async () => {
  const server = await startServer()
  await server.client.session.create({ title: "绪论" })
  // Cut before the page is mounted, so even the first health check fails.
  await server.relay.cut()
  const page = await openPage(server)
  // The exact match also excludes `isRefused`, which would mean that the server had answered.
  await expect.poll(() => page.global.servers.health[page.list.key()]).toEqual({ healthy: false })

  await server.relay.mend()
  await expect.poll(page.titles).toEqual(["绪论"])
  const asked = (await server.relay.requests()).map(({ url }) => url)
  // The health check tries `/api/health` first to find out the server's generation. Once only
  // `/global/health` has given a record, nothing else may be requested under `/api/`.
  expect(asked.filter((url) => url.startsWith("/api/") && url !== "/api/health")).toEqual([])
})

test("a corrected password is used without a reload, and an outdated entry can't restore the old one", async () => {
  const server = await startServer({ password: "密" })
  await server.client.session.create({ title: "绪论" })
  // The variants differ only in the password, so they share one key in the list but have different
  // access keys.
  const entry = (password: string) => ({ ...server.connection, http: { ...server.connection.http, password } })
  const page = await openPage({ ...server, connection: entry("错") })
  await expect.poll(() => page.global.servers.health[page.list.key()]?.healthy).toBe(false)

  // Replaces the listed connection under the same key. The changed access key makes `ensureBundle`
  // dispose the old bundle and create another.
  page.list.add(entry("密"))
  await expect.poll(page.titles).toEqual(["绪论"])
  await expect.poll(() => page.global.servers.health[page.list.key()]?.healthy).toBe(true)
  const sdk = page.serverSDK()
  // `ensureServerCtx` prefers the listed connection to the given one, so an entry with the old
  // password still returns the current bundle.
  expect(page.global.ensureServerCtx(entry("错")).sdk).toBe(sdk)
  // A display name is not part of `http`, so the access key stays equal and the bundle is kept.
  page.list.add({ ...entry("密"), displayName: "实验室" })
  expect(page.serverSDK()).toBe(sdk)

  // Waits for the stream to open. Otherwise the empty list expected below could be met before
  // there was anything to close.
  await expect.poll(() => openStreams(server)).toHaveLength(1)
  page.list.add(entry("又错"))
  await expect.poll(() => openStreams(server)).toEqual([])
})

test("a second server is updated while it is listed, and the page can switch to it and back", async () => {
  const first = await startServer()
  const second = await startServer()
  const page = await openPage(first)
  const [firstKey, secondKey] = [first.connection.http.url, second.connection.http.url]
  page.list.add(second.connection)
  page.global.settings.server.set(secondKey)
  // No polling here: the selection and the SDK must change in the same step as the setter.
  expect([page.sdk().url, page.sdk().scope]).toEqual([secondKey, secondKey])
  await expect.poll(() => openStreams(second)).toHaveLength(1)
  // The first server is no longer shown, but it is still listed, so its bundle keeps its stream.
  await expect.poll(() => openStreams(first)).toHaveLength(1)

  page.list.remove(secondKey)
  // The removed key is not found any more, so the selection falls back to the first listed server,
  // and the key is written back to match.
  expect([page.sdk().url, page.sdk().scope, page.global.settings.server.key()]).toEqual([firstKey, "local", firstKey])
  await expect.poll(() => openStreams(second)).toEqual([])
})

test("projects have the names from the server, and closed projects are only listed if they exist there", async () => {
  const server = await startServer()
  const { id: projectID, worktree } = (await server.client.project.initGit()).data
  await server.client.project.update({ projectID, name: "博士论文" })
  const { projects } = (await openPage(server)).global.ensureServerCtx(server.connection)
  projects.open(worktree)
  // Polled because the name has to be fetched from the server, while `open` only knows the path.
  await expect.poll(projects.list).toMatchObject([{ id: projectID, name: "博士论文", worktree, expanded: true }])

  projects.close("/别处")
  projects.close(worktree)
  // Both paths were closed, but the array must match in length too, so the directory unknown to
  // the server may not appear.
  expect(projects.recentlyClosed()).toMatchObject([{ name: "博士论文", expanded: false }])
})

test("a directory gets its own events by type, and sharing is disabled on the desktop", async () => {
  const server = await startServer({ config: { share: "auto" } })
  const page = await openPage(server, createTestPlatform({ managedSettings: true }))
  const heard: string[] = []
  page.sdk().event.on("session.created", ({ properties }) => heard.push(properties.info.title))
  // Waits until the configuration has loaded, so that the next line doesn't look at an empty one.
  await expect.poll(() => page.sync().data.config.model).toBe("scripted/m1")
  expect(page.sync().data.config.share).toBe("disabled")

  // Events sent before the stream is open are not repeated, so the sessions may only be created
  // after this.
  await expect.poll(() => openStreams(server)).toHaveLength(1)
  // Created first, so an event that leaked from the other directory would already be in `heard`,
  // and the exact match could not succeed.
  await server.client.session.create({ title: "别处", directory: `${server.directory}/..` })
  await server.client.session.create({ title: "这里" })
  await expect.poll(() => heard).toEqual(["这里"])
  await expect.poll(page.titles).toEqual(["这里"])
})

test("a repository without a commit is recognized, even if another directory was opened later", async () => {
  const server = await startServer()
  await server.client.project.initGit()
  // Makes the server handle the parent directory after the repository, before the page asks about
  // the latter.
  await server.client.project.current({ directory: `${server.directory}/..` })
  const page = await openPage(server)
  await expect.poll(() => page.sync().hasGit).toBe(true)
})
