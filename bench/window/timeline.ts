// Conversations of any length: streaming into one, opening one, and switching between them.

import { globSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import { messageID, writeConversation } from "#bench/conversation.ts"
import { median, type Row, type Side } from "#bench/side.ts"
import { type Desk, openDesk } from "#test/desk.ts"

/**
 * Measures how the timeline copes with long conversations, mostly by comparing 5,000 messages with
 * 10. Each measurement has two stages: `withDesk` opens a desk and lets the callback prepare it,
 * and the function that the callback returns yields one figure per call. Conversations are written
 * straight into the database and opened by clicking a link in the page. Scripts built by
 * `untilPainted` end the waits in the page, so a time includes the painting.
 */
const besideTen = (work: string, unit: string, side: (count: number) => Side): Row => ({
  work: `timeline: ${work}`,
  unit,
  ours: side(5000),
  beside: side(10),
  referenceName: "of 10",
  runs: 3
})

export const timelineRows: readonly Row[] = [
  besideTen("open 5,000 messages", "ms", measureOpening),
  besideTen("switch back to 5,000", "ms", measureSwitchingBack),
  besideTen("200 deltas/s, 5,000: busy", "%", (count) => measureStreaming(count, "busy")),
  besideTen("200 deltas/s: longest task", "ms", (count) => measureStreaming(count, "longestTask")),
  { work: "timeline: delta to the screen", unit: "ms", ours: deltaToScreen(), runs: 3 },
  {
    work: "timeline: heap after 200 switches",
    unit: "MiB",
    ours: heapAfter(200),
    beside: heapAfter(20),
    referenceName: "after 20",
    runs: 1
  }
]

function measureOpening(count: number) {
  // The conversation is added inside the returned function, so each call opens one that this page
  // has not shown before. Writing it is not part of the time.
  return withDesk(async (desk) => async () => showConversation(desk, await addConversation(desk, count)))
}

function measureSwitchingBack(count: number) {
  return withDesk(async (desk) => {
    const wanted = await addConversation(desk, count)
    const other = await addConversation(desk, 10)
    await readToTheStart(desk, wanted)
    return async () => {
      await showConversation(desk, other)
      await sleep(300)
      return showConversation(desk, wanted)
    }
  })
}

/** Streams an answer for five seconds, below a history that was loaded to its first message. */
function measureStreaming(count: number, figure: "busy" | "longestTask") {
  return withDesk(async (desk) => {
    const conversation = await addConversation(desk, count)
    await readToTheStart(desk, conversation)
    const debug = await desk.page.context().newCDPSession(desk.page)
    // Without this, `Performance.getMetrics` has no metrics to return, and the lookup below would
    // fail.
    await debug.send("Performance.enable")
    const metric = async (name: string) =>
      (await debug.send("Performance.getMetrics")).metrics.find((entry) => entry.name === name)!.value
    const longestTask = await watchTasks(desk)

    return async () => {
      const deltas = Array.from({ length: 1000 }, (_, index) => [index % 40 === 39 ? "。\n\n" : "苍鹭", { wait: 4 }])
      desk.model.say(deltas.flat())
      // Discards the tasks from before the answer, so that the call at the end covers only the
      // streaming.
      await longestTask()
      const begun = await metric("Timestamp")
      const worked = await metric("TaskDuration")
      await prompt(desk, conversation)
      // Both metrics are in seconds: 2 s of tasks within 5 s give 40 %.
      const busy = (100 * ((await metric("TaskDuration")) - worked)) / ((await metric("Timestamp")) - begun)
      return figure === "busy" ? busy : longestTask()
    }
  })
}

/**
 * Returns a function that gives the longest task since its last call, in milliseconds. The browser reports no tasks
 * below 50 ms.
 */
export async function watchTasks({ page }: Desk) {
  // `takeRecords` fetches entries that the observer has not delivered yet; without it, a task just
  // before the call would count towards the next one. The result is 0 if no long task was
  // reported.
  await page.evaluate(`{
    let longest = 0
    const collect = (tasks) => tasks.forEach(({ duration }) => (longest = Math.max(longest, duration)))
    const observer = new PerformanceObserver((tasks) => collect(tasks.getEntries()))
    observer.observe({ type: "longtask" })
    window.takeLongestTask = () => {
      collect(observer.takeRecords())
      const taken = longest
      longest = 0
      return taken
    }
  }`)
  return () => page.evaluate<number>("takeLongestTask()")
}

/** Sends single letters, which the smoothing of streamed text shows at once. */
function deltaToScreen() {
  return withDesk(async (desk) => async () => {
    const conversation = await addConversation(desk, 10)
    await showConversation(desk, conversation)
    const steps = [..."甲乙丙丁戊己庚辛壬"].map((letter) => ({ letter, gate: Promise.withResolvers<void>() }))
    // Each letter waits behind its own gate, so the model cannot send it before the loop below is
    // watching for it. The letters must differ, or the text would already be there.
    desk.model.say(steps.flatMap(({ letter, gate }) => [{ wait: gate.promise }, letter]))
    const turn = prompt(desk, conversation)
    const times: number[] = []
    for (const { letter, gate } of steps) {
      const seen = desk.page.evaluate<number>(
        untilPainted(`${timeline}.textContent.includes("${letter}")`, "Date.now()")
      )
      await sleep(200)
      // Both ends use `Date.now()`, because `performance.now()` has a different origin in this
      // process and in the page.
      const sent = Date.now()
      gate.resolve()
      times.push((await seen) - sent)
    }
    await turn
    return median(times)
  })
}

function heapAfter(switches: number) {
  return withDesk(async (desk) => {
    const conversations = [
      await addConversation(desk, 5000),
      await addConversation(desk, 200),
      await addConversation(desk, 10),
      await addConversation(desk, 10)
    ]
    const debug = await desk.page.context().newCDPSession(desk.page)
    return async () => {
      // Starts each call with a fresh heap. Both 20 and 200 switches visit all four conversations,
      // in 5 and 50 rounds, so the difference shows what repeated visits leave behind.
      await desk.page.reload()
      await desk.editor.waitFor()
      for (let index = 0; index < switches; index++)
        await showConversation(desk, conversations[index % conversations.length]!)
      await sleep(2000)
      await debug.send("HeapProfiler.collectGarbage")
      return (await debug.send("Runtime.getHeapUsage")).usedSize / 2 ** 20
    }
  })
}

export function withDesk(prepare: (desk: Desk) => Promise<() => Promise<number>>): Side {
  return Effect.gen(function* () {
    const desk = yield* Effect.acquireRelease(
      Effect.promise(() => openDesk()),
      (desk) => Effect.promise(() => desk[Symbol.asyncDispose]())
    )
    yield* Effect.promise(() => desk.editor.waitFor())
    // Preparation runs once, in the outer effect. The inner effect calls the prepared function
    // anew whenever it is run, and the desk stays open until the surrounding scope closes.
    return Effect.promise(yield* Effect.promise(() => prepare(desk)))
  })
}

type Conversation = Awaited<ReturnType<typeof addConversation>>

export async function addConversation(desk: Desk, count: number) {
  const { id } = (await desk.client.session.create({ title: `苍鹭 ${count}` })).data
  const [database] = globSync(join(desk.app.userData, "**/kestrune*.db"))
  writeConversation(database!, id, count)
  // Messages count from 0, so for 10 messages `last` is the id of message 8, which
  // `showConversation` expects on the row of the final answer.
  return { id, first: messageID(id, 0), last: messageID(id, count - 2) }
}

/** Returns the time like `openConversation`. */
export function showConversation(desk: Desk, { id, last }: Conversation, hashOf?: string) {
  const answer = `[data-timeline-row="AssistantPart"][data-message-id="${hashOf ?? last}"]`
  // The row alone is not enough, its text must be there too. While the row is missing, the
  // condition is undefined and the wait goes on.
  const isShown = `document.querySelector('${answer}')?.textContent.includes("四只")`
  return openConversation(desk, `${id}${hashOf ? `#message-${hashOf}` : ""}`, isShown)
}

/** The time in milliseconds from the click on a link until the condition holds and is painted. */
export function openConversation({ page }: Desk, conversation: string, condition: string) {
  const href = `/server/${Buffer.from("local").toString("base64url")}/session/${conversation}`
  // The promise must stay the last expression of the block, since its value is what `evaluate`
  // waits for and returns.
  return page.evaluate<number>(`{
    const link = document.body.appendChild(Object.assign(document.createElement("a"), { href: "${href}" }))
    const begun = performance.now()
    link.click()
    link.remove()
    ${untilPainted(condition, "performance.now() - begun")}
  }`)
}

async function readToTheStart(desk: Desk, conversation: Conversation) {
  // Jumping to the first message comes first, so that the view is back at the last answer when the
  // measurement begins.
  await showConversation(desk, conversation, conversation.first)
  await showConversation(desk, conversation)
}

export function prompt(desk: Desk, { id }: Conversation) {
  return desk.client.session.prompt({ sessionID: id, parts: [{ type: "text", text: "还有呢？" }] })
}

export const timeline = `document.querySelector('[data-component="message-timeline"]')`

/** A script for the page that returns `figure` after the first frame in which `condition` holds. */
export function untilPainted(condition: string, figure: string) {
  // The condition is checked once per frame, before its painting. The timeout defers `figure` to a
  // later task, after that frame.
  return `new Promise(function look(done) {
    requestAnimationFrame(() => (${condition} ? setTimeout(() => done(${figure})) : look(done)))
  })`
}
