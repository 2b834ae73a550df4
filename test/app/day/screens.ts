// Opens the main screens one after the other, and checks each for accessibility barriers in the light and in the dark
// theme.

import { readFileSync } from "node:fs"
import { createRequire } from "node:module"
import type { AxeResults } from "axe-core"
import type { Page } from "playwright-core"
import { expect } from "vitest"
import type { Desk } from "#test/desk.ts"

const checker = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8")

/** Chromium makes scrollable regions focusable by itself, so that rule finds nothing real. */
const options = { resultTypes: ["violations"], rules: { "scrollable-region-focusable": { enabled: false } } }

const slow = { timeout: 30_000 }

const answer = `建议改用**空间滞后模型**，其强度由 $\\rho$ 刻画：

$$T = \\rho W T + \\beta G$$

| 模型 | AIC |
| --- | ---: |
| 空间滞后 | 8,742 |

\`\`\`r
fit <- lagsarlm(T ~ G, data = d)  # 权重矩阵
\`\`\`

> 见 \`方法.tex\`。
`

/** Needs a desk where commands ask for permission, and a model without remaining replies. */
export async function lookAtTheMainScreens(desk: Desk) {
  const { page, model } = desk
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true })
  const find = async (screen: string) => {
    await show(page, "light")
    const light = await barriers(page)
    await show(page, "dark")
    // Only the colours differ between the themes.
    const dark = await barriers(page, ["color-contrast"])
    expect({ screen, light, dark }).toEqual({ screen, light: [], dark: [] })
  }

  await button("新建对话").click()
  await page.getByRole("heading", { name: "今天，从哪一段写起？" }).waitFor()
  await find("a new conversation")

  model.say(
    [{ thinking: "先看数据" }, { call: "glob", with: { pattern: "*" } }],
    [answer, { call: "write", with: { filePath: "方法.tex", content: `第 ${performance.now()} 稿\n` } }],
    { call: "bash", with: { command: "echo 好", description: "试一下" } },
    "改好了。"
  )
  await desk.send("改写模型设定")
  await page.getByRole("group", { name: "需要你的许可" }).waitFor()
  await page.locator("main h3, main table").first().waitFor()
  await find("an answer that waits for permission")
  await button("允许一次").click()
  await page.getByText("改好了。").waitFor()

  await button("更改").click()
  await page.getByRole("group", { name: "用 ↑ ↓ 选择行" }).waitFor()
  await find("changes")
  await button("更改").click()
  await button("对话中的文件").click()
  await page.getByText("方法.tex").last().waitFor()
  await find("files")
  await button("我的文档").click()
  await page.getByRole("heading", { name: "我的文档" }).waitFor()
  await find("documents")
  await button("收起面板").click()

  await page.keyboard.press("Control+Shift+P")
  await page.getByRole("dialog").waitFor()
  await find("the palette")
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  await page.keyboard.press("Control+Comma")
  for (const name of ["快捷键", "服务商", "模型", "通用"]) {
    await page.getByRole("tab", { name }).click()
    await page.getByRole("heading", { name, exact: true }).first().waitFor()
    await find(`settings: ${name}`)
  }
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  await show(page, "light")
}

async function show(page: Page, colorScheme: "light" | "dark") {
  await page.emulateMedia({ colorScheme })
  await expect.poll(() => page.evaluate("document.documentElement.dataset.colorScheme"), slow).toBe(colorScheme)
  // End all fade-in animations, during which the contrast is too low.
  await page.evaluate(`for (const each of document.getAnimations())
    if (each.effect.getComputedTiming().endTime !== Infinity) each.finish()`)
}

/** Returns the serious and critical findings, one for each element. `rules` limits the check to these rules. */
async function barriers(page: Page, rules?: readonly string[]) {
  // Evaluated as an expression, because the pages' security policy forbids `eval`.
  if (!(await page.evaluate("'axe' in globalThis"))) await page.evaluate(`${checker}; 0`)
  const { violations } = await page.evaluate<AxeResults>(
    `axe.run(${JSON.stringify({ ...options, ...(rules && { runOnly: rules }) })})`
  )
  return violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html} ${failureSummary}`))
    .filter((finding) => !besideTabs.test(finding))
}

/**
 * The close button of a tab is a sibling of the tab in the tab list. The keyboard can reach it there, so this finding
 * is no barrier.
 */
const besideTabs = /^aria-required-children: <div role="tablist".* not allowed: (button\[[a-z-]+\](, )?)+$/s
