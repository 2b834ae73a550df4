// A burst of events in the real window, while their conversation is shown.

import { Effect } from "effect"
import type { Side } from "#bench/side.ts"
import { generateID } from "#common/identifier.ts"
import type { Session } from "#common/records/session.ts"
import { openDesk } from "#test/desk.ts"
import { answer, question } from "#test/sample.ts"

/**
 * The time in milliseconds after the arrival of the bytes. "whole" includes the 16 ms for which the page collects
 * events.
 */
export const burstOfEvents = (figure: "whole" | "longestTask"): Side =>
  Effect.acquireRelease(
    Effect.promise(() => openDesk()),
    (desk) => Effect.promise(() => desk[Symbol.asyncDispose]())
  ).pipe(
    Effect.flatMap(({ page, client, model, send }) =>
      Effect.promise(async () => {
        model.say("四只。")
        await send("苍鹭呢？")
        await page.getByText("四只。").waitFor()
        await page.addInitScript(tapEventStream)
        await page.reload()
        await page.getByText("四只。").waitFor()
        const session = (await client.session.list()).data[0]!

        return Effect.promise(async () => {
          await page.waitForTimeout(1000)
          const title = generateID("message")
          const frames = burst({ ...session, title }).map(
            (payload) => `data: ${JSON.stringify({ directory: session.directory, payload })}\n\n`
          )
          const call = `measureBurst(${JSON.stringify(frames.join(""))}, "${title}")`
          return (await page.evaluate<Record<typeof figure, number>>(call))[figure]
        })
      })
    )
  )

/**
 * The events of a turn with ten steps. Each step has two texts whose deltas alternate, so that they can't be merged.
 * The event with the title comes last.
 */
function burst(session: Session) {
  const sessionID = session.id
  const event = (type: string, properties: object) => ({ id: "evt", type, properties: { sessionID, ...properties } })
  const asked = question(generateID("message"), sessionID, Date.now())

  function step(index: number) {
    const info = answer(generateID("message"), asked.id, { sessionID, created: asked.time.created + index + 1 })
    const place = { sessionID, messageID: info.id }
    const parts = ["reasoning", "text"].map((type) => ({ ...place, type, id: generateID("part") }))
    const put = (text: string, time: object) =>
      parts.map((part) => event("message.part.updated", { part: { ...part, text, time } }))
    const deltas = Array.from({ length: 46 }, (_, count) =>
      parts.map(({ id }) =>
        event("message.part.delta", { ...place, partID: id, field: "text", offset: count * 2, delta: "苍鹭" })
      )
    )
    return [
      event("session.status", { status: { type: "busy" } }),
      event("message.updated", { info }),
      ...put("", { start: 1 }),
      ...deltas.flat(),
      ...put("苍鹭".repeat(46), { start: 1, end: 2 }),
      event("message.updated", { info: { ...info, finish: "stop", time: { ...info.time, completed: Date.now() } } }),
      event("session.status", { status: { type: "idle" } })
    ]
  }

  const steps = Array.from({ length: 10 }, (_, index) => step(index)).flat()
  return [event("message.updated", { info: asked }), ...steps, event("session.updated", { info: session })]
}

/** A script for the page. The length of a task is the time between two messages that directly follow each other. */
const tapEventStream = `{
  const send = fetch
  let stream
  window.fetch = async (request, init) => {
    const response = await send(request, init)
    if (new URL(response.url).pathname !== "/global/event") return response
    return new Response(response.body.pipeThrough(new TransformStream({ start: (own) => (stream = own) })), response)
  }
  window.measureBurst = (frames, title) => new Promise((done) => {
    const bytes = new TextEncoder().encode(frames)
    const { port1, port2 } = new MessageChannel()
    const bar = document.querySelector('[data-component="titlebar"]')
    const begun = performance.now()
    let [last, longestTask] = [begun, 0]
    port1.onmessage = () => {
      const now = performance.now()
      longestTask = Math.max(longestTask, now - last)
      last = now
      if (bar.textContent.includes(title)) done({ whole: now - begun, longestTask })
      else port2.postMessage(null)
    }
    port2.postMessage(null)
    stream.enqueue(bytes)
  })
}`
