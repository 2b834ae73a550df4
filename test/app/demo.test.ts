import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { accountStorage } from "#desktop/shell/storage/account/layout.ts"
import { chosenLanguage } from "#scripts/demo/home.ts"
import { userDataFolder } from "#scripts/desktop/user-data.ts"
import { ask, callServer } from "#test/app/shell/bridge.ts"
import { scratchFolder } from "#test/scratch.ts"
import { openWindow } from "#test/window.ts"
import { launch } from "#test/window/process.ts"
import { language as terminalLanguage } from "../../scripts/texts.mjs"

const root = join(import.meta.dirname, "../..")

test("the demo opens on its first conversation, answers and asks for permission like a real model, and leaves no files behind", async () => {
  const app = await openWindow({
    command: [process.execPath, join(root, "scripts/demo/main.ts")],
    env: { LC_ALL: "zh_CN.UTF-8" }
  })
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

test("the demo speaks the language that was chosen in the app, and that of the terminal until one was", () => {
  const home = scratchFolder()
  for (const name of ["HOME", "XDG_CONFIG_HOME", "APPDATA"]) vi.stubEnv(name, home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { preferences } = accountStorage(userDataFolder(), null)
  mkdirSync(preferences, { recursive: true })
  const languageAfter = (stored: object) => {
    writeFileSync(join(preferences, GLOBAL_STORAGE), JSON.stringify(stored))
    return chosenLanguage()
  }
  expect(chosenLanguage()).toBe(terminalLanguage)
  expect(languageAfter({ launch: '{"version":"0.1.0"}' })).toBe(terminalLanguage)
  expect(languageAfter({ language: '{"locale":"zht"}' })).toBe("zht")
})

test.runIf(process.platform === "linux").for([
  { where: "in an English terminal", locale: "en_US.UTF-8", says: /Turn notes\.txt into a table[^]*Agent/ },
  { where: "in a Chinese terminal", locale: "zh_CN.UTF-8", says: /整理成表格[^]*助手/ },
  { where: "before its window has appeared", locale: "C", headless: "1" }
])("the demo leaves nothing when it is interrupted $where", async ({ locale, says, headless }) => {
  const TMPDIR = scratchFolder()
  const { DISPLAY: _, WAYLAND_DISPLAY: __, DESKTOP_HOST_HEADLESS: ___, ...env } = process.env
  const command = [process.execPath, join(root, "scripts/demo/main.ts")]
  const demo = launch(command, {
    cwd: root,
    env: { ...env, TMPDIR, LC_ALL: locale, ...(headless && { DESKTOP_HOST_HEADLESS: headless }) }
  })
  const folders = () => readdirSync(TMPDIR).filter((name) => name.startsWith("quorvel-"))
  const isReached = () =>
    says?.test(demo.output()) ?? existsSync(join(TMPDIR, folders()[0] ?? "", "user-data", "agent-accounts"))
  await demo.until(says ? "the answer" : "the server", 60_000, () => isReached() || undefined)
  expect(folders()).toHaveLength(1)
  demo.signal("SIGINT")
  expect(await demo.end(20_000)).toMatchObject({ code: 130 })
  expect(folders()).toEqual([])
})
