// An HTTP request to a provider, and the service that sends it.

import { Context } from "effect"
import type { StringRecord } from "#server/llm/request.ts"

export interface HttpCall {
  readonly url: string
  /** Names are in lower case. */
  readonly headers: StringRecord
  readonly body: string
  readonly retries?: number | undefined
}

/** The `fetch` for all HTTP requests to providers. It enforces the timeouts; there are no others. */
export class Fetch extends Context.Service<Fetch, typeof fetch>()("@kestrune/LLM/Fetch") {}
