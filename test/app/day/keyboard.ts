// Work with the keyboard alone, in a narrow, dark, enlarged window in English.

import { execFileSync } from "node:child_process"
import { mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { Locator, Page } from "playwright-core"
import { expect } from "vitest"
import type { Desk } from "#test/desk.ts"

const slow = { timeout: 30_000 }
const CHAPTERS = [1, 2, 3]

/** Presses the key until the element has the focus. */
export async function pressUntilFocused(page: Page, target: Locator, key = "Tab") {
  await target.first().waitFor()
  for (let presses = 0; !(await hasFocus(target)); presses++) {
    if (presses > 80) throw new Error(`${key} never reaches ${target}`)
    await page.keyboard.press(key)
  }
}

const hasFocus = (target: Locator) =>
  target.first().evaluate((element) => element === element.ownerDocument.activeElement)

async function choose({ page }: Desk, setting: RegExp, name: string, key: "ArrowDown" | "ArrowUp") {
  const option = page.getByRole("option", { name })
  await pressUntilFocused(page, page.getByRole("button", { name: setting }))
  await page.keyboard.press("Enter")
  await pressUntilFocused(page, option, key)
  await page.keyboard.press("Enter")
  await option.waitFor({ state: "detached" })
}

export async function enlargeInEnglishAndDark(desk: Desk) {
  const { page, app } = desk
  await desk.editor.waitFor()
  await page.keyboard.press("Control+Comma")
  await choose(desk, /^(语言|Language)/, "English", "ArrowDown")
  await page.getByRole("heading", { name: "General" }).waitFor()
  await choose(desk, /^Colour scheme/, "Dark", "ArrowDown")
  await expect.poll(() => page.evaluate("document.documentElement.dataset.colorScheme"), slow).toBe("dark")
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  await app.resize(800, 700)
  await page.keyboard.press("Control+Equal")
  await expect.poll(() => page.evaluate("innerWidth"), slow).toBeLessThan(760)
}

/** Restores the settings of a mouse user's window, for the steps that follow. */
export async function reduceInChineseAndLight(desk: Desk) {
  const { page, app } = desk
  await page.keyboard.press("Control+Digit0")
  await app.resize(1280, 800)
  await expect.poll(() => page.evaluate("innerWidth"), slow).toBe(1280)
  await desk.editor.waitFor()
  await page.keyboard.press("Control+Comma")
  await choose(desk, /^Colour scheme/, "System", "ArrowUp")
  await choose(desk, /^Language/, "简体中文", "ArrowUp")
  await page.getByRole("heading", { name: "通用" }).waitFor()
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
}

/** Needs a desk where commands ask for permission, and the settings of `enlargeInEnglishAndDark`. */
export async function changeTheThesisByKeyboard(desk: Desk) {
  const { page, model } = desk
  const { frame } = desk.app
  const folder = join(desk.home, "博士论文")
  const chapter = (number: number) => join(folder, `第${number}章.md`)
  const conclusions = () => CHAPTERS.map((number) => /结论：(.*)/.exec(readFileSync(chapter(number), "utf8"))?.[1])
  mkdirSync(folder, { recursive: true })
  for (const number of CHAPTERS) writeFileSync(chapter(number), `# 第 ${number} 章\n\n结论：旧\n`)
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=林", "-c", "user.email=lin@example.org", ...args], { cwd: folder })
  git("init", "-q")
  git("add", ".")
  git("commit", "-q", "--allow-empty", "-m", "初稿")

  const blankTab = page.locator("header [aria-current]", { hasText: "New conversation" })
  async function openDraft() {
    await page.keyboard.press("Control+t")
    await blankTab.waitFor(slow)
    await expect.poll(() => hasFocus(desk.editor), slow).toBe(true)
  }
  await openDraft()
  const search = page.getByRole("searchbox", { name: "Search projects" })
  await page.keyboard.press("Control+Shift+o")
  await search.and(page.locator(":focus")).waitFor()
  await page.keyboard.press("Escape")
  await expect.poll(() => hasFocus(desk.editor), slow).toBe(true)
  await page.keyboard.press("Control+Shift+o")
  await search.waitFor()
  await page.keyboard.press("ArrowUp")
  for (;;) {
    const active = await search.getAttribute("aria-activedescendant")
    if (/folder/.test(await page.locator(`[id="${active}"]`).innerText())) break
    await page.keyboard.press("ArrowUp")
  }
  await page.keyboard.press("Enter")
  await pressUntilFocused(frame, frame.getByRole("dialog").getByRole("textbox").first())
  await frame.keyboard.press("Control+a")
  await frame.keyboard.insertText(folder)
  await frame.keyboard.press("Enter")
  await pressUntilFocused(frame, frame.getByRole("button", { name: "Choose", exact: true }))
  await frame.keyboard.press("Enter")
  await page.locator("main").getByRole("button", { name: "博士论文" }).waitFor()

  const edit = (number: number, from: string, to: string) => ({
    call: "edit",
    with: { filePath: chapter(number), oldString: `结论：${from}`, newString: `结论：${to}` }
  })
  const run = (command: string) => ({ call: "bash", with: { command, description: "Run it" } })
  const permission = (command: string) => page.getByRole("group", { name: "Permission needed" }).getByText(command)
  async function send(text: string) {
    await page.keyboard.press("Control+l")
    await page.keyboard.insertText(text)
    await page.keyboard.press("Enter")
  }
  model.say(
    CHAPTERS.map((number) => edit(number, "旧", "新")),
    run("touch allowed.txt"),
    run("rm -r .")
  )
  await send("Reword the conclusions")
  await permission("touch allowed.txt").waitFor()
  const question = page.getByRole("group", { name: "Permission needed" })
  await page.keyboard.press("Control+l")
  expect(await hasFocus(question)).toBe(true)
  await page.keyboard.press("Control+`")
  await page.getByRole("textbox", { name: "Terminal input" }).and(page.locator(":focus")).waitFor()
  await page.keyboard.press("Control+`")
  await expect.poll(() => hasFocus(question), slow).toBe(true)
  await pressUntilFocused(page, page.getByRole("button", { name: "Allow once" }))
  await page.keyboard.press("Enter")
  await permission("rm -r .").waitFor()
  await pressUntilFocused(page, page.getByRole("button", { name: "Deny" }))
  await page.keyboard.press("Enter")
  await page.getByText("Denied").waitFor()
  expect(conclusions()).toEqual(["新", "新", "新"])

  await page.keyboard.press("Control+Shift+r")
  await page.locator('[data-slot="side-stack"]:focus').waitFor()
  await page.keyboard.press("Control+`")
  await page.getByRole("textbox", { name: "Terminal input" }).and(page.locator(":focus")).waitFor()
  await page.keyboard.press("Control+`")
  await page.locator('[data-slot="side-stack"]:focus').waitFor()
  const lines = page.getByRole("group", { name: "Lines." })
  // The first file is the empty one that the command has created.
  await page.getByRole("button", { name: "Next file" }).waitFor()
  await page.keyboard.press("ArrowRight")
  await pressUntilFocused(page, lines)
  await page.keyboard.press("ArrowDown")
  await page.keyboard.press("Enter")
  const comment = page.getByRole("textbox", { name: "Add a comment" })
  await expect.poll(() => hasFocus(comment), slow).toBe(true)
  await page.keyboard.insertText("Say it better")
  await page.keyboard.press("Enter")
  await comment.waitFor({ state: "detached" })
  await page.keyboard.press("Control+Shift+r")

  model.say(edit(1, "新", "更好"), "Said better.")
  await send("See my comment")
  await page.getByText("Said better.").waitFor()
  expect(JSON.stringify(model.requests.at(-1)!.body)).toContain("Say it better")
  expect(conclusions()).toEqual(["更好", "新", "新"])

  // Escape moves the focus from the message box to the conversation, but only after the answer has ended: before that,
  // it stops the answer.
  await page.getByRole("button", { name: "Stop", exact: true }).waitFor({ state: "detached" })
  const offset = () =>
    page
      .locator("main .scroll-view__viewport")
      .first()
      .evaluate((list) => list.scrollTop)
  const end = await offset()
  await page.keyboard.press("Escape")
  await page.keyboard.press("PageUp")
  await expect.poll(offset, slow).toBeLessThan(end)

  async function command(name: string) {
    await page.keyboard.press("Control+l")
    await page.keyboard.press("Control+a")
    await page.keyboard.type(`/${name}`)
    await page.getByRole("option", { name }).first().waitFor()
    await page.keyboard.press("Enter")
  }
  await command("undo")
  await expect.poll(conclusions, slow).toEqual(["新", "新", "新"])
  await command("redo")
  await expect.poll(conclusions, slow).toEqual(["更好", "新", "新"])

  // In a narrow window, the list of files covers the conversation. Closing it returns the focus to the editor.
  await page.keyboard.press("Control+Backslash")
  const list = page.locator("#file-tree-panel")
  await pressUntilFocused(page, list.getByRole("button", { name: "Close", exact: true }))
  await page.keyboard.press("Enter")
  await list.waitFor({ state: "detached" })
  await expect.poll(() => hasFocus(desk.editor), slow).toBe(true)

  // The changes cover the conversation as well, but not a newly opened one.
  await page.keyboard.press("Control+Shift+r")
  await page.getByRole("button", { name: "Next file" }).waitFor()
  await openDraft()
  model.say("Chapter four.")
  await send("What comes next?")
  await page.getByText("Chapter four.").waitFor()
}
