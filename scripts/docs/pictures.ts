// Takes the screenshots for the README from the running app, in both of its languages. The second one needs TeX. An
// argument selects one of them by name.

import { userInfo } from "node:os"
import { join } from "node:path"
import type { Page } from "playwright-core"
import sharp from "sharp"
import { GLOBAL_STORAGE } from "#common/page-store/store-name.ts"
import { buildChanged } from "#scripts/build/build.ts"
import { english, type Scene, simplifiedChinese } from "#scripts/docs/scene.ts"
import { ask } from "#test/app/shell/bridge.ts"
import { openDesk } from "#test/desk.ts"
import { type AppWindow, openWindow } from "#test/window.ts"

const root = join(import.meta.dirname, "../..")
/** The screen size is in physical pixels, and must hold the window at twice its size. */
const sharpScreen = ["--force-device-scale-factor=2", "--screen-info={3840x2400}"]
/** Lacks its minus sign. */
const FORMULA = String.raw`H = \sum p_i \ln p_i`

await buildChanged()
const selectedPicture = process.argv[2]
for (const scene of [english, simplifiedChinese]) {
  if (selectedPicture !== "latex") await takeConversationPicture(scene)
  if (selectedPicture !== "conversation") await takePaperPicture(scene)
}

/** The demo, after the agent has corrected two mistakes in a paper. */
async function takeConversationPicture(scene: Scene) {
  const { terminal, sample, check, buttons } = scene
  await using app = await openWindow({
    command: [process.execPath, join(root, "scripts/demo/main.ts")],
    env: { LC_ALL: terminal },
    switches: sharpScreen
  })
  const { page } = app
  await page.getByText(sample.opening.at(-1)!).waitFor()
  await page.getByText(buttons.newConversation).first().click()
  await send(page, check.question)
  await page.getByText(check.lastWords).waitFor()
  // The panel shows the changes, so the conversation has room for the whole turn.
  await page.getByRole("button", { name: buttons.collapse, exact: true }).last().click()
  await page.keyboard.press("Control+Shift+r")
  await page.getByRole("region", { name: check.file }).getByText("wang2020").first().waitFor()
  await takePicture(app, "conversation", scene)
}

/** A paper beside its PDF, with an edit that the agent suggests. */
async function takePaperPicture(scene: Scene) {
  const { locale, author, sample, paper, buttons } = scene
  const settings = { provider: { scripted: { models: { m1: { name: sample.modelName } } } } }
  const files = { "kestrune.json": JSON.stringify(settings) }
  await using desk = await openDesk({ files, switches: sharpScreen })
  const { app, page, model } = desk
  await ask(page, "storeSet", GLOBAL_STORAGE, "language", JSON.stringify({ locale }))
  await page.reload()

  const { title, wish, advice, question, reason, answer } = scene.talk
  model.title = title
  model.say(advice)
  await send(page, wish)
  await page.getByText(advice).waitFor()
  await page.getByText(buttons.documents).first().click()
  await page.getByText(buttons.newProject).first().click()
  await page.getByRole("textbox", { name: buttons.name }).fill(paper.project)
  await page.getByRole("radio", { name: paper.engine }).check()
  await page.getByRole("button", { name: buttons.create }).click()
  await page.locator(".cm-content").first().click()
  await page.keyboard.press("Control+a")
  await page.keyboard.insertText(paper.source)
  await page.getByRole("button", { name: buttons.split }).click()
  await page.getByRole("button", { name: buttons.compile, exact: true }).first().click()
  await page.locator('[data-slot="pdf-scroller"]').getByText(author).first().waitFor({ timeout: 60_000 })

  const projects = await ask(page, "quorvel.latex.projects", { offset: 0, limit: 1 })
  const projectID = (projects.ok && projects.value[0]?.id) || ""
  const sources = await ask(page, "quorvel.latex.files", projectID)
  const { path, version } = (sources.ok && sources.value.find(({ name }) => name.endsWith(".tex"))) || {}
  const start = paper.source.indexOf(FORMULA)
  const change = { path, expected_version: version, start, end: start + FORMULA.length }
  const operation = { ...change, old_text: FORMULA, new_text: FORMULA.replace("= ", "= -"), rationale: reason }
  model.say(
    {
      call: "quorvel_latex_edit",
      with: { project_id: projectID, operations: [{ operation: "replace_latex_range", arguments: operation }] }
    },
    answer
  )
  await send(page, question)
  await page.getByText(answer).waitFor()
  await page.getByRole("button", { name: buttons.next }).click()
  await takePicture(app, "latex", scene)
}

async function send(page: Page, text: string) {
  await page.locator('main [role="textbox"][contenteditable]').click()
  await page.keyboard.insertText(text)
  await page.keyboard.press("Enter")
}

async function takePicture(app: AppWindow, name: string, { author, suffix }: Scene) {
  // Replaces the name of whoever takes the screenshot.
  const label = app.page.getByText(userInfo().username, { exact: true })
  await label.evaluate((element, author) => (element.textContent = author), author)
  // Nothing is shown as pointed at.
  await app.page.mouse.move(0, 0)
  // Wait until panels have slid in, and the pages of the PDF are drawn sharply.
  await app.page.waitForTimeout(3000)
  const picture = sharp(await app.screenshot())
  await picture.webp({ quality: 82 }).toFile(join(root, `docs/${name}${suffix}.webp`))
}
