// A request as it goes out, and what sends it.

import { Context } from "effect"
import type { StringRecord } from "#server/llm/request.ts"

export interface HttpCall {
  readonly url: string
  /** Names are in lower case. */
  readonly headers: StringRecord
  readonly body: string
  readonly retries?: number | undefined
}

/** Sends what goes over HTTP, and keeps the time limits: there are no others. */
export class Fetch extends Context.Service<Fetch, typeof fetch>()("@kestrune/LLM/Fetch") {}
