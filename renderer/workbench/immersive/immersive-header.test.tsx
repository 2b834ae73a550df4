import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { emptyLatexCompileJob } from "#renderer/latex/compile/job.ts"
import { LatexCompileFailure } from "#renderer/latex/failure/compile-failure.tsx"
import { mount } from "#renderer/test/platform.tsx"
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
