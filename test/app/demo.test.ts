import { existsSync, readdirSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { ask, callServer } from "#test/app/shell/bridge.ts"
import { scratchFolder } from "#test/scratch.ts"
import { openWindow } from "#test/window.ts"
import { launch } from "#test/window/process.ts"

const root = join(import.meta.dirname, "../..")

test("the demo opens on its first conversation, answers and asks for permission like a real model, and leaves no files behind", async () => {
  const app = await openWindow({ command: [process.execPath, join(root, "scripts/demo/main.ts")] })
  const { page } = app
  const send = async (text: string) => {
    await page.locator('main [role="textbox"][contenteditable]').click()
    await page.keyboard.insertText(text)
    await page.keyboard.press("Enter")
  }
  await page.getByText("这是演示，我是脚本模型。").waitFor()
  const sessions = await callServer(await ask(page, "awaitInitialization"), "/experimental/session")
  const [{ directory: folder }] = (await sessions.json()) as [{ directory: string }]
  expect(existsSync(join(folder, "观察记录.md"))).toBe(true)

  await send("核对苍鹭的只数")
  await page.getByRole("button", { name: "允许一次" }).click()
  await page.getByText("33 只").waitFor()
  await send("今天天气怎么样？")
  await page.getByText("答不了这句话").waitFor()

  expect(await app.close()).toMatchObject({ code: 0 })
  expect(existsSync(folder)).toBe(false)
})

test.runIf(process.platform === "linux").for([
  { where: "in the terminal", waitsFor: "the answer", headless: undefined },
  { where: "before its window has appeared", waitsFor: "the server", headless: "1" }
])("the demo leaves nothing when it is interrupted $where", async ({ waitsFor, headless }) => {
  const TMPDIR = scratchFolder()
  const { DISPLAY: _, WAYLAND_DISPLAY: __, DESKTOP_HOST_HEADLESS: ___, ...env } = process.env
  const command = [process.execPath, join(root, "scripts/demo/main.ts")]
  const demo = launch(command, {
    cwd: root,
    env: { ...env, TMPDIR, ...(headless && { DESKTOP_HOST_HEADLESS: headless }) }
  })
  const folders = () => readdirSync(TMPDIR).filter((name) => name.startsWith("quorvel-"))
  const isReached = () =>
    headless
      ? existsSync(join(TMPDIR, folders()[0] ?? "", "user-data", "agent-accounts"))
      : demo.output().includes("Agent")
  await demo.until(waitsFor, 60_000, () => isReached() || undefined)
  expect(folders()).toHaveLength(1)
  demo.signal("SIGINT")
  expect(await demo.end(20_000)).toMatchObject({ code: 130 })
  expect(folders()).toEqual([])
})
