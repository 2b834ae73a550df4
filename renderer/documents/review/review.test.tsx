// Tests reviews in the workbench, with a real LaTeX tab on the real local services.

import { lazy } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { LatexReviewRequest, ManuscriptReviewRecord } from "#common/cloud/review.ts"
import { createManuscriptReviewSession, type ManuscriptReviewSession } from "#renderer/documents/review/session.ts"
import type { ManuscriptReviewSource } from "#renderer/documents/review/source.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { flushPersisted } from "#renderer/platform/storage/persisted.ts"
import { REFUSED, startLatexProject } from "#renderer/test/latex/service.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"
import { waitForFrames } from "#renderer/test/pointer.ts"
import { createDesktop, openWorkspace, STAND_INS } from "#renderer/test/workspace.tsx"
import { ManuscriptReviews } from "#renderer/workbench/documents/reviews.tsx"
import { LatexTabsProvider } from "#renderer/workbench/latex/provider.tsx"

/**
 * The match must be exact, because the names of other buttons, such as "开始审稿" and "重新审稿", contain
 * "审稿".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true })
const goal = page.getByRole("textbox", { name: "审稿目标" })
const floating = page.getByRole("dialog", { name: "审稿" })

const PARAGRAPH = "研究以街区为单位估计绿地的降温作用，但没有说明空间权重矩阵的选取依据，也没有检验残差的空间自相关。"
const issue = (title: string) => ({
  title,
  fallacy: "论证跳跃",
  quote: "绿地覆盖率每提高 10%，夏季地表温度下降 0.61 °C。",
  analysis: PARAGRAPH.repeat(3),
  suggestion: "补充 **Moran's I** 检验，并报告稳健性结果。"
})
/**
 * Ten issues with long paragraphs make the report tall enough for the scrolling test. The last
 * dimension has no score, so that case is rendered too.
 */
const REPORT = {
  final_synthesis: { overall: PARAGRAPH.repeat(2), strengths: ["数据完整", "问题明确"] },
  score_summary: {
    total_score: 74,
    max_score: 100,
    dimensions: [
      { key: "methodology", label: "研究方法", score: 15, max_score: 25, rationale: "模型设定有缺口。" },
      { key: "writing", label: "写作与语言", score: 21, max_score: 25 },
      { key: "novelty", label: "创新性" }
    ]
  },
  agents: {
    methodology: {
      synthesis: { summary: PARAGRAPH, issues: [..."一二三四五六七八九十"].map((n) => issue(`第${n}个问题`)) }
    },
    writing: { synthesis: { summary: "行文清楚。" } }
  }
}

const RECORD: ManuscriptReviewRecord = {
  requestID: "earlier",
  documentID: "P",
  accountID: "user-1",
  backend: "https://b.test",
  orrinford: "https://o.test",
  title: "LaTeX",
  goal: "按期刊要求审",
  sourceVersion: "[]",
  phase: "preparing",
  createdAt: "2026-01-01T00:00:00Z"
}

/** Fakes the main process's part: one record, which the test advances. */
function scriptReviews() {
  // Shared by the functions below: a start replaces the record, a read returns it, and `report`
  // advances it.
  let record: ManuscriptReviewRecord | null = null
  const fromLatex = vi.fn(
    async ({
      requestID,
      goal,
      path,
      expectedVersion
    }: LatexReviewRequest): Promise<DesktopResult<ManuscriptReviewRecord>> => {
      const sourceVersion = JSON.stringify([path, expectedVersion])
      // Answers are copies, as they would be from another process. The session therefore can't
      // change the fake's record, nor see a change before it reads again.
      return { ok: true, value: structuredClone((record = { ...RECORD, requestID, goal, sourceVersion })) }
    }
  )
  const latexRecord = vi.fn(async (): Promise<DesktopResult<ManuscriptReviewRecord | null>> => {
    return { ok: true, value: structuredClone(record) }
  })
  // Later spreads win. If nothing has been started, the result is `RECORD` plus the change, which
  // acts as a review from an earlier run.
  const report = (change: Partial<ManuscriptReviewRecord>) => (record = { ...RECORD, ...record, ...change })
  return { fromLatex, latexRecord, report }
}

/**
 * Opens a LaTeX project whose review calls go to the scripted fake. `more` is spread last into the
 * platform, so a test can override its defaults.
 */
