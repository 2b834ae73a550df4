import { expect, test } from "vitest"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { normalizeServerUrl, ServerConnection } from "#renderer/sync/server/connection.ts"
import { RECENTLY_CLOSED_HISTORY_LIMIT } from "#renderer/sync/server/list/projects.ts"
import { ServerProvider, useServer } from "#renderer/sync/server/list/server-connections.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const sidecar: ServerConnection = { type: "sidecar", variant: "base", http: { url: "http://127.0.0.1:5000" } }
const RECORD = `${GLOBAL_STORAGE}:server`

async function openWindow(disk = createDisk(), canonical?: string) {
  const { value, platform } = await mountValue(useServer, {
    platform: createTestPlatform({}, disk),
    wrapper: (props) => (
      <ServerProvider defaultServer="local" canonicalLocalServer={canonical} servers={[sidecar]}>
        {props.children}
      </ServerProvider>
    )
  })
  return { ...value, keys: () => value.list().map(ServerConnection.key), save: () => flushPersisted(platform) }
}

function diskWith(record: object) {
  const disk = createDisk()
  disk.items.set(RECORD, JSON.stringify(record))
  return disk
}

test.each([
  [" Lab.example:4096/ ", "http://lab.example:4096"],
  ["https://me:secret@lab.example/agent//?x#y", "https://lab.example/agent"],
  ["localhost:4096", "http://localhost:4096"],
  ["file:///etc", undefined],
  ["", undefined]
])("the address %j is normalized to %s", (url, normal) => expect(normalizeServerUrl(url)).toBe(normal))

test("old formats can be read, invalid entries are ignored, and entries can be replaced and removed", async () => {
  const disk = diskWith({ list: ["http://a.test/", null, { url: "http://b.test", password: "旧" }, { http: {} }] })
  const server = await openWindow(disk)
  expect(server.keys()).toEqual(["local", "http://a.test", "http://b.test"])

  server.add({ type: "http", http: { url: "a.test", password: "新" }, authToken: true })
  expect(server.keys()).toEqual(["local", "http://a.test", "http://b.test"])
  expect(server.current()).toEqual({ type: "http", http: { url: "http://a.test", password: "新" } })
  server.remove("http://b.test")
  expect(server.key()).toBe("http://a.test")
  server.remove("http://a.test")
  server.remove("local")
  expect([server.keys(), server.key()]).toEqual([["local"], "local"])
  expect(server.add({ type: "http", http: { url: " " } })).toBeUndefined()
})

test("if another window removes the active server, the first server and its projects become active", async () => {
  const disk = createDisk()
  const first = await openWindow(disk)
  const second = await openWindow(disk)
  first.projects.open("/本地")
  first.add({ type: "http", http: { url: "a.test" } })
  first.projects.open("/远程")
  await first.save()
  await expect.poll(second.keys).toContain("http://a.test")
  second.remove("http://a.test")
  await expect.poll(first.key).toBe("local")
  expect(first.projects.list()).toEqual([{ worktree: "/本地", expanded: true }])
})

test("open, moved and recently closed projects are the same after a restart", async () => {
  const disk = createDisk()
  const { projects, save } = await openWindow(disk)
  for (let index = 0; index < 30; index++) projects.close(`/旧/${index}`)
  for (const directory of ["/甲", "/乙", "/丙", "/丁", "/甲"]) projects.open(directory)
  projects.move("/丁", 3)
  projects.collapse("/甲")
  projects.remove("/丙")
  projects.close("/乙")
  projects.close("/旧/29/")
  projects.open("/旧/28/")
  projects.touch("/甲")
  await save()

  const again = (await openWindow(disk)).projects.forServer("local")
  expect(again.list()).toEqual([
    { worktree: "/旧/28/", expanded: true },
    { worktree: "/甲", expanded: false },
    { worktree: "/丁", expanded: true }
  ])
  expect(again.recentlyClosed().slice(0, 3)).toEqual(["/旧/29/", "/乙", "/旧/27"])
  expect(again.recentlyClosed()).toHaveLength(RECENTLY_CLOSED_HISTORY_LIMIT - 1)
  expect(again.last()).toBe("/甲")
})

test("projects that are stored under the local server's address are added to the local ones", async () => {
  const own = "http://localhost:4096"
  const listed = (...worktrees: string[]) => worktrees.map((worktree) => ({ worktree, expanded: true }))
  const disk = diskWith({
    projects: { local: listed("/甲"), [own]: listed("/乙", "/甲", "/乙") },
    lastProject: { local: "/甲", [own]: "/乙" }
  })
  const projects = (await openWindow(disk, own)).projects.forServer(own)
  expect([projects.list(), projects.last()]).toEqual([listed("/甲", "/乙"), "/甲"])
  await expect.poll(() => disk.items.get(RECORD)).not.toContain(own)
})

test("invalid values in the stored projects are ignored", async () => {
  const sound = { worktree: "/甲", expanded: true }
  const record = { projects: { local: [null, sound, { worktree: 1 }] }, recentlyClosed: { local: "/乙" } }
  const { projects } = await openWindow(diskWith({ ...record, lastProject: { local: [] } }))
  expect([projects.list(), projects.recentlyClosed(), projects.last()]).toEqual([[sound], [], ""])
})
