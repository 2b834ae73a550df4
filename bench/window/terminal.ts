// The terminal: from a key press to its echo, and Ctrl+C during a flood of output.

import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import type { Page } from "playwright"
import type { Row, Side } from "#bench/side.ts"
import { openDesk } from "#test/desk.ts"

/**
 * Drives a shell in the terminal view through key presses in the page. Each measurement opens its
 * own desk, waits for a prompt, installs the page script, and runs one measuring function. They
 * share globals of the page: a function may set `isShown` to choose which rendering counts, and
 * reads `shown` or `tasks` afterwards. The page takes the times, so polling from here adds nothing
 * to them.
 */
const TYPED = "echo the cooling effect of urban parks on the streets around them"
/** Not a multiple of a frame, so that the key presses are spread over all phases of a frame. */
const KEY_GAP_MS = 57

/**
 * A script for the page. `shown` collects the time from a key press to the first rendering of the rows that `isShown`
 * accepts.
 */
const RECORD = `
  const rows = document.querySelector(".xterm-rows")
  let pressed
  const screenText = () => Array.from(rows.children, (row) => row.textContent).join(" ").trim()
  Object.assign(window, { shown: [], tasks: [0], isShown: () => true, screenText })
  addEventListener("keydown", ({ timeStamp }) => (pressed = timeStamp), true)
  new MutationObserver(() => {
    if (pressed === undefined || !isShown()) return
    shown.push(performance.now() - pressed)
    pressed = undefined
  }).observe(rows, { childList: true, subtree: true })
  new PerformanceObserver((list) => tasks.push(...list.getEntries().map((task) => task.duration)))
    .observe({ type: "longtask" })`

export const terminalRows: readonly Row[] = [
  { work: "terminal: key to echo, median", unit: "ms", ours: inTerminal(keyToEcho), runs: 1 },
  { work: "terminal: Ctrl+C in seq 1 2000000", unit: "ms", ours: inTerminal(interruptFlood), runs: 1 },
  { work: "terminal: seq 1 2000000, longest task", unit: "ms", ours: inTerminal(longestTaskOfFlood), runs: 1 }
]

function inTerminal(measure: (page: Page) => Promise<number>): Side {
  return Effect.succeed(
    Effect.promise(async () => {
      await using desk = await openDesk({ config: { shell: "/bin/sh" } })
      const { page } = desk
      desk.model.say("好")
      await desk.send("你好")
      await page.getByText("好", { exact: true }).waitFor()
      await page.keyboard.press("Control+`")
      await page.locator('[data-component="terminal-view"][data-status="open"]').waitFor()
      // The quotes keep the echo of this line from containing "ready>", so only the new prompt can
      // end the next wait.
      await page.keyboard.type("PS1=ready'>'\n")
      await page.locator(".xterm-rows").getByText("ready>").waitFor()
      await page.evaluate(`{${RECORD}}; undefined`)
      return await measure(page)
    })
  )
}

async function keyToEcho(page: Page) {
  // The first rendering that differs from the text before the key counts as its echo. A space
  // typed at the end is trimmed away, so it records no time, and the next key restarts the clock.
  await page.evaluate(`{
    let before
    addEventListener("keydown", () => (before = screenText()), true)
    isShown = () => screenText() !== before
  }; undefined`)
  for (const key of TYPED) await Promise.all([page.keyboard.press(key), sleep(KEY_GAP_MS)])
  const shown: number[] = await page.evaluate("shown")
  return shown.toSorted((one, other) => one - other)[shown.length >> 1]!
}

async function interruptFlood(page: Page) {
  await flood(page, "/\\d{6} \\d{6}/")
  // This must precede the key press: `shown` still holds times from typing the command, and from
  // now on only a rendering that ends with the prompt may stop the clock.
  await page.evaluate(`shown.length = 0; isShown = () => screenText().endsWith("ready>"); undefined`)
  await page.keyboard.press("Control+c")
  await waitFor(page, "/ready>$/")
  return page.evaluate<number>("shown.at(-1)")
}

async function longestTaskOfFlood(page: Page) {
  // The last number right above a prompt means that `seq` has finished. `tasks` starts with 0,
  // which is the result if no long task was reported.
  await flood(page, "/2000000 ready>$/")
  return page.evaluate<number>("Math.max(...tasks)")
}

async function flood(page: Page, until: string) {
  await page.keyboard.type("seq 1 2000000\n")
  await waitFor(page, until)
}

async function waitFor(page: Page, pattern: string) {
  while (!(await page.evaluate(`${pattern}.test(screenText())`))) await sleep(100)
}
