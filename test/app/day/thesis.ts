// A thesis is imported, broken, repaired by the agent, edited in two windows and exported.

import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { expect } from "vitest"
import * as z from "zod/mini"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { METHOD, RESULTS, thesisFiles } from "#test/app/day/thesis-files.ts"
import { ask } from "#test/app/shell/bridge.ts"
import type { Desk } from "#test/desk.ts"
import { filesOf, zipOf } from "#test/zip.ts"

declare const api: DesktopApi

export const slow = { timeout: 30_000 }
export const THRESHOLD = "距离阈值取 2 公里。"
const TYPED = ["Abcdefghij", "Klmnopqrst"]
export const BROKEN = "\\citep{oke1982}"
/** The last proposal is rejected. */
const PROPOSALS = [
  { path: METHOD, old: "质心距离的倒数", new: "质心距离的平方倒数" },
  { path: METHOD, old: "\\citep", new: "\\cite" },
  { path: RESULTS, old: "0.84", new: "0.61" }
] as const

export async function writeThesis(desk: Desk) {
  const { app, page } = desk
  const { canvas, source, pdf, button, row } = partsOf(page)
  await page.getByRole("button", { name: "新建对话", exact: true }).click()
  await page.getByRole("button", { name: "我的文档", exact: true }).click()
  await page.getByRole("button", { name: "导入", exact: true }).click()
  await page.getByRole("menuitem", { name: "导入文件…" }).click()
  await app.frame.getByLabel("位置").fill(await packThesis(desk))
  await app.frame.getByRole("button", { name: "导入" }).click()
  await source.getByText("ctexbook").waitFor(slow)

  await button("编译").click()
  await button("查看 PDF").click(slow)
  await pdf.getByText("林晓岚").waitFor(slow)
  await expect.poll(() => scrollOn(page, "距离阈值"), slow).toBe(true)
  await pdf.getByText("距离阈值").dblclick()
  await expect.poll(() => source.locator(".cm-activeLine").textContent(), slow).toBe(THRESHOLD)
  await button("定位到 PDF").click()
  await expectMarked(page, "距离阈值")

  await source.getByText(THRESHOLD).click()
  await page.keyboard.press("End")
  await page.keyboard.insertText(BROKEN)
  await page.keyboard.press("Control+s")
  await canvas.getByText(`${METHOD} 第 19 行`).waitFor(slow)
  await scriptRepair(desk)
  await button("让助手修复").click()
  await canvas.getByText("3 条修改建议").waitFor(slow)
  for (const decision of ["接受", "接受", "拒绝"]) {
    await button("下一条建议").click()
    await canvas.locator('[aria-current="true"]').getByRole("button", { name: decision }).click()
  }
  await canvas.getByText("1 处错误").waitFor({ state: "detached", ...slow })
  // The split view of source and PDF has hidden the list of files.
  await button("展开目录").click()
  await row("第二章").click()
  await source.getByText("平方倒数").click()
  await button("编译").waitFor(slow)
  await button("定位到 PDF").click()
  await expectMarked(page, "平方倒数")

  await page.getByRole("button", { name: "展开侧栏" }).click()
  await page.locator('a[data-slot="item"][aria-current="page"]').click({ button: "middle" })
  const second = await app.windowAt(1)
  const other = partsOf(second)
  await source.getByText("平方倒数").click()
  // The new window opens the documents of its conversation.
  await other.source.getByText(THRESHOLD).click(slow)
  await typeTogether(page, second)

  await button("更多").click()
  await page.getByRole("menuitem", { name: "下载" }).click()
  await page.getByRole("menuitem", { name: "项目源码（ZIP）" }).click()
  await app.frame.getByLabel("名称").fill("终稿.zip")
  await app.frame.getByRole("button", { name: "保存" }).click()
  await expectExported(desk)
  await closeWindow(second)
}

