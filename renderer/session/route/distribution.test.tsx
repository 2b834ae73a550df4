/*
 * Runs DistributionStart against a simulated Windows platform whose server state the test drives
 * through `push`. The content must stay hidden while the state is "starting" or "failed" and
 * appear once it is "ready".
 */
import { expect, test } from "vitest"
import { DistributionStart } from "#renderer/session/route/distribution.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { simulateWindows, ubuntu, withServers } from "#renderer/test/wsl.tsx"

test("a conversation waits for the agent server in its distribution, and offers a retry if that fails to start", async () => {
  const started: string[] = []
  const { push, ...options } = simulateWindows({
    getState: async () => withServers({ kind: "starting" }),
    startServer: async (id) => void started.push(id)
  })
  const { container } = await mount(
    () => <DistributionStart serverKey={ubuntu.id}>对话内容</DistributionStart>,
    options
  )
  const shown = expect.poll(() => container.textContent)
  await shown.toBe("正在加载对话…")
  push({ kind: "failed", message: "磁盘已满" })
  // The text content joins the heading, the server's message and the button label without spaces
  // between them.
  await shown.toBe("Ubuntu 中的助手没有运行磁盘已满重试")
  container.querySelector("button")!.click()
  expect(started).toEqual([ubuntu.id])
  push({ kind: "ready", url: "http://127.0.0.1:4", username: "kestrune", password: "密" })
  await shown.toBe("对话内容")
})
