// A long code block in an answer: while it streams, and when its conversation is shown again.

import { setTimeout as sleep } from "node:timers/promises"
import type { Row, Side } from "#bench/side.ts"
import {
  addConversation,
  openConversation,
  prompt,
  showConversation,
  timeline,
  watchTasks,
  withDesk
} from "#bench/window/timeline.ts"

/**
 * This runs before the constants below are initialised. It works because the two functions are
 * hoisted and use those constants only inside their callbacks, after an `await`. Reading one
 * directly in their bodies would throw while the module loads.
 */
export const codeRows = [400, 2000].flatMap((lines): Row[] => [
  {
    work: `code: ${lines.toLocaleString("en")} lines streamed, longest task`,
    unit: "ms",
    ours: measureStreaming(lines),
    runs: 1
  },
  {
    work: `code: ${lines.toLocaleString("en")} lines shown again, longest task`,
    unit: "ms",
    ours: measureSwitchingBack(lines),
    runs: 3
  }
])

const END = "以上是全部代码"
/**
 * An expression for the window, as text. The end mark follows the closing fence, so once it is in
 * the timeline, all of the code has arrived.
 */
const isWhole = `${timeline}?.textContent.includes("${END}")`
const DELTAS = 1000

const line = (index: number) =>
  `model_${index} <- lm(temperature ~ ndvi + albedo, data = districts[districts$year == ${index}, ])  # 第 ${index} 组\n`

function answerWith(lines: number) {
  const code = Array.from({ length: lines }, (_, index) => line(index)).join("")
  return `\`\`\`r\n${code}\`\`\`\n\n${END}`
}

/** The answer takes about ten seconds, however long the code is. */
function measureStreaming(lines: number): Side {
  return withDesk(async (desk) => {
    const longestTask = await watchTasks(desk)
    return async () => {
      const conversation = await addConversation(desk, 2)
      await showConversation(desk, conversation)
      const text = answerWith(lines)
      // Rounded up, so that the deltas cover the whole text. With 25,300 characters the size is
      // 26: 974 deltas hold text, and the 26 empty ones are filtered out.
      const size = Math.ceil(text.length / DELTAS)
      const deltas = Array.from({ length: DELTAS }, (_, at) => text.slice(at * size, (at + 1) * size)).filter(Boolean)
      desk.model.say(deltas.flatMap((delta) => [delta, { wait: 10 }]))
      // This value is dropped on purpose: it belongs to the preparation, not to the answer.
      await longestTask()
      await prompt(desk, conversation)
      await openConversation(desk, conversation.id, isWhole)
      return longestTask()
    }
  })
}

/**
 * Unlike the streaming, the long answer is prepared once, and each run only switches away from it
 * and back.
 */
function measureSwitchingBack(lines: number): Side {
  return withDesk(async (desk) => {
    const longestTask = await watchTasks(desk)
    const conversation = await addConversation(desk, 2)
    const other = await addConversation(desk, 2)
    desk.model.say(answerWith(lines))
    await prompt(desk, conversation)
    await openConversation(desk, conversation.id, isWhole)
    return async () => {
      await showConversation(desk, other)
      // Lets the work of showing the other conversation end before its figure is dropped.
      await sleep(1000)
      await longestTask()
      await openConversation(desk, conversation.id, isWhole)
      // Wait for late work too, such as a second rendering or a measurement after the first frame.
      await sleep(1000)
      return longestTask()
    }
  })
}