export function partsOf(page: Page) {
  const canvas = page.locator('[data-component="latex-canvas"]').filter({ visible: true })
  return {
    canvas,
    source: canvas.locator(".cm-content:not([aria-readonly])"),
    pdf: canvas.locator('[data-slot="pdf-scroller"]'),
    button: (name: string) => canvas.getByRole("button", { name, exact: true }),
    row: (name: string) => canvas.getByRole("treeitem", { name })
  }
}

export async function packThesis({ home }: Desk) {
  const path = join(home, "博士论文.zip")
  writeFileSync(path, await zipOf(inFolder(thesisFiles)))
  return path
}

const inFolder = (files: Record<string, string | Uint8Array>) =>
  Object.fromEntries(Object.entries(files).map(([path, content]) => [`博士论文/${path}`, content]))

/** Pages of a PDF are drawn only near the visible part, so scroll until the text appears. */
async function scrollOn(page: Page, text: string) {
  const { pdf } = partsOf(page)
  if ((await pdf.getByText(text).count()) > 0) return true
  await pdf.evaluate((scroller) => scroller.scrollBy(0, scroller.clientHeight))
  return false
}

export async function expectMarked(page: Page, text: string) {
  const { pdf } = partsOf(page)
  const isMarked = async () => {
    const mark = pdf.locator('[data-slot="mark"]')
    const found = pdf.getByText(text)
    if (!(await mark.count()) || !(await found.count())) return false
    const one = await mark.boundingBox()
    const other = await found.boundingBox()
    return Boolean(one && other && one.y < other.y + other.height && other.y < one.y + one.height)
  }
  await expect.poll(isMarked, slow).toBe(true)
}

const Read = z.object({ value: z.object({ content: z.string(), version: z.number() }) })

/** Scripts the agent to propose its edits in one batch. */
export async function scriptRepair({ page, model }: Desk) {
  const projects = await ask(page, "quorvel.latex.projects", { offset: 0, limit: 1 })
  const project_id = (projects.ok && projects.value[0]?.id) || ""
  const operations = []
  for (const { path, old, new: new_text } of PROPOSALS) {
    const { content, version: expected_version } = Read.parse(
      await ask(page, "quorvel.latex.read", project_id, path)
    ).value
    const start = codePointsOf(content.slice(0, content.indexOf(old)))
    const range = { start, end: start + codePointsOf(old), old_text: old, new_text }
    operations.push({ operation: "replace_latex_range", arguments: { path, expected_version, ...range } })
  }
  model.say({ call: "quorvel_latex_edit", with: { project_id, operations } }, "改了三处，请逐条看。")
}

const codePointsOf = (text: string) => [...text].length

/** Types at the same time in two windows, at the ends of two lines of one file. Each must show the other's text. */
export async function typeTogether(first: Page, second: Page) {
  const pages = [first, second]
  await Promise.all(pages.map((page) => page.keyboard.press("End")))
  await Promise.all(pages.map((page, index) => page.keyboard.type(TYPED[index]!)))
  for (const page of pages) for (const text of TYPED) await partsOf(page).source.getByText(text).waitFor(slow)
}

export async function expectExported({ home }: Desk) {
  const path = join(home, "终稿.zip")
  await expect.poll(() => existsSync(path), slow).toBe(true)
  const exported = await filesOf(readFileSync(path))
  rmSync(path)
  const [weights, command] = PROPOSALS
  const method = String(thesisFiles[METHOD])
    .replace(weights.old, weights.new)
    .replace("平方倒数。", `平方倒数。${TYPED[0]}`)
    .replace(THRESHOLD, `${THRESHOLD}${BROKEN.replace(command.old, command.new)}${TYPED[1]}`)
  const texts = (files: Record<string, string | Uint8Array>) =>
    Object.fromEntries(Object.entries(files).map(([name, content]) => [name, Buffer.from(content).toString()]))
  expect(texts(exported)).toEqual(texts({ ...thesisFiles, [METHOD]: method }))
}

export async function closeWindow(page: Page) {
  const closed = page.waitForEvent("close")
  await page.evaluate(() => void api.runDesktopMenuAction("window.close"))
  await closed
}
