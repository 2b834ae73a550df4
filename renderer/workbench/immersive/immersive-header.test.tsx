import { EditorView } from "@codemirror/view"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { emptyLatexCompileJob } from "#renderer/latex/compile/job.ts"
import { LatexEditor } from "#renderer/latex/editor/host.tsx"
import { LatexCompileFailure } from "#renderer/latex/failure/compile-failure.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { waitForFrames } from "#renderer/test/pointer.ts"
import "./immersive-header.css"

test("the report of a failed compile ends just above the floating conversation", async () => {
  const job = {
    ...emptyLatexCompileJob(),
    lastID: "j",
    failure: "compile",
    logState: "ready",
    message: "长\n".repeat(99)
  } as const
  const actions = { onLocate: vi.fn(), onFix: vi.fn(async () => true), retryLog: vi.fn() }
  await mount(() => (
    <div data-immersive-editor style={{ height: "500px", "--qv-immersive-inset": "200px" }}>
      <LatexCompileFailure job={job} files={[]} active {...actions} fixDisabled={false} locateDisabled={false} />
    </div>
  ))
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom
  const repair = page.getByRole("button", { name: "让助手修复" }).element()
  const below = bottomOf(document.querySelector("[data-immersive-editor]")!) - bottomOf(repair)
  expect(below - 200).toBeGreaterThanOrEqual(0)
  expect(below - 200).toBeLessThan(20)
})

test("the cursor of an editor stays above the floating conversation, also when that opens", async () => {
  const text = Array.from({ length: 40 }, (_, index) => `第 ${index + 1} 行`).join("\n")
  const { container } = await mount(() => <LatexEditor path="main.tex" label="main.tex" value={text} />)
  container.style.cssText = "width: 640px; height: 500px"
  await expect.poll(() => EditorView.findFromDOM(container)).not.toBeNull()
  const view = EditorView.findFromDOM(container)!
  const spaceBelow = () =>
    container.getBoundingClientRect().bottom - (view.coordsAtPos(view.state.selection.main.head)?.bottom ?? Infinity)
  view.dispatch({ selection: { anchor: view.state.doc.line(18).from } })
  view.focus()
  expect(spaceBelow()).toBeLessThan(200)
  // The conversation opens over an editor that has been visible for a while.
  await waitForFrames(2)
  container.dataset["immersiveEditor"] = ""
  container.style.setProperty("--qv-immersive-inset", "200px")
  await expect.poll(spaceBelow).toBeGreaterThanOrEqual(200)
  await userEvent.keyboard("{ArrowDown>12/}")
  await expect.poll(spaceBelow).toBeGreaterThanOrEqual(200)
})
