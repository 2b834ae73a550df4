// The user adds ten papers to the knowledge base, asks about them, and downloads more in the research browser, both
// with the agent and by hand. The steps build on one another, and can be repeated from the first one. On the desk, the
// agent must be allowed to add papers and to use the browser without asking.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect } from "vitest"
import { SCAN, tenPapers } from "#test/app/day/ten-papers.ts"
import { ask } from "#test/app/shell/bridge.ts"
import { addDatabase } from "#test/cloud/paper-database.ts"
import { openResearchSite } from "#test/cloud/research-site.ts"
import type { Desk } from "#test/desk.ts"
import type { Reply } from "#test/stand-in/model.ts"

const slow = { timeout: 60_000 }
const BASE = "my-knowledge"
/** Created once for all rounds, because TeX needs some seconds for them. */
let papers: ReturnType<typeof tenPapers> | undefined

/**
 * Playwright applies `exact` to string names only, so a regular expression such as /^知识库：/ still
 * matches by its beginning.
 */
const button = ({ page }: Desk, name: string | RegExp) => page.getByRole("button", { name, exact: true })
const panelOf = ({ page }: Desk) => page.getByRole("region", { name: "知识库", exact: true })

export async function addPapers(desk: Desk) {
  const { page, model, project } = desk
  mkdirSync(join(project, "文献"), { recursive: true })
  // The promise itself is kept, so later rounds await the same papers instead of running TeX
  // again. Writing them anew overwrites files of the same name.
  for (const [name, bytes] of Object.entries(await (papers ??= tenPapers())))
    writeFileSync(join(project, "文献", name), bytes)
  // Must come before the panel is opened, because the wait below expects an empty knowledge base,
  // and the later count of ten allows no leftovers.
  await clear(desk)

  await button(desk, "在“Quorvel”中新建对话").click()
  await button(desk, /^知识库：/).click()
  await page.getByRole("menuitem", { name: "打开知识库" }).click()
  const panel = panelOf(desk)
  await panel.getByRole("button", { name: "浏览" }).click()
  await panel.getByText("知识库还是空的").filter({ visible: true }).waitFor()

  model.say({ call: "quorvel_knowledge_upload", with: { paths: ["文献"], kb_id: BASE } }, "正在解析 10 篇文献。")
  await desk.send("把“文献”文件夹里的论文加入知识库")
  // The papers appear in the list that is open beside the conversation.
  await expect.poll(() => panel.getByRole("listitem").count(), slow).toBe(10)
  // The scan has no text layer, so its entry ends with this message and still counts among the
  // ten. Zero entries in progress proves something only after all ten are listed, since it also
  // holds before parsing begins.
  await panel.getByText("PDF 里没有文字，可能是扫描件").waitFor(slow)
  await expect.poll(() => panel.getByText("正在解析…").count(), slow).toBe(0)
}

export async function askAboutPapers(desk: Desk) {
  const { page } = desk
  const search = (query: string) => ({ call: "quorvel_search", with: { query } })
  const citeOf = (found: string) => `[@${JSON.parse(found).items[0].cite}]`
  let first = ""
  // The question triggers the Chinese search. Its result supplies the first citation and triggers
  // the English search, whose result supplies the second. `first` carries the earlier citation
  // into the final answer.
  think(
    desk,
    () => search("公园 降温范围"),
    (found) => {
      first = citeOf(found)
      return search("cooling beyond the boundary of parks")
    },
    (found) => `大公园能让园外三百米降温 ${first}，英文文献的结论相同 ${citeOf(found)}。`
  )
  await desk.send("公园能让多远的地方降温？")
  await button(desk, "来源 2: Park cool islands").click(slow)
  await page.locator("blockquote").getByText("Cooling reached 300 m beyond the boundary").waitFor()

  await button(desk, "来源 1: 城市绿地降温效应的遥感研究").click()
  await page.locator("blockquote").getByText("降温可以达到园外三百米").waitFor()
  // The title and abstract fill page 1 and each section starts a new page, so the second section,
  // with the results, is on page 3.
  await button(desk, "在原文第 3 页查看").first().click()
  const drawing = page.getByRole("group", { name: "第 3 页" })
  await drawing.getByText("面积超过十公顷的公园").waitFor(slow)
  const { width } = (await drawing.boundingBox())!
  await button(desk, "放大").click()
  // Polled until the page is over a fifth wider than before: from 500 pixels, it must pass 600.
  await expect.poll(async () => (await drawing.boundingBox())!.width).toBeGreaterThan(width * 1.2)
  await button(desk, "返回").click()
  await button(desk, "返回").click()
}

