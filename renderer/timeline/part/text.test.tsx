import { createRoot, createSignal, type JSX } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { page } from "vitest/browser"
import { Citations } from "#renderer/content/citation/citation-context.ts"
import { watchTyping } from "#renderer/kit/typing.ts"
import { sampleSources } from "#renderer/test/answer.ts"
import { mountParts } from "#renderer/test/parts.tsx"
import { textPart } from "#renderer/test/records.ts"
import { createPacedValue, TEXT_RENDER_IMMEDIATE, TEXT_RENDER_PACE_MS } from "#renderer/timeline/part/paced.ts"

function pace(initial: string) {
  vi.useFakeTimers()
  const [text, write] = createSignal(initial)
  const [live, setLive] = createSignal(true)
  const [shown, dispose] = createRoot((dispose) => [createPacedValue(text, live), dispose] as const)
  onTestFinished(() => void (dispose(), vi.useRealTimers()))
  return { shown, text, write, setLive, dispose }
}

test("a burst is revealed in whole characters, while deltas keep coming, within three seconds", () => {
  const { shown, text, write } = pace("开头")
  write(`开头${"𠮷野 a".repeat(800)}`)
  let before = "开头"
  expect(shown().length).toBeLessThan(text().length / 4)
  for (let elapsed = 0; elapsed < 3000; elapsed += TEXT_RENDER_PACE_MS / 2) {
    vi.advanceTimersByTime(TEXT_RENDER_PACE_MS / 2)
    write(`${text()}续`)
    expect([shown().startsWith(before), shown().isWellFormed()]).toEqual([true, true])
    before = shown()
  }
  vi.advanceTimersByTime(TEXT_RENDER_PACE_MS)
  expect(shown()).toBe(text())
})

test("a small backlog, a replaced text and the end of the stream are shown at once", () => {
  const { shown, text, write, setLive } = pace("")
  for (const next of ["字".repeat(TEXT_RENDER_IMMEDIATE), "另".repeat(500), "另"]) {
    write(next)
    expect(shown()).toBe(next)
  }
  write("另".repeat(TEXT_RENDER_IMMEDIATE + 2))
  expect(shown()).not.toBe(text())
  setLive(false)
  expect([shown(), vi.getTimerCount()]).toEqual([text(), 0])
})

test("deltas that follow each other closely are drawn once an interval", () => {
  const { shown, write } = pace("")
  for (const next of ["一", "一二", "一二三"]) write(next)
  expect(shown()).toBe("一")
  vi.advanceTimersByTime(TEXT_RENDER_PACE_MS)
  expect(shown()).toBe("一二三")
})

test("while the user types, text is drawn only together with a key, and soon after the last key nothing is missing", () => {
  const { shown, text, write } = pace("")
  watchTyping()
  const drawnAfterKey: number[] = []
  for (let elapsed = 0; elapsed < 1000; elapsed += 10) {
    if (elapsed % 100 === 0) dispatchEvent(new KeyboardEvent("keydown"))
    const before = shown()
    write(`${text()}字`)
    vi.advanceTimersByTime(10)
    if (shown() !== before) drawnAfterKey.push(elapsed % 100)
  }
  expect(drawnAfterKey.length).toBeGreaterThan(2)
  expect(drawnAfterKey.length).toBeLessThan(10)
  expect(Math.max(...drawnAfterKey)).toBeLessThan(40)
  vi.advanceTimersByTime(600)
  expect(shown()).toBe(text())
})

test("a text is shown while it streams, and only the chosen part has a copy button and a meta line", async () => {
  const [chosen, choose] = createSignal<string | null>(null)
  const display = {
    turnDurationMs: 59_500,
    get showAssistantCopyPartID() {
      return chosen()
    }
  }
  const { update } = await mountParts([textPart("a", "m", ""), textPart("b", "m", "结尾")], { display })
  update((draft) => (draft.part_text_accum_delta["a"] = "空间**滞后**"))
  await expect.element(page.getByText(/^空间/)).toBeVisible()
  const copy = page.getByRole("button", { name: "复制回答" })
  expect(copy.elements()).toEqual([])

  choose("a")
  await expect.element(page.getByText("执行 · m1 · 1 分 0 秒")).toBeVisible()
  const write = vi.spyOn(DataTransfer.prototype, "setData")
  onTestFinished(() => write.mockRestore())
  await copy.click()
  await expect.element(page.getByRole("button", { name: "已复制" })).toBeVisible()
  expect(write).toHaveBeenCalledWith("text/plain", "空间**滞后**")
})

test("an answer is copied as Markdown and as markup, with numbered citations and their sources", async () => {
  const text = "见 10.1234/heat.5。\n\n**降温**[@a1b2c3，第2页]，减弱【@a1b2c3】[@li2020]"
  const around = (parts: () => JSX.Element) => (
    <Citations.Provider value={() => sampleSources}>{parts()}</Citations.Provider>
  )
  const { container } = await mountParts([textPart("a", "m", text)], { around })
  await expect.poll(() => container.querySelectorAll("strong, p button")).toHaveLength(4)
  const write = vi.spyOn(DataTransfer.prototype, "setData")
  onTestFinished(() => write.mockRestore())
  await page.getByRole("button", { name: "复制回答" }).click()
  const source = "[2] 周岚, 何一舟. 街区尺度地表温度的空间依赖. 城市气候研究, 2023. https://example.org/paper"
  expect(write.mock.calls).toEqual([
    ["text/plain", `见 10.1234/heat.5。\n\n**降温**[2, 第2页]，减弱[2][@li2020]\n\n${source}`],
    [
      "text/html",
      `<p>见 10.1234/heat.5。</p>\n<p><strong>降温</strong>[2, 第2页]，减弱[2][@li2020]</p>\n<p>${source}</p>`
    ]
  ])
})

test("a refused copy is not reported as done", async () => {
  onTestFinished(() => void vi.restoreAllMocks())
  vi.spyOn(document, "execCommand").mockReturnValue(false)
  vi.spyOn(navigator.clipboard, "writeText").mockRejectedValue(new Error("denied"))
  const warned = vi.spyOn(console, "warn")
  await mountParts([textPart("a", "m", "正文")])
  await page.getByRole("button", { name: "复制回答" }).click()
  await expect.poll(() => warned).toHaveBeenCalled()
  expect(page.getByRole("button", { name: "已复制" }).elements()).toEqual([])
})

test("a compaction summary starts closed and asks to be measured when it opens", async () => {
  const onContentRendered = vi.fn()
  const { update, container } = await mountParts([textPart("a", "m", "要点")], { display: { onContentRendered } })
  update((draft) => Object.assign(draft.message["s"]![0]!, { summary: true }))
  expect(container.textContent).toBe("此前对话的摘要")
  await page.getByRole("button").click()
  await expect.element(page.getByText("要点")).toBeVisible()
  expect(onContentRendered).toHaveBeenCalled()
})
