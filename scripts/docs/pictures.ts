// Takes the screenshots for the README from the running app. The second one needs TeX. An argument selects one of them
// by name.

import { userInfo } from "node:os"
import { join } from "node:path"
import type { Page } from "playwright-core"
import sharp from "sharp"
import { buildChanged } from "#scripts/build/build.ts"
import zh from "#scripts/demo/sample/zh.ts"
import { ask } from "#test/app/shell/bridge.ts"
import { openDesk } from "#test/desk.ts"
import { type AppWindow, openWindow } from "#test/window.ts"

const root = join(import.meta.dirname, "../..")
/** The screen size is in physical pixels, and must hold the window at twice its size. */
const sharpScreen = ["--force-device-scale-factor=2", "--screen-info={3840x2400}"]

const PAPER = String.raw`\documentclass{ctexart}
\usepackage{amsmath}
\title{退渔还湿后白鹭湖春季水鸟的变化}
\author{林知远}
\date{2026 年 4 月}
\begin{document}
\maketitle

\section{引言}
水鸟处在湿地食物网的上层，对水位、水质和人为干扰都很敏感，
其数量变化常被用来衡量湿地的健康状况。白鹭湖自 2019 年起
实施退渔还湿，但它对水鸟群落的影响尚未得到评估。

\section{方法}
每周一次，在东岸样线上记录水鸟的种类和数量。
群落的多样性用香农指数表示：
\begin{equation}
  H = \sum_{i=1}^{S} p_i \ln p_i
\end{equation}
其中 $p_i$ 为第 $i$ 种的个体数占总数的比例。

\section{结果}
三月共观察五次，苍鹭与白鹭的数量都在增加。

\end{document}
`

const WRONG_FORMULA = String.raw`H = \sum_{i=1}^{S} p_i \ln p_i`

await buildChanged()
const selectedPicture = process.argv[2]
if (selectedPicture !== "latex") await takeConversationPicture()
if (selectedPicture !== "conversation") await takePaperPicture()

/** The demo, after the agent has corrected two mistakes in a paper. */
async function takeConversationPicture() {
  await using app = await openWindow({
    command: [process.execPath, join(root, "scripts/demo/main.ts")],
    env: { LC_ALL: "zh_CN.UTF-8" },
    switches: sharpScreen
  })
  const { page } = app
  await page.getByText("这里还能试什么？").waitFor()
  await send(page, "检查稿件的公式与引用")
  await page.getByText("由你决定").waitFor()
  await page.keyboard.press("Control+Shift+r")
  await page.getByRole("region", { name: "论文.tex" }).getByText("wang2020").first().waitFor()
  await takePicture(app, "conversation")
}

/** A paper beside its PDF, with an edit that the agent suggests. */
async function takePaperPicture() {
  const settings = { provider: { scripted: { models: { m1: { name: zh.modelName } } } } }
  const files = { "kestrune.json": JSON.stringify(settings) }
  await using desk = await openDesk({ files, switches: sharpScreen })
  const { app, page, model } = desk
  model.title = "检查稿件的公式"
  model.say("好，先建一个 LaTeX 项目。写好之后，我可以帮你检查。")
  await send(page, "我想写一篇论文")
  await page.getByText("我可以帮你检查").waitFor()
  await page.getByText("我的文档").first().click()
  await page.getByText("新建 LaTeX 项目").first().click()
  await page.getByRole("textbox", { name: "名称" }).fill("白鹭湖水鸟")
  await page.getByRole("radio", { name: "XeLaTeX" }).check()
  await page.getByRole("button", { name: "创建" }).click()
  await page.locator(".cm-content").first().click()
  await page.keyboard.press("Control+a")
  await page.keyboard.insertText(PAPER)
  await page.getByRole("button", { name: "分屏" }).click()
  await page.getByRole("button", { name: "编译", exact: true }).first().click()
  await page.locator('[data-slot="pdf-scroller"]').getByText("湿地食物网").first().waitFor({ timeout: 60_000 })

  const projects = await ask(page, "quorvel.latex.projects", { offset: 0, limit: 1 })
  const projectID = (projects.ok && projects.value[0]?.id) || ""
  const sources = await ask(page, "quorvel.latex.files", projectID)
  const { path, version } = (sources.ok && sources.value.find(({ name }) => name.endsWith(".tex"))) || {}
  const position = PAPER.indexOf(WRONG_FORMULA)
  const change = { path, expected_version: version, start: position, end: position + WRONG_FORMULA.length }
  const operation = {
    ...change,
    old_text: WRONG_FORMULA,
    new_text: WRONG_FORMULA.replace("=", "= -"),
    rationale: "香农指数缺少负号"
  }
  model.say(
    {
      call: "quorvel_latex_edit",
      with: { project_id: projectID, operations: [{ operation: "replace_latex_range", arguments: operation }] }
    },
    "香农指数少了负号。修改建议已放在编辑器里，由你决定是否接受。"
  )
  await send(page, "公式对吗？")
  await page.getByText("由你决定是否接受").waitFor()
  for (const name of ["收起侧栏", "收起目录", "下一条建议"]) await page.getByRole("button", { name }).first().click()
  await takePicture(app, "latex")
}

async function send(page: Page, text: string) {
  await page.locator('main [role="textbox"][contenteditable]').click()
  await page.keyboard.insertText(text)
  await page.keyboard.press("Enter")
}

async function takePicture(app: AppWindow, name: string) {
  // Replaces the name of whoever takes the screenshot.
  await app.page.getByText(userInfo().username, { exact: true }).evaluate((label) => (label.textContent = "林知远"))
  // Wait until panels have slid in, and the pages of the PDF are drawn sharply.
  await app.page.waitForTimeout(3000)
  const picture = sharp(await app.screenshot())
  await picture.webp({ quality: 82 }).toFile(join(root, `docs/${name}.webp`))
}
