/*
 * Mounts the failure view in a real browser page and drives it through its buttons, located by
 * their Chinese labels. Each test gets its own state from one shared helper and then changes that
 * state in place, so the mounted component has to react to a new file list, job or tab state
 * without being rebuilt. The callbacks are mocks, which lets the tests check what the view asks
 * for as well as what it shows.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { page } from "vitest/browser"
import { createState } from "#renderer/kit/state.ts"
import { emptyLatexCompileJob, type LatexCompileJob } from "#renderer/latex/compile/job.ts"
import { LatexCompileFailure } from "#renderer/latex/failure/compile-failure.tsx"
import { mount } from "#renderer/test/platform.tsx"

const button = (name: string) => page.getByRole("button", { name })

async function showFailure(given: Partial<LatexCompileJob> = {}) {
  // The errors carry a "./" prefix that the file list lacks, so they become locations only after
  // the prefix is stripped.
  const job: LatexCompileJob = {
    ...emptyLatexCompileJob(),
    lastID: "j1",
    failure: "compile",
    logState: "ready",
    log: "./ch/one.tex:12: Undefined control sequence.\nl.12 \\foo\n",
    errors: [12, 20, 31].map((line) => ({ file: "./ch/one.tex", line, message: "" })),
    ...given
  }
  const [state, update] = createState({ job, files: [{ path: "ch/one.tex" }], active: true })
  const actions = { onLocate: vi.fn(), onFix: vi.fn(async () => true), retryLog: vi.fn() }
  await mount(() => <LatexCompileFailure {...state} {...actions} fixDisabled={false} locateDisabled={false} />)
  return { update, ...actions }
}

test("shows the location and the command, and stepping through the errors survives a reload of the file list", async () => {
  const { onLocate, update } = await showFailure()
  await expect.element(page.getByText("ch/one.tex 第 12 行")).toBeVisible()
  await expect.element(page.getByText("\\foo", { exact: true })).toBeVisible()
  await button("上一个错误").click()
  update((draft) => (draft.files = [{ path: "ch/one.tex" }, { path: "new.tex" }]))
  await button("定位错误").click()
  await button("下一个错误").click()
  expect(onLocate.mock.calls.map(([{ line }]) => line)).toEqual([31, 31, 12])
})

test("a fix can be requested once per job, or again after a failure, and a late answer doesn't affect the next job", async () => {
  const { onFix, update } = await showFailure()
  const late = Promise.withResolvers<boolean>()
  onFix.mockRejectedValueOnce(new Error("gone")).mockReturnValueOnce(late.promise)
  await button("让助手修复").click()
  await expect.element(page.getByText("请求没有发给助手，请重试。")).toBeVisible()
  await button("让助手修复").click()
  await expect.element(button("正在发送…")).toBeDisabled()
  // The new generation changes the job key, which resets the button while the second request is
  // still pending. If the late answer counted, the button would read as sent and the third click
  // would find no button to press.
  update((draft) => draft.job.generation++)
  late.resolve(true)
  await button("让助手修复").click()
  await expect.element(button("已交给助手")).toBeDisabled()
})

test("an unconfirmed job offers its log but no fix, and the log closes with its tab", async () => {
  const { retryLog, update } = await showFailure({ failure: "status", logState: "failed" })
  await expect.element(page.getByRole("alert")).toHaveTextContent("无法确认编译结果")
  expect(button("让助手修复").query()).toBeNull()
  await button("重试").click()
  expect(retryLog).toHaveBeenCalledOnce()
  await expect.element(page.getByText(/可能仍在进行/)).toBeVisible()
  update((draft) => (draft.job.message = "编译已中断。"))
  await expect.element(page.getByText("编译已中断。")).toBeVisible()
  await expect.element(page.getByText(/可能仍在进行/)).not.toBeInTheDocument()

  // Both ways to copy fail on the first click, and writeText succeeds from the second on, so the
  // loop expects the failure text first.
  const command = vi.spyOn(document, "execCommand").mockReturnValue(false)
  onTestFinished(() => command.mockRestore())
  const write = vi
    .spyOn(navigator.clipboard, "writeText")
    .mockRejectedValueOnce(new Error("denied"))
    .mockResolvedValue()
  onTestFinished(() => write.mockRestore())
  await button("查看完整日志").click()
  for (const outcome of [/^无法复制/, "已复制日志"]) {
    await button("复制日志").click()
    await expect.element(page.getByText(outcome)).toBeVisible()
  }
  expect(write).toHaveBeenLastCalledWith(expect.stringContaining("l.12 \\foo"))
  update((draft) => (draft.active = false))
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
})
