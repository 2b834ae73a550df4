// Kills processes in the middle of the work, and puts the computer to sleep. Whatever the window has shown as saved or
// sent must still be there afterwards.

import { execFileSync } from "node:child_process"
import { globSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { expect } from "vitest"
import * as z from "zod/mini"
import { ask, logOf } from "#test/app/shell/bridge.ts"
import type { Desk } from "#test/desk.ts"

const slow = { timeout: 60_000 }
const withID = z.object({ value: z.object({ id: z.string() }) })
/** A counter that makes the texts of each step unique, so that steps can be repeated in one conversation. */
let steps = 0

/** The local services are restarted automatically. */
export async function killServicesWhileTyping(desk: Desk) {
  const paper = await openPaper(desk)
  const words = ["引言", "方法"].map((word) => `${word}${++steps}`)
  for (const word of words) {
    process.kill(lastPid(desk, "local"), "SIGKILL")
    await paper.type(word)
    await paper.saved.waitFor(slow)
  }
  // The last acknowledged change must survive the process that has acknowledged it.
  process.kill(lastPid(desk, "local"), "SIGKILL")
  await expect.poll(paper.read, slow).toContain(words.join(""))
}

export async function sleepDuringAnAnswer(desk: Desk) {
  const paper = await openPaper(desk)
  const evening = `晚上${++steps}。`
  const morning = `早上${steps}。`
  const night = Promise.withResolvers<void>()
  desk.model.say([evening, { wait: night.promise }, morning])
  await desk.send("慢慢说")
  await desk.page.getByText(evening, { exact: true }).waitFor(slow)
  await paper.type(evening)

  const processes = processesBelow(desk.app.pid)
  for (const pid of processes) process.kill(pid, "SIGSTOP")
  night.resolve()
  await sleep(3000)
  for (const pid of processes.reverse()) process.kill(pid, "SIGCONT")

  await desk.page.getByText(evening + morning, { exact: true }).waitFor(slow)
  await expect.poll(paper.read, slow).toContain(evening)
}

/** The window reports the dead server, and its button restarts the app. */
export const killServer = (desk: Desk) =>
  interruptAnswer(desk, async () => {
    process.kill(lastPid(desk, "utility"), "SIGKILL")
    await restartByButton(desk, "助手意外停止")
  })

export const killPage = (desk: Desk) =>
  interruptAnswer(desk, async () => {
    const protocol = await desk.app.context.newCDPSession(desk.page)
    // The page crashes before it can answer.
    void Promise.allSettled([protocol.send("Page.crash")])
    await restartByButton(desk, "窗口意外停止")
  })

export const killEverything = (desk: Desk) =>
  interruptAnswer(desk, async () => {
    desk.app.signal("SIGKILL")
    await desk.restart()
  })

/**
 * Interrupts the app during an answer, with a permission request, a queued message, an unsent one and an edited paper.
 */
async function interruptAnswer(desk: Desk, interrupt: () => Promise<void>) {
  const [said, queued, unsent, written] = ["说了一半", "排队的话", "没发的话", "写下的话"].map((text) => text + ++steps)
  const paper = await openPaper(desk)
  const storage = desk.storage().root
  const asked = Promise.withResolvers<void>()
  const isStored = (files: string, text = "") =>
    expect.poll(() => globSync(join(storage, files)).some((file) => readFileSync(file).includes(text)), slow).toBe(true)

  desk.model.say([
    said!,
    { wait: asked.promise },
    { call: "bash", with: { command: "touch 不该有", description: "写" } }
  ])
  await desk.send("开始")
  await desk.page.getByText(said!, { exact: true }).waitFor(slow)
  await desk.send(queued!)
  await desk.editor.click()
  await desk.page.keyboard.insertText(unsent!)
  await isStored("data/kestrune/kestrune.db{,-wal}", said)
  await isStored("drafts.sqlite{,-wal}", unsent)
  asked.resolve()
  await desk.page.getByRole("button", { name: "允许一次" }).waitFor(slow)
  await paper.type(written!)
  await paper.saved.waitFor(slow)

  await interrupt()

  const { page, editor, model } = desk
  await page.getByText(said!, { exact: true }).waitFor(slow)
  await expect.poll(() => editor.innerText(), slow).toBe(unsent)
  expect(await (await openPaper(desk)).read()).toContain(written)
  expect(globSync(join(desk.project, "不该有"))).toEqual([])
  model.say(`收到${queued}`)
  await page.getByText(queued!, { exact: true }).waitFor()
  await page.getByRole("button", { name: "立即发送" }).click()
  await page.getByText(`收到${queued}`, { exact: true }).waitFor(slow)
  await editor.fill("")
}

async function restartByButton(desk: Desk, title: string) {
  const box = desk.app.frame.getByRole("alertdialog").filter({ hasText: title })
  await box.waitFor(slow)
  await desk.relaunched(() => box.getByRole("button", { name: "重启" }).click())
}

/** Opens the latest LaTeX project beside the conversation, or creates one. */
async function openPaper({ page }: Desk) {
  const projects = await ask(page, "quorvel.latex.projects", { offset: 0, limit: 1 })
  const create = { product: "latex", action: "create", title: "博士论文", engine: "xelatex" } as const
  const projectID =
    (projects.ok && projects.value[0]?.id) || withID.parse(await ask(page, "quorvel.manageProject", create)).value.id
  const detail = JSON.stringify({ module: "latex", title: "LaTeX", workspaceIntent: "navigate", projectID })
  await page.evaluate(`dispatchEvent(new CustomEvent("quorvel:tool-result", { detail: ${detail} }))`)
  const source = page.locator(".cm-content:not([aria-readonly])")
  const saved = page.getByText("已保存", { exact: true })
  await source.waitFor(slow)
  return {
    saved,
    async type(text: string) {
      await source.click()
      await page.keyboard.press("Control+End")
      await page.keyboard.insertText(text)
    },
    read: async () => JSON.stringify(await ask(page, "quorvel.latex.read", projectID, "main.tex"))
  }
}

/** The process id of the agent server is in the log "utility", that of the local services in "local". */
const lastPid = ({ app }: Desk, log: "utility" | "local") =>
  Number([...logOf(app.userData, log).matchAll(/pid: (\d+)/g)].at(-1)?.[1])

function processesBelow(root: number | undefined) {
  const rows = execFileSync("ps", ["-A", "-o", "pid=", "-o", "ppid="], { encoding: "utf8" }).trim().split("\n")
  const parents = rows.map((row) => row.trim().split(/\s+/).map(Number))
  const found = root ? [root] : []
  for (const pid of found) found.push(...parents.flatMap(([child = 0, parent]) => (parent === pid ? [child] : [])))
  return found
}
