import { existsSync } from "node:fs"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { afterAll, expect, test } from "vitest"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { recordOf } from "#common/json.ts"
import { ask, debugExport } from "#test/app/shell/bridge.ts"
import { newClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { openSite } from "#test/cloud/product-site.ts"
import { serveWriting } from "#test/cloud/writing.ts"
import { shareDesk } from "#test/shared.ts"

declare const api: DesktopApi

const cloud = await openCloud()
const site = await openSite()
afterAll(() => Promise.all([cloud[Symbol.asyncDispose](), site[Symbol.asyncDispose]()]))
const writing = serveWriting(cloud)
const reply = writing.addDocument("逐条回复", { project_id: writing.addProject("返修材料").id })

const sharedDesk = shareDesk({ cloud, env: site.env })

/** The titles of the document tabs. A star marks the selected one. */
const tabs = (page: Page) => () =>
  page
    .locator("[data-workspace-tab]")
    .evaluateAll((all) => all.map((tab) => tab.textContent + (tab.ariaSelected === "true" ? "*" : "")))

const openHome = (page: Page) => page.getByRole("button", { name: "我的文档", exact: true }).click()

test("documents are created, renamed, shared, trashed and restored, and no log keeps an invitation", async () => {
  const desk = await sharedDesk()
  const { page } = desk
  const button = (name: string) => page.getByRole("button", { name, exact: true })
  const item = (name: string) => page.getByRole("menuitem", { name, exact: true }).click()
  const row = (name: string) => page.locator('[data-slot="documents"] > li').filter({ hasText: name })
  writing.invitations.set("SEKRET", "合著")

  await openHome(page)
  await page.getByText("返修材料").click()
  await button("新建 Word 文档").click()
  await page.getByRole("textbox", { name: "名称" }).fill("附录")
  await page.keyboard.press("Enter")
  await expect.poll(tabs(page)).toEqual(["附录*"])
  await page.locator('[data-slot="panel-region"]:focus').waitFor()

  await openHome(page)
  await row("附录").getByRole("button", { name: "文档选项" }).click()
  await item("重命名")
  await page.getByRole("textbox", { name: "名称" }).fill("附录二")
  await button("保存").click()
  await expect.poll(tabs(page)).toEqual(["附录二"])

  await button("导入").click()
  await item("加入共享项目")
  await page.getByRole("textbox", { name: "邀请码" }).fill("SEKRE")
  await button("加入").click()
  await page.getByText("邀请码不正确").waitFor()
  await page.getByRole("textbox", { name: "邀请码" }).fill("SEKRET")
  await button("加入").click()
  await page.getByText("合著").waitFor()
  expect([...(await debugExport(page)).values()].join()).not.toContain("SEKRET")

  await row("附录二").getByRole("button", { name: "文档选项" }).click()
  await item("删除")
  await button("移到回收站").click()
  await expect.poll(() => row("附录二").count()).toBe(0)
  await button("更多操作").click()
  await item("回收站")
  await button("恢复文档").click()
  await expect.poll(() => row("附录二").count()).toBe(1)
  await page.keyboard.press("Escape")
})

test("a newly created document is offered for editing in its conversation", async () => {
  const desk = await sharedDesk()
  const { page } = desk
  desk.model.say("好的")
  await desk.send("列一份访谈名单")
  await page.getByText("好的", { exact: true }).waitFor()
  await page.getByRole("button", { name: "新建", exact: true }).click()
  await page.getByRole("menuitem", { name: "Excel 表格" }).click()
  await page.getByRole("group", { name: "继续编辑" }).getByRole("button", { name: "未命名表格" }).waitFor()
  await page.locator('[data-workspace-tab] [data-type="spreadsheet"]').waitFor()
})

test("the writing view reports which document it shows, returns to the requested one, and can close itself", async () => {
  const desk = await sharedDesk()
  const { page, app } = desk
  const other = writing.addDocument("第二篇")
  await page.evaluate(() => {
    const labels = { title: "目录", expand: "展开", collapse: "收起", back: "返回" }
    const tell = (name: string) => (value: unknown) => Reflect.set(globalThis, name, value)
    api.quorvel.writing.subscribe(tell("toldDocument"), labels)
    api.quorvel.subscribe(tell("toldView"))
  })
  const readGlobal = (name: string) => page.evaluate((name) => Reflect.get(globalThis, name), name)
  const show = () =>
    ask(
      page,
      "quorvel.show",
      { id: "lambrek", path: `/?doc=${reply.id}&embed=1` },
      { x: 600, y: 100, width: 600, height: 500 }
    )
  const shown = { documentID: reply.id, projectID: reply.project_id, title: "逐条回复" }

  await show()
  await expect.poll(() => readGlobal("toldDocument")).toEqual(shown)
  const view = await app.pageAt(new RegExp(`doc=${reply.id}`))
  await view.evaluate(`history.pushState(null, "", "/?doc=${other.id}")`)
  await expect.poll(() => readGlobal("toldDocument")).toEqual({ documentID: other.id, title: "第二篇" })
  await show()
  await expect.poll(() => readGlobal("toldDocument")).toEqual(shown)
  await view.evaluate('history.pushState(null, "", location.href + "&qv-close=1")')
  await expect.poll(() => readGlobal("toldView")).toMatchObject({ closeRequested: true })
})

test("the documents of a draft move to its session with the first prompt, even if the window is minimised at once", async () => {
  const desk = await sharedDesk()
  const { page, app } = desk
  const made = await ask(page, "quorvel.manageProject", {
    product: "latex",
    action: "create",
    title: "绿地",
    engine: "xelatex"
  })
  await openHome(page)
  await page.getByText("返修材料").click()
  await page.getByText("逐条回复").click()
  await openHome(page)
  await page.getByText("绿地", { exact: true }).click()
  await page.locator(".cm-content").waitFor()

  desk.model.say("好的")
  await desk.editor.click()
  await page.keyboard.insertText("改一下摘要")
  await Promise.all([page.keyboard.press("Enter"), ask(page, "runDesktopMenuAction", "window.minimize")])
  await page.getByText("好的", { exact: true }).waitFor({ state: "attached" })
  expect(await tabs(page)()).toEqual(["逐条回复", "绿地*"])

  const [session] = (await desk.client.session.list()).data
  const agent = newClient({ backend: cloud.url, directory: join(app.userData, "auth") })
  expect(await agent.wordSelection(session!.id)).toBe(reply.id)
  expect(await agent.latexSelection(session!.id)).toEqual({
    projectID: recordOf(made.ok && made.value)["id"],
    path: "main.tex"
  })

  // The split view of source and PDF has hidden the sidebar.
  await page.getByRole("button", { name: "展开侧栏" }).click()
  await page.getByRole("button", { name: "新建对话", exact: true }).first().click()
  await expect.poll(tabs(page)).toEqual([])
  await page.getByRole("complementary").getByText("A title").click()
  await expect.poll(tabs(page)).toEqual(["逐条回复", "绿地*"])
})

test("an operation fails with account-changed if another account signs in before it ends", async () => {
  const desk = await sharedDesk()
  const saved = join(desk.app.userData, "auth/session.json")
  cloud.answer("GET", "/writing/documents", async () => {
    await expect.poll(() => existsSync(saved), { interval: 5 }).toBe(false)
    return { documents: [] }
  })
  const answer = desk.page.evaluate(() => {
    const begun = api.quorvel.word.execute({ op: "documents" })
    void api.quorvel.logout()
    return begun
  })
  // On a busy computer, the page is sometimes reloaded before it gets the answer.
  const told = answer.catch((error: unknown) => /context was destroyed/.test(String(error)) || Promise.reject(error))
  expect([true, { ok: false, code: "account-changed" }]).toContainEqual(await told)
})
