// Joins consecutive deltas of a text, so that the stores update each text only once for a batch.

import {
  adaptServerEvent,
  type QueuedEvent,
  type ServerEvent,
  type ServerEventV2
} from "#renderer/sync/server/event/event.ts"

type DeltaV2 = Extract<ServerEventV2, { type: `${string}.delta` }>

/**
 * Each item is compared only with the last output, which may itself be the result of a join. So a
 * run of any length becomes one event in a single pass, and the order is kept. The queued events
 * themselves are never changed.
 */
export function coalesceServerEvents(items: readonly QueuedEvent[]) {
  const output: QueuedEvent[] = []
  for (const item of items) {
    const last = output.at(-1)
    const payload = last?.directory === item.directory ? joinDeltas(last.payload, item.payload) : undefined
    if (payload) output[output.length - 1] = { directory: item.directory, payload }
    else output.push(item)
  }
  return output
}

/**
 * Returns undefined if the two must stay apart. Second-generation deltas are joined in their
 * original form and adapted again, so that `properties` and `current` agree.
 */
function joinDeltas(first: ServerEvent, second: ServerEvent): ServerEvent | undefined {
  if (isDelta(first.current) && isDelta(second.current)) return joinDeltasV2(first.current, second.current)
  if (first.type !== "message.part.delta" || second.type !== "message.part.delta") return undefined
  const [head, tail] = [first.properties, second.properties]
  if (head.messageID !== tail.messageID || head.partID !== tail.partID || head.field !== tail.field) return undefined
  // If a delta is missing between the two, they are not joined, so that the store notices and reloads the message. Some
  // servers don't send offsets.
  if (head.offset !== undefined && head.offset + head.delta.length !== tail.offset) return undefined
  // Offset 4 with "摘要" and offset 6 with "如" become "摘要如" at 4, so the next delta must start at 7.
  return { ...second, properties: { ...head, delta: head.delta + tail.delta } }
}

function joinDeltasV2(head: DeltaV2, tail: DeltaV2) {
  if (currentDeltaKey(head) !== currentDeltaKey(tail)) return undefined
  // If only the second delta has an offset, NaN makes the comparison fail, and they stay apart.
  if (offsetOf(tail) !== undefined && (offsetOf(head) ?? NaN) + textOf(head).length !== offsetOf(tail)) return undefined
  const text = textOf(head) + textOf(tail)
  const data = { ...head.data, ["text" in tail.data ? "text" : "delta"]: text }
  return adaptServerEvent({ ...tail, data } as DeltaV2)
}

/**
 * The type is part of the key because a text and a reasoning can have the same ordinal. Compaction
 * deltas carry only a session ID.
 */
function currentDeltaKey({ type, data }: DeltaV2) {
  if (type === "session.compaction.delta") return `${type}:${data.sessionID}`
  const item = type === "session.tool.input.delta" ? data.callID : data.ordinal
  return `${type}:${data.sessionID}:${data.assistantMessageID}:${item}`
}

/**
 * TypeScript doesn't check this pattern against `DeltaV2`, so the two must be changed together.
 */
const isDelta = (event: ServerEventV2 | undefined): event is DeltaV2 =>
  /^session\.(text|reasoning|tool\.input|compaction)\.delta$/.test(event?.type ?? "")

const offsetOf = ({ data }: DeltaV2) => ("offset" in data ? data.offset : undefined)
const textOf = ({ type, data }: DeltaV2) => (type === "session.compaction.delta" ? data.text : data.delta)
