// The agent's own LaTeX tools in the real window: their cards, and what they make the workbench show.

import { expect } from "vitest"
import * as z from "zod/mini"
import { openDesk } from "#test/desk.ts"
import { texTest } from "#test/local/tex.ts"
import { ask } from "./shell/bridge.ts"

const PAPER =
  "\\documentclass{ctexart}\n\\begin{document}\n引言\\newpage\n方法\\newpage\n绿地可以降温\n\n\\end{document}"

texTest("the agent's calls move the workbench once, and never again when their cards come back", async () => {
  await using desk = await openDesk({ config: { permission: { "*": "allow" } } })
  const { page, app } = desk
  const tabs = page.locator("[data-workspace-tab]")
  const selectedTab = () => tabs.and(page.locator('[aria-selected="true"]')).textContent()
  const pdf = page.locator('[data-slot="pdf-scroller"]').filter({ visible: true })
  const pdfTop = () => pdf.evaluate((scroller) => scroller.scrollTop)
  const lastAnswer = () => JSON.stringify(desk.model.requests.at(-1))
  async function create(title: string) {
    const made = await ask(page, "quorvel.manageProject", {
      product: "latex",
      action: "create",
      title,
      engine: "xelatex"
    })
    return z.object({ value: z.object({ id: z.string() }) }).parse(made).value.id
  }
  async function turn(prompt: string, end: string, ...calls: { call: string; with: unknown }[]) {
    desk.model.say(...calls, end)
    await desk.send(prompt)
    await page.getByText(end, { exact: true }).waitFor()
  }
  const [project_id, other] = [await create("绿地"), await create("附录")]
  const action = (name: string, more = {}, id = project_id) => ({
    call: "quorvel_action",
    with: { name, parameters: { project_id: id, ...more } }
  })
  const edit = (operation: string, given: object) => ({
    call: "quorvel_latex_edit",
    with: { project_id, operations: [{ operation, arguments: given }] }
  })

  // The file that she has opened beside a draft is the one that its first prompt is about.
  await page.getByText("我的文档").click()
  await page.getByText("绿地", { exact: true }).first().click()
  await page.locator(".cm-content").waitFor()
  await turn(
    "写入正文并编译",
    "已开始编译",
    { call: "quorvel_latex_current", with: {} },
    action("latex.write", { path: "main.tex", content: PAPER, expected_version: 1 }),
    action("latex.compile"),
    action("latex.create_file", { path: "表.tex" }, other)
  )
  await expect.poll(() => tabs.count()).toBe(2)
  await page.getByRole("button", { name: "分屏", exact: true }).click()
  await pdf.getByText("引言").waitFor()
  expect(lastAnswer()).toMatch(/selected\W+true/)
  const job_id = /job_id\W+([\da-f-]{36})/.exec(lastAnswer())?.[1]

  const finds = ["绿地", "方法", "引言"].map((pattern) => edit("find_latex_text", { pattern }))
  await turn(
    "结论在哪一页",
    "在第 3 页",
    ...finds,
    edit("find_latex_text", { pattern: "(", regex: true }),
    edit("locate_latex_pdf", { path: "main.tex", expected_version: 2, job_id, line: 5 })
  )
  await page.getByRole("button", { name: "搜索 LaTeX · 4 次，1 次失败", expanded: true }).waitFor()
  await pdf.getByText("绿地可以降温").waitFor()
  await expect.poll(pdfTop).toBeGreaterThan(300)

  await pdf.evaluate((scroller) => scroller.scrollTo(0, 0))
  await tabs.filter({ hasNotText: "绿地" }).click()
  await expect.poll(selectedTab).toContain("附录")
  await app.press("Control+t")
  await expect.poll(() => tabs.count()).toBe(0)
  await app.press("Control+1")
  await page.locator("[data-timeline-key]").first().waitFor()
  await expect.poll(selectedTab).toContain("附录")
  await tabs.filter({ hasText: "绿地" }).click()
  expect([await pdfTop(), await tabs.count(), app.errors]).toEqual([0, 2, []])
})
