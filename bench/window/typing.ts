// The time from a key press to its painting, beside an editor with nothing around it: in the message box while an
// answer streams, and in a long LaTeX file with many suggestions.

import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import type { Page } from "playwright"
import type { Row, Side } from "#bench/side.ts"
import { emptyPage } from "#bench/window/page.ts"
import { emptyApp } from "#bench/window/start.ts"
import { untilPainted } from "#bench/window/timeline.ts"
import { openDesk } from "#test/desk.ts"
import { openWindow } from "#test/window.ts"

const TYPED = "the cooling effect of urban parks ".repeat(3)
/** Not a multiple of a frame, so that the key presses are spread over all phases of a frame. */
const KEY_GAP_MS = 57
const DELTA_GAP_MS = 20

/** A message that is posted in an animation frame arrives right after this frame was painted. */
const RECORD_PAINTS = `
  window.paints = []
  document.onkeydown = ({ timeStamp }) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => paints.push(performance.now() - timeStamp)
    port2.postMessage(null)
  })`

const keyWhileStreaming: Side = Effect.succeed(
  Effect.promise(async () => {
    await using desk = await openDesk()
    const sentence = (index: number) => `第 ${index} 块绿地的**降温**作用${index % 20 === 19 ? "。\n\n" : "，"}`
    desk.model.say(Array.from({ length: 3000 }, (_, index) => [sentence(index), { wait: DELTA_GAP_MS }]).flat())
    await desk.send("写一节综述")
    await desk.page.locator("[data-timeline-key] strong").first().waitFor()
    await desk.editor.click()
    return await measureKeyDelay(desk.page)
  })
)

const keyInBareElement: Side = Effect.succeed(
  Effect.promise(async () => {
    await using window = await openWindow({ app: emptyApp })
    await window.waitFor("textarea")
    await window.page.evaluate(`document.body.innerHTML = '<div contenteditable style="white-space: pre-wrap"></div>'`)
    await window.page.locator("div").click()
    return await measureKeyDelay(window.page)
  })
)

const keyIn = (editor: "showEditor" | "showBareEditor"): Side =>
  Effect.gen(function* () {
    const page = yield* emptyPage
    yield* Effect.promise(() => page.evaluate(`import("/test/latex/long-file.tsx").then((file) => file.${editor}())`))
    return Effect.promise(async () => {
      await page.bringToFront()
      await page.locator(".cm-content").focus()
      return measureKeyDelay(page)
    })
  })

export const typingRows: readonly Row[] = [
  {
    work: "composer: key to paint while streaming, p95",
    unit: "ms",
    ours: keyWhileStreaming,
    beside: keyInBareElement,
    referenceName: "bare editable",
    runs: 1
  },
  {
    work: "LaTeX: key to paint, 250,000 characters, 50 proposals, p95",
    unit: "ms",
    ours: keyIn("showEditor"),
    beside: keyIn("showBareEditor"),
    referenceName: "bare CodeMirror",
    runs: 3
  }
]

/** Returns the 95th percentile in milliseconds. */
async function measureKeyDelay(page: Page) {
  await page.evaluate(`${RECORD_PAINTS}; undefined`)
  for (const key of TYPED) await Promise.all([page.keyboard.press(key), sleep(KEY_GAP_MS)])
  // The security policy of the pages forbids `eval`, which `waitForFunction` would use.
  const paints = await page.evaluate<number[]>(untilPainted(`paints.length === ${TYPED.length}`, "paints"))
  return paints.toSorted((one, other) => one - other)[Math.floor(paints.length * 0.95)]!
}
