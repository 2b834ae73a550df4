// A provider's language: how a request is put into it, and how an answer is understood.

import type { ProtocolRequest } from "#server/llm/model.ts"
import type { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import type { StringRecord } from "#server/llm/request.ts"

export interface Protocol {
  /** As messages call it. */
  readonly id: string
  /** Below the route's base URL. */
  readonly path: string | ((modelID: string) => string)
  /** How many marks for the cache a request can carry, where the protocol has any. */
  readonly breakpointCap?: number
  /** The headers that go with the body. `given` are those of the route and the user. */
  readonly headers?: (request: ProtocolRequest, given: StringRecord) => StringRecord
  /** The request's body. Members that are undefined are not sent. */
  readonly body: (request: ProtocolRequest) => object
  /** Begins to read one answer, whose events go into `answer`. */
  readonly read: (answer: StreamLifecycle, request: ProtocolRequest) => AnswerReader
}

interface AnswerReader {
  /** Takes one event of the provider, as it was sent: nothing in it has been checked. */
  readonly step: (event: any) => void
  /** The provider has said everything. An answer that is not finished by then has broken off. */
  readonly end?: () => void
}
