/*
 * Takes one paper through a manuscript review from the page, with the review service and the
 * compiler served by the test's own cloud. The test steers the service by writing to
 * product.state, and learns from product.count() and cloud.requests what the application sent. The
 * report is in place before the window opens, and the review stays "running" until the page has
 * shown that stage. The finished report then serves for the scroll position, the move to a tab and
 * back, and two exports.
 */
import { globSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import * as z from "zod/mini"
import { ask } from "#test/app/shell/bridge.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveCompiler, serveReviews } from "#test/cloud/review.ts"
import { openDesk } from "#test/desk.ts"

const withID = z.object({ value: z.object({ id: z.string() }) })

/**
 * Repeated three times in the summary and once in each of twelve issues, this makes the report
 * tall enough to scroll. In a shorter one, scrollTo(0, 900) would stop early and the comparison
 * with 900 would fail.
 */
const LONG = "研究以街区为单位估计绿地的降温作用，但没有说明空间权重矩阵的选取依据，也没有检验残差的空间自相关。"
const report = {
  final_synthesis: { summary: LONG.repeat(3) },
  agents: {
    methodology: { synthesis: { issues: Array.from({ length: 12 }, () => ({ title: "权重", analysis: LONG })) } }
  }
}

test("an edited paper is reviewed once, and its report keeps its place through a tab and is saved as a file", async () => {
  await using cloud = await openCloud()
  const product = serveReviews(cloud)
  serveCompiler(cloud)
  product.state.report = report
  product.state.reviewing = "running"
  await using desk = await openDesk({ cloud, env: product.env })
  const { app, page } = desk
  const button = (name: string) => page.getByRole("button", { name, exact: true })

  desk.model.say("好")
  await desk.send("开始写论文")
  await page.getByText("好", { exact: true }).waitFor()
  // The slash can't be part of a file name, so the exported report is expected as a_b-review.md.
  const project = { product: "latex", action: "create", title: "a/b", engine: "xelatex" } as const
  const projectID = withID.parse(await ask(page, "quorvel.manageProject", project)).value.id
  const detail = JSON.stringify({ module: "latex", title: "LaTeX", workspaceIntent: "navigate", projectID })
  await page.evaluate(`dispatchEvent(new CustomEvent("quorvel:tool-result", { detail: ${detail} }))`)
  await page.locator(".cm-content:not([aria-readonly])").click()
  await page.keyboard.insertText("绿地")

  await button("审稿").click()
  const goal = page.getByRole("textbox", { name: "审稿目标" })
  // insertText types into whatever has the focus, so the goal's field must have it first. The
  // spaces around "g" must be gone from the request.
  await goal.and(page.locator(":focus")).waitFor()
  await page.keyboard.insertText(" g ")
  await button("开始审稿").click()
  await page.getByText("审阅并撰写意见").waitFor()
  await expect.poll(() => product.count().submitted).toBe(1)
  expect(cloud.requests.find(({ path }) => path.endsWith("/evaluate"))?.body).toMatchObject({ goal: "g" })

  Object.assign(product.state, { reviewing: "completed", charge: "12.5" })
  await page.getByText("已扣除 12.5 Varnet币").waitFor()
  // Still one of each after the change to "completed": following the progress must not upload or
  // submit the paper again.
  expect(product.count()).toEqual({ projects: 1, files: 1, parsed: 1, submitted: 1 })

  const scroller = page.locator('[data-component="manuscript-review"]')
  const place = () => scroller.evaluate((element) => element.scrollTop)
  await scroller.evaluate((element) => element.scrollTo(0, 900))
  await button("在标签页中打开").click()
  await button("移回窗口").waitFor()
  await button("导出报告").click()
  await app.frame.getByRole("button", { name: "保存" }).click()
  const exported = () => globSync("**/a_b-review.md", { cwd: desk.home })
  await expect.poll(exported).toHaveLength(1)
  expect(readFileSync(join(desk.home, exported()[0]!), "utf8")).toContain(LONG)
  // The name is now taken, so saving asks before it replaces the file. Cancelling that question
  // leads back to the save dialog, which needs its own cancel.
  await button("导出报告").click()
  await app.frame.getByRole("button", { name: "保存" }).click()
  await app.frame.getByRole("alertdialog").getByRole("button", { name: "取消" }).click()
  await app.frame.getByRole("dialog", { name: "保存" }).getByRole("button", { name: "取消" }).click()
  await button("移回窗口").click()
  await expect.poll(place).toBe(900)
  expect(app.errors).toEqual([])
})
