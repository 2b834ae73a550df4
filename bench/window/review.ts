// The review of changes: the time until its first rows, and scrolling, with many changed files and with one long diff.

import { execFileSync } from "node:child_process"
import { mkdirSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import type { Row } from "#bench/side.ts"
import { untilPainted, withDesk } from "#bench/window/timeline.ts"
import type { Desk } from "#test/desk.ts"

interface Changes {
  files: number
  lines: number
  /** A script for the element that is scrolled. */
  list: string
}

const review = `document.querySelector('[data-component="session-review-panel"]')`
const hasRows = `${review}?.querySelector("diffs-container")?.shadowRoot?.querySelector("[data-line]")`
const toggle = `document.querySelector('[aria-controls="review-panel"]')`

const CASES: Record<string, Changes> = {
  "300 files": { files: 300, lines: 100, list: ".file-rows [data-scrollable]" },
  "20,000 lines": { files: 1, lines: 20_000, list: "section [data-scrollable]" }
}

export const reviewRows = Object.entries(CASES).flatMap(([name, changes]): Row[] => [
  { work: `review: ${name}, first rows`, unit: "ms", ours: measureOpening(changes), runs: 3 },
  { work: `review: ${name}, scrolling`, unit: "fps", ours: measureScrolling(changes), runs: 3 }
])

/** The page is reloaded before each run, so that it has not shown a diff yet. */
function measureOpening(changes: Changes) {
  return withDesk(async (desk) => {
    await changeFiles(desk, changes)
    return async () => {
      await desk.page.reload()
      await desk.editor.waitFor()
      await sleep(1500)
      const elapsed = await open(desk)
      await desk.page.evaluate(`${toggle}.click()`)
      await sleep(500)
      return elapsed
    }
  })
}

/** Scrolls for three seconds by five rows a frame, and turns round at the ends. */
function measureScrolling(changes: Changes) {
  return withDesk(async (desk) => {
    await changeFiles(desk, changes)
    await open(desk)
    return () =>
      desk.page.evaluate<number>(`new Promise((done) => {
        const [viewport, begun] = [${review}.querySelector("${changes.list}"), performance.now()]
        let [frames, step] = [0, 120]
        requestAnimationFrame(function scroll() {
          const before = viewport.scrollTop
          viewport.scrollTop += step
          if (viewport.scrollTop === before) step = -step
          frames++
          if (performance.now() - begun < 3000) requestAnimationFrame(scroll)
          else done((1000 * frames) / (performance.now() - begun))
        })
      })`)
  })
}

const open = (desk: Desk) =>
  desk.page.evaluate<number>(`{
    const begun = performance.now()
    ${toggle}.click()
    ${untilPainted(hasRows, "performance.now() - begun")}
  }`)

/** Changes every fifth line, so that no unchanged lines are folded away. */
async function changeFiles(desk: Desk, { files, lines }: Changes) {
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=林", "-c", "user.email=lin@example.org", ...args], { cwd: desk.project })
  function write(word: string) {
    const line = (at: number) => `第 ${at} 次观察到${at % 5 ? "苍鹭" : word}，见 \\cite{note${at}}。\n`
    const text = Array.from({ length: lines }, (_, at) => line(at)).join("")
    for (let index = 0; index < files; index++) {
      const path = join(desk.project, `第 ${index % 30} 章`, `${index}.tex`)
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, text)
    }
  }
  await desk.client.project.initGit()
  desk.model.say("好的。")
  await desk.page.reload()
  await desk.send("请修改")
  await desk.page.locator("main").getByText("好的。").waitFor()
  write("白鹭")
  git("add", ".")
  git("commit", "--quiet", "-m", "初稿")
  write("夜鹭")
}
