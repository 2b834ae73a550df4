import { expect, test } from "vitest"
import type { WslServersState } from "#common/bridge/wsl.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { readyWslConnections, startServerKey } from "#renderer/sync/server/wsl.ts"
import { mountValue } from "#renderer/test/platform.tsx"
import { simulateWindows, ubuntu, withServers } from "#renderer/test/wsl.tsx"

const ready = { kind: "ready", url: "http://127.0.0.1:4", username: "kestrune", password: "密" } as const

test("a server in WSL is listed after it has started, with the id that the main process uses", () => {
  const connections = readyWslConnections(withServers({ kind: "starting" }, ready, { kind: "failed", message: "" }))
  expect(connections).toMatchObject([{ displayName: "Ubuntu", http: { url: ready.url, password: "密" } }])
  expect(connections.map(ServerConnection.key)).toEqual([ubuntu.id])
  // The folders that the application creates for conversations are on this computer.
  expect(connections.map(ServerConnection.builtin)).toEqual([false])
})

test.each([
  ["none", null, withServers(), false, "local"],
  ["another computer's", "http://lab", withServers(), false, "http://lab"],
  ["one that runs", ubuntu.id, withServers(ready), false, ubuntu.id],
  ["one that starts", ubuntu.id, withServers({ kind: "starting" }), false, undefined],
  ["one that has not started in time", ubuntu.id, withServers({ kind: "stopped" }), true, "local"],
  ["one that has failed", ubuntu.id, withServers({ kind: "failed", message: "" }), false, "local"],
  ["one that was removed", ubuntu.id, withServers(), false, "local"]
])("with %s as the chosen server, a window opens with the expected one", (_, chosen, state, hasWaited, expected) =>
  expect(startServerKey(chosen, state, hasWaited)).toBe(expected)
)

test("a state that the main process has pushed isn't replaced by an older response", async () => {
  const answer = Promise.withResolvers<WslServersState>()
  const { push, ...options } = simulateWindows({ getState: () => answer.promise })
  const { value: wsl } = await mountValue(useWslServers, options)
  expect(wsl.isLoading).toBe(true)
  push(ready)
  answer.resolve(withServers())
  await expect.poll(() => wsl.isLoading).toBe(false)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(wsl.data?.servers).toHaveLength(1)
})
