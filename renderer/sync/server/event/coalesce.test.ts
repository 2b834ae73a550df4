/*
 * Checks which consecutive deltas are merged, and that all other events pass through as they were.
 * Each row of the table gives the queued events and a partial picture of the expected payloads.
 * One helper builds first-generation deltas directly, the other sends second-generation events
 * through `adaptServerEvent`, so that their rows can check both the adapted properties and the
 * original under `current`. The last test covers the adapter alone.
 */
import { expect, test } from "vitest"
import { coalesceServerEvents } from "#renderer/sync/server/event/coalesce.ts"
import {
  adaptServerEvent,
  type QueuedEvent,
  type ServerEvent,
  type ServerEventV2
} from "#renderer/sync/server/event/event.ts"

/**
 * `more` is spread last, so a row can override one property, such as `partID`. The text is also
 * the ID, which shows whose ID survives a join.
 */
function delta(text: string, offset?: number, more: object = {}, directory = "/论文"): QueuedEvent {
  const properties = { sessionID: "s", messageID: "m", partID: "p", field: "text", offset, delta: text, ...more }
  return { directory, payload: { id: text, type: "message.part.delta", properties } as ServerEvent }
}

function current(kind: string, data: object): QueuedEvent {
  const event = { id: "e", type: `session.${kind}.delta`, data: { sessionID: "s", assistantMessageID: "m", ...data } }
  return { directory: "/论文", payload: adaptServerEvent(event as ServerEventV2) }
}

/**
 * A joined delta has the ID of its last event but the offset of its first: for "摘要如下" at 4, the ID
 * is "下".
 */
const joined = (text: string, offset?: number) => ({ id: text.at(-1), properties: { delta: text, offset } })
/**
 * Stands for a row whose payloads must come out as they went in.
 */
const apart = undefined

test.each<[string, QueuedEvent[], object[] | undefined]>([
  ["a run keeps its first offset", [delta("摘要", 4), delta("如", 6), delta("下", 7)], [joined("摘要如下", 4)]],
  ["a run without offsets", [delta("甲"), delta("乙")], [joined("甲乙")]],
  ["a gap", [delta("甲", 0), delta("丙", 2)], apart],
  ["another part between", [delta("甲", 0), delta("乙", 1, { partID: "q" }), delta("丙", 1)], apart],
  ["another field", [delta("甲", 0), delta("乙", 1, { field: "raw" })], apart],
  ["another directory", [delta("甲", 0), delta("乙", 1, {}, "/别处")], apart],
  [
    "a compaction",
    [current("compaction", { text: "甲" }), current("compaction", { text: "乙" })],
    [{ properties: { text: "甲乙" }, current: { data: { text: "甲乙" } } }]
  ],
  [
    "the input of two calls",
    ["a", "a", "b"].map((callID) => current("tool.input", { callID, delta: callID })),
    [{ properties: { delta: "aa" } }, { properties: { delta: "b" } }]
  ],
  [
    "a run of a second-generation text",
    [
      current("text", { ordinal: 0, delta: "摘要", offset: 4 }),
      current("text", { ordinal: 0, delta: "如", offset: 6 })
    ],
    [{ current: { data: { delta: "摘要如", offset: 4 } } }]
  ],
  ["its gap", [0, 2].map((offset) => current("text", { ordinal: 0, delta: "甲", offset })), apart],
  ["text and reasoning", ["text", "reasoning"].map((kind) => current(kind, { ordinal: 0, delta: "甲" })), apart]
])("only consecutive deltas of one text are joined: %s", (_, items, expected) => {
  // Copied before the call, so that the last assertion notices if a queued event was changed in
  // place.
  const before = structuredClone(items)
  const payloads = coalesceServerEvents(items).map(({ payload }) => payload)
  // For arrays, `toMatchObject` also compares the length, so a missing or surplus payload fails
  // too.
  expect(payloads).toMatchObject(expected ?? before.map(({ payload }) => payload))
  expect(items).toEqual(before)
})

test("a second-generation permission request gets the name and the format of the first generation", () => {
  const data = { id: "per_1", sessionID: "s", action: "edit", resources: ["摘要.md"] }
  const event = { id: "e", type: "permission.v2.asked", data } as const
  expect(adaptServerEvent(event)).toEqual({
    id: "e",
    type: "permission.asked",
    properties: { id: "per_1", sessionID: "s", permission: "edit", patterns: ["摘要.md"], always: [], metadata: {} },
    current: event
  })
})
