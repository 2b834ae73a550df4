// How one provider's protocol says what the script says. A form is data: events as they really go out.

import { isRecord } from "#common/json.ts"

export interface Form {
  /** How the addresses of its requests end. */
  readonly path: RegExp
  readonly contentType?: string
  /** The bytes of one event; without it, a server-sent event. */
  readonly frame?: (event: unknown) => Uint8Array
  readonly answer: (request: any, usage: Counts | undefined) => Speaker
}

/** A server-sent event, with its type on a line of its own where it has one. */
export function serverSentEvent(event: unknown): Uint8Array {
  if (typeof event === "string") return Buffer.from(`data: ${event}\n\n`)
  const name = isRecord(event) && "type" in event ? `event: ${event["type"]}\n` : ""
  return Buffer.from(`${name}data: ${JSON.stringify(event)}\n\n`)
}

/** In tokens; cached ones are part of the input, thinking is part of the output. */
export type Counts = Partial<Record<"input" | "cached" | "output" | "thinking", number>>

type Events = readonly unknown[]

/** Says one answer. What it gives are the events of the moment. */
export interface Speaker {
  /** Goes out before the first thing said. */
  readonly begin?: Events
  readonly text: (text: string) => Events
  readonly thinking: (text: string, signature: string | undefined) => Events
  readonly refusal: (text: string) => Events
  /** The arguments are JSON in pieces. */
  readonly call: (call: { readonly name: string; readonly id: string; readonly pieces: readonly string[] }) => Events
  /** In place of everything that would still come. */
  readonly error: (message: string) => Events
  /** `finish` is the provider's own word, where it is not the usual one. */
  readonly end: (finish: string | undefined) => Events
}
