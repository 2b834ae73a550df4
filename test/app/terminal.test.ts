// The terminal in the built application.

import { existsSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"

test("a shell takes Chinese from an input method, holds a paste after a change of tab, and outlasts a restart", async () => {
  await using desk = await openDesk({ config: { shell: "bash" } })
  const screen = () => desk.page.locator(".xterm-rows").innerText()
  const tabs = () => desk.page.locator("#terminal-panel").getByRole("tab")
  const prompted = () => expect.poll(screen).toMatch(/[$#]\s*$/)
  const exists = (name: string) => existsSync(join(desk.project, name))
  const { page } = desk
  desk.model.say("好")
  await desk.send("你好")
  await page.getByText("好", { exact: true }).waitFor()
  await page.locator('[data-component="shell-navigation"] button[data-icon="console"]').click()
  await prompted()

  await page.keyboard.type("touch ")
  await desk.app.compose("lvdi", "绿地")
  await expect.poll(screen).toContain("touch 绿地")
  await page.keyboard.press("Enter")
  await expect.poll(() => exists("绿地")).toBe(true)
  await prompted()

  await page.keyboard.press("Control+Shift+`")
  await tabs().nth(1).waitFor()
  await tabs().first().click()
  await page.locator('[data-status="open"] textarea:focus').waitFor({ state: "attached" })
  await page.evaluate(`{
    const clipboardData = new DataTransfer()
    clipboardData.setData("text/plain", "touch a\\x1b[201~\\ntouch b")
    document.activeElement.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }))
  }`)
  await expect.poll(screen).toContain("touch b")
  // The copied text held the sequence that ends a paste.
  expect(await screen()).toContain("touch a[201~")
  expect(exists("a[201~")).toBe(false)
  await page.keyboard.press("Enter")
  await expect.poll(() => exists("a[201~") && exists("b")).toBe(true)

  const labels = await tabs().allInnerTexts()
  await desk.restart()
  await prompted()
  expect(await tabs().allInnerTexts()).toEqual(labels)
})
