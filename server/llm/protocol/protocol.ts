// A provider's language: how a request is put into it, and how an answer is understood.

import { type StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import { type ProtocolRequest } from "#server/llm/request.ts"
import { type HttpCall, type Transport } from "#server/llm/transport/transport.ts"

export interface Protocol {
  /** As messages call it. */
  readonly name: string
  /** Below the model's base URL. */
  readonly path: string | ((modelID: string) => string)
  readonly transport: Transport
  /** The headers that go with the body. `given` are those that the user has set. */
  readonly headers?: (request: ProtocolRequest, given: HttpCall["headers"]) => HttpCall["headers"]
  /** The request's body. Members that are undefined are not sent. */
  readonly body: (request: ProtocolRequest) => object
  /** Begins to read one answer, whose events go into `answer`. */
  readonly read: (answer: StreamLifecycle, request: ProtocolRequest) => AnswerReader
}

export interface AnswerReader {
  /** Takes one event of the provider, as it was sent: nothing in it has been checked. */
  readonly step: (event: any) => void
  /** The provider has said everything. An answer that is not finished by then has broken off. */
  readonly end?: () => void
}
