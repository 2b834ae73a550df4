// The files that a conversation has made, and their previews, in the built application.

import { once } from "node:events"
import { readFileSync } from "node:fs"
import { type AddressInfo, createServer } from "node:net"
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { ask } from "./shell/bridge.ts"

const write = { call: "write", with: { filePath: "a.tex", content: "\\section{引言}" } }
const sample = (name: string) => readFileSync(new URL(`../../renderer/test/files/${name}`, import.meta.url))

test("lists what a conversation has made, and previews files without letting them run or call out", async () => {
  let connections = 0
  const outside = createServer((socket) => {
    connections++
    socket.destroy()
  }).listen(0, "127.0.0.1")
  onTestFinished(() => void outside.close())
  await once(outside, "listening")
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`
  const content = `<link rel="preconnect" href="${address}"><style>@import "${address}/a.css";</style>
    <h1>原样</h1><img src="${address}/a.png"><script>document.body.textContent = top.document.title = "夺"</script>`

  await using desk = await openDesk({
    files: { "page.html": content, "数据.xlsx": sample("table.xlsx"), "论文.pdf": sample("no-fonts.pdf") }
  })
  const { page } = desk
  const panel = page.locator('[data-component="files-panel"]')
  const rows = () => panel.locator("[data-path]").evaluateAll((all) => all.map((row) => row.getAttribute("data-path")))
  const back = () => panel.locator('[data-icon="back"]').first().click()
  desk.model.say({ call: "bash", with: { command: "echo a,b > out.csv", description: "表" } }, "好")
  await desk.send("做一张表")
  await page.getByText("好", { exact: true }).waitFor()
  await page.locator('[data-component="shell-navigation"] button[data-icon="folder"]').click()
  desk.model.say(write, "写好了")
  await desk.send("写引言")
  // In her own folder, a file that changed during a command may be hers.
  await expect.poll(rows).toEqual(["a.tex"])

  await panel.getByRole("button", { name: /^(全部|All)/ }).click()
  await panel.locator('[data-path="page.html"]').click()
  await panel.frameLocator("iframe").getByRole("heading", { name: "原样" }).waitFor()
  await back()
  await panel.locator('[data-path="数据.xlsx"]').click()
  await panel.getByRole("cell", { name: "北京" }).waitFor()
  await back()
  await panel.locator('[data-path="论文.pdf"]').click()
  await panel.locator('[data-component="pdf-drawing"]').getByText("中文").waitFor()
  expect([connections, await page.title()]).toEqual([0, expect.not.stringContaining("夺")])

  const isSaved = ask(page, "quorvel.managedWorkspace.save", desk.project, "论文.pdf")
  await desk.app.frame.getByLabel("名称").fill("终稿.pdf")
  await desk.app.frame.getByRole("button", { name: "保存" }).click()
  expect(await isSaved).toBe(true)
  expect(readFileSync(join(desk.app.home, "终稿.pdf"))).toEqual(sample("no-fonts.pdf"))

  // In a folder that the application has made, all that a command leaves is the conversation's, but for downloads.
  const directory = await ask(page, "quorvel.managedWorkspace.ensure", crypto.randomUUID())
  const { data: session } = await desk.client.session.create({ directory, title: "随手算算" })
  await page.locator('[data-component="session-sidebar"]').getByText(session.title).click()
  await page.locator("main").getByText(session.title).waitFor()
  await page.locator('[data-component="shell-navigation"] button[data-icon="folder"]').click()
  const command = "echo a,b > out.csv && mkdir 下载 && echo > 下载/x.pdf"
  desk.model.say({ call: "bash", with: { command, description: "表" } }, write, "好")
  await desk.send("再做一次")
  await expect.poll(async () => (await rows()).sort()).toEqual(["a.tex", "out.csv"])
})
