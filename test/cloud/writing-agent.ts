// The writing agent of the scripted cloud. It sends the events that a test defines.

import { randomUUID } from "node:crypto"
import type { Cloud } from "#test/cloud/cloud.ts"

const TASKS = "/writing/conversations/{conversation}/tasks"

/** `events` are pairs of name and data, with ids from 1. With `breaksOff` the stream ends without its end event. */
export function serveWritingAgent(cloud: Cloud, events: [string, unknown][], { breaksOff = false } = {}) {
  const conversationID = randomUUID()
  cloud.answer("POST", "/rest/v1/conversations", () => [{ id: conversationID }])
  cloud.answer("POST", TASKS, () => ({ task_id: "task-1" }))
  cloud.answer("GET", `${TASKS}/{task}/events`, () => {
    const lines = events.map(
      ([name, data], index) => `id: ${index + 1}\nevent: ${name}\ndata: ${JSON.stringify(data)}\n\n`
    )
    const end = breaksOff ? "" : "event: __end__\n\n"
    return new Response(lines.join("") + end, { headers: { "content-type": "text/event-stream" } })
  })
  return { conversationID }
}
