/*
 * Drives `createJumps` with a real LaTeX store, while faked bridge calls supply the answers. Each
 * test opens a tab with `openTab`, starts one or more jumps and then checks the status text, the
 * pane mode, and the stored source jump or PDF box. Because the answers are promises that the test
 * settles itself, it can let a later request finish first or change the PDF during a wait. The
 * expected messages are the Chinese texts of the interface.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { PdfBox, SourcePoint } from "#common/latex/records.ts"
import { createJumps } from "#renderer/latex/canvas/jumps.ts"
import { createLatexStore, type LatexState } from "#renderer/latex/source/source-state.ts"
import { mountValue } from "#renderer/test/platform.tsx"

const point = { page: 2, x: 100, y: 200 }
const box = { ...point, width: 300, height: 12 }
/**
 * Wraps a value as a successful bridge result. A `null` value still counts as success and means
 * that nothing was found.
 */
const found = <Value>(value: Value) => ({ ok: true, value }) as const

const CHAPTER = "% \\ref{图:热岛}\n见图~\\ref{图:热岛}。\n\n文献\\cite{li,\nzhao}\n又见图~\\ref{图:热岛}。"

/** The test provides the answers. Opening "locked.tex" fails. */
async function openTab(change: Partial<LatexState>) {
  const { state, setState } = createLatexStore()
  const files = ["main.tex", "ch/一.tex", "locked.tex"].map((path) => ({ id: path, name: path, path }))
  setState({ projectID: "p", files, path: "main.tex", pdf: "blob:1", ...change })
  const source = Promise.withResolvers<DesktopResult<SourcePoint | null>>()
  const pdf = Promise.withResolvers<DesktopResult<PdfBox | null>>()
  // For "locked.tex" this resolves without changing `state.path`, so a jump can notice the failure
  // by comparing paths only.
  const openFile = async (path: string) => path === "locked.tex" || setState({ path })
  const read = async (_: string, path: string) =>
    found({ id: path, version: 1, content: path === "ch/一.tex" ? CHAPTER : "\\cite{li, wang}" })
  const latex = { read, synctex: () => source.promise, synctexView: () => pdf.promise }
  const { value: jumps } = await mountValue(() => createJumps(latex, { state, setState, openFile }))
  return { state, setState, jumps, source, pdf }
}

// Each row gives the file that SyncTeX names, then the expected status, mode and jump.
// "locked.tex" is in the project, so the mode still becomes split, but no jump is stored.
test.for([
  ["ch/一.tex", "", "split", { path: "ch/一.tex", line: 7 }],
  ["locked.tex", "", "split", undefined],
  ["main.BBL", "参考文献是编译时生成的，请在 .bib 文件中修改。", "preview", undefined],
  ["论文.toc", "目录是编译时生成的，请在正文中修改标题。", "preview", undefined],
  ["ctex.sty", "这里来自 ctex.sty，它不在项目中。", "preview", undefined],
  [null, "这里没有对应的源码。", "preview", undefined]
] as const)("a point of the PDF that comes from %s", async ([file, status, mode, line]) => {
  const { state, jumps, source } = await openTab({ mode: "preview" })
  source.resolve(found(file && { file, line: 7 }))
  await jumps.showInSource(point, "job")
  expect([jumps.status(), state.mode, jumps.sourceJump()]).toEqual([
    status,
    mode,
    line && expect.objectContaining(line)
  ])
})

test.for([
  ["Reference `图:热岛' on page 2 undefined on input line 1", "图:热岛", "ch/一.tex", 2],
  ["Reference `图:热岛' on page 2 undefined on input line 9", "图:热岛", "ch/一.tex", 6],
  ["Citation 'zhao' on page 2 undefined on input line 5", "zhao", "ch/一.tex", 5],
  ["Citation 'wang' on page 2 undefined on input line 5", "wang", "main.tex", 1],
  ["Citation 'an' on page 2 undefined on input line 5", "an", undefined, undefined]
] as const)("an undefined reference leads to its line: %s", async ([warning, key, path, line]) => {
  const { jumps } = await openTab({})
  await jumps.showReference(key, `(./main.tex (./ch/一.tex\nLaTeX Warning: ${warning}.\n))`)
  expect(jumps.sourceJump()).toEqual(path && expect.objectContaining({ path, line }))
})

test("only the later of two jumps takes effect, even if its answer comes first", async () => {
  const { state, jumps, source, pdf } = await openTab({})
  const earlier = jumps.showInSource(point, "job")
  pdf.resolve(found(box))
  await jumps.showInPdf(3)
  source.resolve(found({ file: "ch/一.tex", line: 7 }))
  await earlier
  // The late source answer would have opened the chapter, so the unchanged path shows that it was
  // dropped.
  expect([state.path, state.mode, jumps.box()]).toEqual(["main.tex", "split", { ...box, at: 1, url: "blob:1" }])
})

test("a box is not shown on a newer PDF than the one it was found in", async () => {
  const { setState, jumps, pdf } = await openTab({})
  const jump = jumps.showInPdf(3)
  setState({ pdf: "blob:2" })
  pdf.resolve(found(box))
  await jump
  expect([jumps.box(), jumps.status()]).toEqual([undefined, ""])
})

test("a progress message stays until the answer, an error only for a moment", async () => {
  const { state, jumps, source } = await openTab({ pdf: "" })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  await jumps.showInPdf(3)
  expect([jumps.status(), state.mode]).toEqual(["还没有 PDF，请先编译。", "source"])
  const jump = jumps.showInSource(point, "job")
  // This is longer than the 2600 ms of the earlier error, whose timer must not clear the progress
  // message.
  vi.advanceTimersByTime(10_000)
  expect(jumps.status()).toBe("正在定位源码…")
  source.reject(new Error("gone"))
  await jump
  expect(jumps.status()).toBe("无法定位源码，请重试。")
  vi.advanceTimersByTime(2600)
  expect(jumps.status()).toBe("")
})
