// Sends a request with the network settings of the model's provider, and without retries if failed requests may be
// charged.

import { Effect, Stream } from "effect"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import type { LLMClient } from "#server/llm/client.ts"
import type { LLMRequest } from "#server/llm/model.ts"
import { Fetch } from "#server/llm/transport/call.ts"
import { fetchFor } from "#server/provider/v2/route.ts"
import { mayRepeat } from "#server/session/retry.ts"

export const streamAnswer = (client: LLMClient["Service"], request: LLMRequest, info: ModelV2) =>
  Stream.provideService(client.stream(mayRepeat(info) ? request : { ...request, retries: 0 }), Fetch, fetchFor(info))

/** Waits for the first word. Fails if there is none. */
export const beginAnswer = (...call: Parameters<typeof streamAnswer>) =>
  Stream.runHead(streamAnswer(...call)).pipe(
    Effect.flatMap(Effect.fromOption),
    Effect.filterOrFail(({ type }) => type !== "provider-error")
  )
