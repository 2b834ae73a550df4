/*
 * Checks what the connection gate shows while a server starts, fails, refuses the password or
 * recovers. `openGate` mounts it with two servers and a fake `fetch`, the tests change how the
 * hosts answer, and `after` moves the fake clock and returns the text of the page.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { ConnectionGate } from "#renderer/app/gate/gate.tsx"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { ServerProvider } from "#renderer/sync/server/list/server-connections.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"

// The gate's waiting times pass without real delay. Timers that aren't listed, such as animation
// frames, stay real.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "performance"] }))
afterEach(() => void vi.useRealTimers())

const local: ServerConnection = { type: "sidecar", variant: "base", displayName: "本机", http: { url: "http://local" } }
const lab: ServerConnection = { type: "http", displayName: "实验室", http: { url: "http://lab" } }

async function openGate(defaultServer: string, startup?: Promise<void>) {
  // Both sets hold hosts and are read at each request, so a test can change them at any time. A
  // host in neither answers 503, and `locked` wins over `up`.
  const up = new Set<string>()
  const locked = new Set<string>()
  const fetch = async (input: RequestInfo | URL) => {
    const { host } = new URL(input instanceof Request ? input.url : input)
    if (locked.has(host)) return new Response(null, { status: 401 })
    return up.has(host) ? Response.json({ healthy: true }) : new Response(null, { status: 503 })
  }
  const view = () => (
    <ServerProvider defaultServer={defaultServer} servers={[local, lab]}>
      <ConnectionGate startup={startup}>界面</ConnectionGate>
    </ServerProvider>
  )
  await mount(view, { platform: createTestPlatform({ fetch }), locale: "zh" })
  /** Returns the text of the page after more time has passed. */
  async function after(ms: number) {
    // Moves in steps of 50 ms and rounds up, so 120 would advance the clock by 150.
    for (let passed = 0; passed < ms; passed += 50) await vi.advanceTimersByTimeAsync(50)
    return document.body.textContent.trim()
  }
  return { up, locked, after }
}

test("the gate waits for a starting local server, and covers the interface until the startup has ended", async () => {
  const startup = Promise.withResolvers<void>()
  const { up, after } = await openGate("local", startup.promise)
  expect(await after(4000)).not.toContain("无法连接")
  up.add("local")
  expect(await after(1500)).toContain("界面")
  expect(document.querySelector("[data-starting]")).not.toBeNull()
  // A failed startup must lift the cover as well, leaving just the interface.
  startup.reject(new Error("no folder"))
  expect(await after(50)).toBe("界面")
})

test("after ten seconds without a local server an error is shown, until the server responds", async () => {
  const { up, after } = await openGate("local")
  // The two waits end at 9.5 and 10.5 seconds, on either side of the limit.
  expect(await after(9500)).not.toContain("无法连接")
  expect(await after(1000)).toContain("无法连接到“本机”")
  up.add("local")
  expect(await after(2500)).toBe("界面")
})

test("a server that refuses the saved password isn't called unreachable", async () => {
  const { locked, after } = await openGate("http://lab")
  locked.add("lab")
  expect(await after(2500)).toContain("“实验室”不接受保存的密码")
})

test("a remote server is asked once, and then the other servers are offered", async () => {
  const { up, after } = await openGate("http://lab")
  up.add("local")
  expect(await after(500)).toContain("无法连接到“实验室”")
  document.querySelector<HTMLElement>("section button")!.click()
  expect(await after(500)).toBe("界面")
})