export async function findAndRemoveByHand(desk: Desk) {
  const { page } = desk
  const panel = panelOf(desk)
  await panel.getByRole("button", { name: "搜索" }).first().click()
  // Each word matches one paper: 空调 is in the abstract about green roofs, and "mortality" is in
  // the title of the one about street trees. That makes two.
  await panel.getByRole("searchbox").fill("空调 mortality")
  await page.keyboard.press("Enter")
  await panel.getByText("找到 2 篇文献").waitFor()
  await panel.getByRole("button", { name: "屋顶绿化与建筑能耗" }).click()
  await button(desk, "引用到对话").click()
  await desk.editor.getByText("@我的知识库/屋顶绿化与建筑能耗").waitFor()
  // Empties the message box, so that the quoted paper doesn't go out with the next message.
  await desk.editor.press("Control+a")
  await desk.editor.press("Backspace")

  await panel.getByRole("button", { name: "浏览" }).click()
  await panel.getByRole("button", { name: SCAN.replace(".pdf", "") }).click()
  await button(desk, "移除").click()
  // The second click of a double click must not remove another paper: ten entries become nine, not
  // eight.
  await page.getByRole("dialog").getByRole("button", { name: "移除" }).dblclick()
  await expect.poll(() => panel.getByRole("listitem").count()).toBe(9)
  // Removing a paper from the knowledge base leaves the user's own file in the folder.
  expect(existsSync(join(desk.project, "文献", SCAN))).toBe(true)
}

export async function fetchPaperByAgent(desk: Desk) {
  await using site = await openResearchSite()
  addDatabase(site)
  const home = `${site.url}/db`
  const article = `${site.url}/db/article`
  const browse = (action: string, url: string, more = {}) => ({
    call: "quorvel_browser",
    with: { action, url, ...more }
  })
  // Takes the reference from the bracket that contains the name: "[e7 textbox 题名" gives "e7".
  // Without a match the result is undefined.
  const refOf = (page: string, name: string) => RegExp(`\\[(e\\d+) [^\\]]*${name}`).exec(page)?.[1]
  let saved = ""
  think(
    desk,
    () => browse("open", home),
    (page) => browse("fill", home, { ref: refOf(page, "题名"), text: "碳汇\n" }),
    (page) => browse("click", home, { ref: refOf(page, "城市绿地") }),
    () => browse("download", `${site.url}/link`),
    (answer) => {
      saved = JSON.parse(answer).path
      return "论文已保存到“下载”文件夹。"
    }
  )
  await desk.send("找一篇城市绿地碳汇的论文，下载全文")
  // An earlier round may have left the same sentence, so the last one is awaited.
  await desk.page.locator("main").getByText("论文已保存到“下载”文件夹。").last().waitFor(slow)
  // The path comes from the browser tool's own answer, and the file there must equal the site's
  // paper byte for byte.
  expect(readFileSync(saved)).toEqual(Buffer.from(site.paper))
  await desk.app.pageAt(RegExp(`^${article}$`))
}

/**
 * Needs no scripted model, because the address is entered and the link clicked directly in the
 * app.
 */
export async function fetchPaperByHand(desk: Desk) {
  await using site = await openResearchSite()
  const { page, app } = desk
  await page.getByRole("searchbox", { name: "网址或文献关键词" }).click()
  await page.keyboard.insertText(`${site.url}/article`)
  await page.keyboard.press("Enter")
  const article = await app.pageAt(RegExp(`^${site.url}/article$`))
  await article.getByRole("link", { name: "下载全文" }).click()
  await page.getByRole("status").getByText("已保存").waitFor(slow)
  await button(desk, "文献下载").click()
  await page.getByText("已完成").first().waitFor()
  // Closes the list again, so that a following round finds the window without it.
  await button(desk, "收起文献下载").click()
}

/** Removes the papers of an earlier round. */
async function clear({ page }: Desk) {
  // If the listing fails, the loop runs over an empty array and nothing is removed.
  const listed = await ask(page, "quorvel.resources.browse", BASE, undefined, 1)
  for (const { id } of listed.ok ? listed.value.documents : []) await ask(page, "quorvel.resources.remove", id)
}

/** Makes the model decide each step from the previous result, as a real one would. */
function think({ model }: Desk, ...steps: ((answer: string) => Reply)[]) {
  // Each request uses up one step and passes it the content of the last message, which after a
  // call is the tool's result. Once the steps run out, the reply is "好". An additional request in
  // between would therefore shift all later steps.
  model.otherwise = ({ body }) => steps.shift()?.(String(body.messages.at(-1).content)) ?? "好"
}