async function openPaper(title = "城市绿地的降温效应", more: Partial<Platform> = {}) {
  const service = await startLatexProject({ "main.tex": "正文" })
  const { latex } = service
  const project = { id: service.id, title, engine: "xelatex", myRole: "owner" } as const
  latex.project.mockResolvedValue({ ok: true, value: project })
  const reviews = scriptReviews()
  const bridge = { ...createDesktop().bridge, latex, review: reviews }
  const { shell, showSession } = await openWorkspace({
    bridge,
    platform: { quorvel: bridge as unknown as QuorvelApi, webProducts: true, ...more },
    bodies: {
      ...STAND_INS,
      latex: {
        Canvas: lazy(() => import("#renderer/workbench/latex/canvas.tsx")),
        Home: () => null,
        Provider: LatexTabsProvider
      },
      manuscriptReview: {
        Tab: lazy(() => import("#renderer/documents/review/manuscript-review-tab.tsx")),
        Provider: ManuscriptReviews
      }
    }
  })
  await showSession("ses_1")
  shell.workspace.open({ module: "latex", targetID: service.id, title })
  // The document's view is loaded lazily, so tests may only click once this button is enabled.
  await expect.element(button("审稿")).toBeEnabled()
  return { ...service, shell, showSession, reviews }
}

test("a review is requested once, after the text is saved, and no compile runs meanwhile", async () => {
  const { latex, reviews, stored } = await openPaper()
  latex.compile.mockResolvedValue(REFUSED)
  await button("审稿").click()
  // The keyboard types into whatever has the focus, so this must hold before the next line. The
  // spaces around "g" check that the goal is trimmed.
  await expect.element(goal).toHaveFocus()
  await userEvent.keyboard(" g ")
  await page.getByRole("textbox", { name: "main.tex" }).click()
  await userEvent.keyboard("{End}续")
  // The second click must not send a second request. The session ignores a start while one is busy
  // or a review is running.
  await button("开始审稿").dblClick()
  await expect.element(page.getByText("编译文稿")).toBeVisible()
  expect(await stored()).toBe("正文续")
  // The outer list has one entry, so this also fails if the double click caused two calls.
  expect(reviews.fromLatex.mock.calls).toMatchObject([[{ path: "main.tex", goal: "g", confirmed: true }]])

  // The delay after which typing starts a compile.
  await button("编译").click()
  await new Promise((resolve) => setTimeout(resolve, 3000))
  // Neither the typing nor the button may compile, because the session pauses the document while
  // the phase is "preparing".
  expect(latex.compile).not.toHaveBeenCalled()
  // The next poll reads this phase, which ends the pause. The held compile then runs, once for
  // both the edit and the click.
  reviews.report({ phase: "uploading" })
  await expect.poll(() => latex.compile.mock.calls.length).toBe(1)
})

test("a report keeps its state when it moves to a tab, can be exported, and leaves the next review's form alone", async () => {
  // The slash in the title is there for the export below, where the file name must have "_" in its
  // place.
  const { reviews } = await openPaper("a/b")
  reviews.report({ phase: "completed", report: REPORT, projectID: "p1" })
  await button("审稿").click()
  await expect.element(floating.getByText("第一个问题")).toBeVisible()
  // The node itself is kept, so the later check can tell a moved element from a rebuilt one.
  const scroller = floating.getByRole("article").element().parentElement!
  scroller.scrollTop = 2400
  // The scroll event arrives with a later frame, and the review saves its position only in that
  // event.
  await waitForFrames(3)
  // Read back because the browser limits the position to the height of the content. The next check
  // makes sure that the position is far from 0, where a lost position would go unnoticed.
  const place = scroller.scrollTop
  expect(place).toBeGreaterThan(1000)

  await button("在标签页中打开").click()
  await expect.element(floating).not.toBeInTheDocument()
  // Keeps the export from starting a real download. `mock.contexts` holds the anchor on which each
  // click was made.
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockReturnValue()
  await button("导出报告").click()
  expect(click.mock.contexts).toMatchObject([{ download: "a_b-review.md" }])
  click.mockRestore()
  await button("移回窗口").click()
  await expect.element(floating).toBeVisible()
  // The position is restored in an animation frame after the move, not during it.
  await waitForFrames(3)
  expect([scroller.isConnected, scroller.scrollTop]).toEqual([true, place])

  await button("重新审稿").click()
  await expect.element(goal).toHaveFocus()
  await userEvent.keyboard("x")
  // Opening it again reads the record at once.
  const reads = reviews.latexRecord.mock.calls.length
  await button("关闭").last().click()
  await button("审稿").click()
  // Proves that a new read has happened since the window was reopened. Without it, the check of
  // the goal could pass before the record had a chance to replace the form.
  await expect.poll(() => reviews.latexRecord.mock.calls.length).toBeGreaterThan(reads)
  await waitForFrames(3)
  await expect.element(goal).toHaveValue("x")
  await button("返回上次结果").click()
  await expect.element(floating.getByText("第一个问题")).toBeVisible()
})

