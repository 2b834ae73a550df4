import { expect, onTestFinished, test, vi } from "vitest"
import { page } from "vitest/browser"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { UploadStatus } from "#renderer/knowledge/upload/upload-view.tsx"
import { mount } from "#renderer/test/platform.tsx"

const answer = (...states: string[]) => ({
  ok: true as const,
  value: states.map((status, index) => ({ id: `${index}`, name: `${index}.pdf`, status, progress: 50, message: "" }))
})

test("uploads are polled every five seconds until all have ended, but not while the window is hidden", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  onTestFinished(() => void vi.useRealTimers())
  const progress = vi.fn<KnowledgeBridge["progress"]>(async () => answer("PARSING", "SUCCESS"))
  const bridge = { progress } as Partial<KnowledgeBridge> as KnowledgeBridge
  await mount(() => <UploadStatus bridge={bridge} uploads={["0", "1"]} names={new Map()} />)
  const check = page.getByRole("button", { name: "立即查询" })
  await expect.element(check).toBeEnabled()

  await vi.advanceTimersByTimeAsync(4999)
  expect(progress).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(progress).toHaveBeenCalledTimes(2)

  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true)
  document.dispatchEvent(new Event("visibilitychange"))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(progress).toHaveBeenCalledTimes(2)
  hidden.mockRestore()
  document.dispatchEvent(new Event("visibilitychange"))

  progress.mockResolvedValueOnce({ ok: false, code: "network" })
  await check.click()
  await expect.element(page.getByRole("status")).toBeVisible()
  expect(page.getByText("0.pdf").elements()).toHaveLength(1)
  progress.mockResolvedValue(answer("FAILED", "SUCCESS"))
  await vi.advanceTimersByTimeAsync(5000)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([progress.mock.calls.length, check.elements().length]).toEqual([4, 0])
})
