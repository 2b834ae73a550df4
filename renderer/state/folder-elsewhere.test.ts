/*
 * Checks how the files of a conversation are reached for three kinds of connection: a server at an
 * address, a Linux distribution on this computer, and this computer's own server. Each test mounts
 * the hook with one connection and mocked local file functions. The mocks then show which calls
 * went to this computer and with which paths, while the first test also talks to a running test
 * server.
 */
import { expect, test, vi } from "vitest"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { ServedFile } from "#common/bridge/quorvel.ts"
import { useFolderElsewhere } from "#renderer/state/folder-elsewhere.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

/**
 * Mounts the hook for one connection and folder. The mocks are returned with the result, so a test
 * can check both what was called locally and what was not.
 */
async function openOn(connection: ServerConnection, directory: string) {
  const managedWorkspace = {
    files: vi.fn(async (_directory: string) => []),
    read: vi.fn(async (_directory: string, _path: string) => ({}) as never),
    saveFromServer: vi.fn(async (_file: ServedFile) => true)
  }
  // The cast allows an object with nothing but `managedWorkspace`, the one part that the hook
  // reads.
  const quorvel = { managedWorkspace } as unknown as QuorvelApi
  const platform = createTestPlatform({ quorvel })
  const { value } = await mountValue(useFolderElsewhere, { platform, wrapper: connectedTo({ connection, directory }) })
  return { folder: value(), managedWorkspace }
}

test("the files of a server at an address are listed, read and saved through it, and never looked up on this computer", async () => {
  const server = await startServer({ files: { "结果/表 1.csv": "甲,1" }, password: "秘密" })
  const { folder, managedWorkspace } = await openOn(server.connection, server.directory)
  expect(folder).toMatchObject({ localPath: undefined, computer: server.connection.http.url.replace("http://", "") })
  const files = folder?.files
  const [listed] = (await files?.files(server.directory)) ?? []
  // The size is in bytes, not characters: "甲" takes three bytes in UTF-8, and the comma and the
  // digit one each, which makes 5.
  expect(listed).toMatchObject({ path: "结果/表 1.csv", name: "表 1.csv", size: 5 })
  expect(await files?.read(server.directory, "结果/表 1.csv")).toMatchObject({ type: "text", content: "甲,1" })

  expect(await files?.save(server.directory, "结果/表 1.csv")).toBe(true)
  const [{ name, address, headers }] = managedWorkspace.saveFromServer.mock.calls[0]!
  // Fetches with nothing but the address and headers that were handed over. This fails if the
  // slash, the space or the Chinese characters of the path are encoded wrongly, or if the password
  // is missing from the headers.
  expect([name, await (await fetch(address, { headers })).text()]).toEqual(["表 1.csv", "甲,1"])
  expect(managedWorkspace.files).not.toHaveBeenCalled()
})

test("the files of a Linux distribution are read by the path that Windows gives them", async () => {
  const http = { url: "http://127.0.0.1:1" }
  const ubuntu: ServerConnection = { type: "sidecar", variant: "wsl", distro: "Ubuntu-24.04", label: "WSL", http }
  const { folder, managedWorkspace } = await openOn(ubuntu, "/home/li/论文")
  const localPath = String.raw`\\wsl.localhost\Ubuntu-24.04\home\li\论文`
  expect(folder).toMatchObject({ localPath, computer: undefined })
  await folder?.files?.files("/home/li/论文")
  // The directory is translated on each call, not once for the open folder. A path below `/mnt/d`
  // is on a Windows drive, so it becomes `D:\` instead of a network path of the distribution.
  await folder?.files?.read("/mnt/d/数据", "图/a.png")
  expect(managedWorkspace.files.mock.calls).toEqual([[localPath]])
  expect(managedWorkspace.read.mock.calls).toEqual([[String.raw`D:\数据`, "图/a.png"]])
})

test("a folder of this computer is not elsewhere", async () => {
  const own: ServerConnection = { type: "sidecar", variant: "base", http: { url: "http://127.0.0.1:1" } }
  expect((await openOn(own, "/论文")).folder).toBeUndefined()
})