test("a report without scores or dimensions is shown in the window", async () => {
  const { reviews } = await openPaper("绿地")
  // Here the synthesis is a plain string instead of a record, and there is no score summary and no
  // agent.
  reviews.report({ phase: "completed", report: { final_synthesis: "小修后可以发表。" } })
  await button("审稿").click()
  await expect.element(floating.getByText("小修后可以发表。")).toBeVisible()
})

test("a retry after a lost answer keeps its request id, and a new goal finds the review that is running", async () => {
  const { reviews } = await openPaper()
  const ids = () => reviews.fromLatex.mock.calls.map(([{ requestID }]) => requestID)
  // Waiting for the message lets each attempt finish first, since a start is ignored while another
  // is busy.
  const start = async (text: string) => {
    await goal.fill(text)
    await button("开始审稿").click()
    await expect.element(page.getByText(/没能确认审稿是否已经开始/)).toBeVisible()
  }
  await button("审稿").click()
  reviews.fromLatex.mockResolvedValue(REFUSED)
  await start("甲")
  await start("甲")
  await start("乙")
  // Replaces each id by the index of its first occurrence. `[0, 0, 2]` means that the second
  // attempt reused the first id and that the third, with another goal, got a new one.
  expect(ids().map((id) => ids().indexOf(id))).toEqual([0, 0, 2])

  // Acts as if the third request had arrived although its answer was lost. The record carries its
  // id, so the session recognizes the review as its own and shows it instead of requesting one for
  // the new goal. The number of calls therefore stays at three.
  reviews.report({ requestID: ids()[2]!, goal: "乙" })
  await goal.fill("丙")
  await button("开始审稿").click()
  await expect.element(page.getByText("编译文稿")).toBeVisible()
  await expect.element(page.getByText(/没能确认审稿/)).not.toBeInTheDocument()
  expect(ids()).toHaveLength(3)
})

test("a typed goal survives restarts until a review has started with it", async () => {
  const disk = createDisk()
  const reviews = scriptReviews()
  const source: ManuscriptReviewSource = {
    document: { module: "latex", targetID: "P" },
    identity: "P",
    supported: true,
    title: () => "绿地",
    active: () => true,
    sourceVersion: () => "1",
    isChangedSince: () => false,
    prepare: async () => true,
    pause: () => () => {},
    restore: reviews.latexRecord,
    start: async (goal, requestID) =>
      reviews.fromLatex({ goal, requestID, projectID: "P", path: "main.tex", expectedVersion: 1 } as LatexReviewRequest)
  }
  // Each run has a new platform and session, so a typed goal can only survive through the shared
  // disk. The flush completes the write before the next run reads it.
  async function restart(use: (session: ManuscriptReviewSession) => Promise<unknown>) {
    const platform = createTestPlatform({}, disk)
    const create = () =>
      createManuscriptReviewSession({ initialSource: source, source: () => source, visible: () => true })
    const { value, unmount } = await mountValue(create, { platform })
    await use(value)
    unmount()
    await flushPersisted(platform)
  }

  await restart(async ({ setGoal }) => setGoal("重点看方法"))
  await restart(async ({ goal, start }) => {
    await expect.poll(goal).toBe("重点看方法")
    // Refuses only this one call. The goal must still be there in the next run, where the fake
    // accepts the start.
    reviews.fromLatex.mockResolvedValueOnce(REFUSED)
    await start()
  })
  await restart(async ({ goal, start }) => {
    // Polled because the stored goal is loaded asynchronously. Starting with an empty goal would
    // do nothing.
    await expect.poll(goal).toBe("重点看方法")
    await start()
    expect(goal()).toBe("")
  })
  await restart(async ({ state, goal }) => {
    // With no typed goal left, the first read closes the form and shows the stored record.
    await expect.poll(() => [state.compose, state.row?.goal, goal()]).toEqual([false, "重点看方法", ""])
  })
})

test("without a cloud, the window says that reviews need one", async () => {
  const { reviews } = await openPaper("论文", { webProducts: undefined })
  await button("审稿").click()
  await expect.element(floating.getByText("审稿由云端服务完成，连接云端后才能使用。")).toBeVisible()
  // The session polls only for a supported source, so not even a read may reach the service.
  expect(reviews.latexRecord).not.toHaveBeenCalled()
})
