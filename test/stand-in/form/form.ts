// How one provider's protocol expresses the replies of a script, as events in the format of the real provider.

import { isRecord } from "#common/json.ts"

export interface Form {
  /** Matches the addresses of this protocol's requests. */
  readonly path: RegExp
  readonly contentType?: string
  /** Encodes one event. By default, as a server-sent event. */
  readonly frame?: (event: unknown) => Uint8Array
  readonly answer: (request: any, usage: Counts | undefined) => Speaker
}

/** Encodes a server-sent event, with an `event:` line if it has a type. */
export function serverSentEvent(event: unknown): Uint8Array {
  if (typeof event === "string") return Buffer.from(`data: ${event}\n\n`)
  const name = isRecord(event) && "type" in event ? `event: ${event["type"]}\n` : ""
  return Buffer.from(`${name}data: ${JSON.stringify(event)}\n\n`)
}

/** Token counts. Cached tokens are included in the input, thinking in the output. */
export type Counts = Partial<Record<"input" | "cached" | "output" | "thinking", number>>

type Events = readonly unknown[]

/** Produces the events of one answer. */
export interface Speaker {
  /** Sent before the first reply. */
  readonly begin?: Events
  readonly text: (text: string) => Events
  readonly thinking: (text: string, signature: string | undefined) => Events
  readonly refusal: (text: string) => Events
  /** `pieces` are the arguments: JSON, split into pieces. */
  readonly call: (call: { readonly name: string; readonly id: string; readonly pieces: readonly string[] }) => Events
  /** Sent instead of the rest of the answer. */
  readonly error: (message: string) => Events
  /** `finish` is the provider's own finish reason, if it isn't the usual one. */
  readonly end: (finish: string | undefined) => Events
}
