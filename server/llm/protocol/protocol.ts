// A provider's protocol: translates a request, and reads the events of an answer.

import type { ProtocolRequest } from "#server/llm/model.ts"
import type { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import type { StringRecord } from "#server/llm/request.ts"

export interface Protocol {
  /** The name that error messages use. */
  readonly id: string
  /** Appended to the route's base URL. */
  readonly path: string | ((modelID: string) => string)
  /** The maximum number of cache marks in a request. Undefined if the protocol has none. */
  readonly breakpointCap?: number
  /** Returns the headers to send. `baseHeaders` are those of the route and the request. */
  readonly headers?: (request: ProtocolRequest, baseHeaders: StringRecord) => StringRecord
  /** Returns the request's body. Undefined members are not sent. */
  readonly body: (request: ProtocolRequest) => object
  /** Starts reading one answer. The reader emits its events to `answer`. */
  readonly read: (answer: StreamLifecycle, request: ProtocolRequest) => AnswerReader
}

interface AnswerReader {
  /** Takes one event as the provider sent it, without any validation. */
  readonly step: (event: any) => void
  /** Called when the stream has ended. If the answer isn't finished after this call, it counts as interrupted. */
  readonly end?: () => void
}
