// How long a key takes to show in the composer while an answer streams, beside an editable element alone on its page.

import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import type { Page } from "playwright"
import type { Side } from "#bench/side.ts"
import { emptyApp } from "#bench/window/start.ts"
import { painted } from "#bench/window/timeline.ts"
import { openDesk } from "#test/desk.ts"
import { openWindow } from "#test/window.ts"

const TYPED = "the cooling effect of urban parks ".repeat(3)
/** No multiple of a frame, so that the keys fall on all its phases. */
const KEY_GAP_MS = 57
const DELTA_GAP_MS = 20

/** A message that is posted in an animation frame arrives right after that frame's paint. */
const RECORD_PAINTS = `
  window.paints = []
  document.onkeydown = ({ timeStamp }) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => paints.push(performance.now() - timeStamp)
    port2.postMessage(null)
  })`

export const keyWhileStreaming: Side = Effect.succeed(
  Effect.promise(async () => {
    await using desk = await openDesk()
    const sentence = (index: number) => `城市绿地的**降温**作用${index % 20 === 19 ? "。\n\n" : "，"}`
    desk.model.say(Array.from({ length: 3000 }, (_, index) => [sentence(index), { wait: DELTA_GAP_MS }]).flat())
    await desk.send("写一节综述")
    await desk.page.locator("[data-timeline-key] strong").first().waitFor()
    await desk.editor.click()
    return await slowKey(desk.page)
  })
)

export const keyInBareElement: Side = Effect.succeed(
  Effect.promise(async () => {
    await using window = await openWindow({ app: emptyApp })
    await window.waitFor("textarea")
    await window.page.evaluate(`document.body.innerHTML = '<div contenteditable style="white-space: pre-wrap"></div>'`)
    await window.page.locator("div").click()
    return await slowKey(window.page)
  })
)

/** The 95th percentile, in milliseconds. */
export async function slowKey(page: Page) {
  await page.evaluate(`${RECORD_PAINTS}; undefined`)
  for (const key of TYPED) await Promise.all([page.keyboard.press(key), sleep(KEY_GAP_MS)])
  // The pages' security policy forbids the evaluation that `waitForFunction` needs.
  const paints = await page.evaluate<number[]>(painted(`paints.length === ${TYPED.length}`, "paints"))
  return paints.toSorted((one, other) => one - other)[Math.floor(paints.length * 0.95)]!
}
