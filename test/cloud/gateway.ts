// The model gateway and the account's coins. A scripted model answers; each completion is charged and recorded in the
// audit.

import type { IncomingHttpHeaders } from "node:http"
import * as z from "zod/mini"
import { runID } from "#desktop/cloud/billing/session.ts"
import { route } from "#desktop/local/http/route.ts"

export const GATEWAY_PATH = "/gateway"

/**
 * Both models spread this price. The expert model then sets `tokens_per_coin` to 20,000 and keeps
 * the list value of 10,000, so its two values differ.
 */
const listPrice = { tokens_per_coin: 10_000, list_tokens_per_coin: 10_000 }

/**
 * `more` is spread last, so it can add fields or replace the settled ones.
 */
export const settledCall = (id: string, coins: string, more: object = {}) => ({
  request_id: id,
  status: "settled",
  settlement: { status: "settled", settlements: [{ status: "settled", coins_charged: coins }] },
  ...more
})

/** `requests` is the log of the cloud. Its last entry is the request that is being answered. */
export function createGateway(requests: readonly { headers: IncomingHttpHeaders }[]) {
  // The routes read this object anew for each request, so a test can change prices, the catalog or
  // bookings while the cloud runs. `model` has to be set before the first completion.
  const gateway = {
    /** The address of the scripted model that answers completions. */
    model: "",
    coinsPerCall: "0.1",
    catalog: [
      {
        id: "standard",
        name: "标准",
        context_window: 128_000,
        max_output_tokens: 8_000,
        pricing: { coin_multiplier: 1, ...listPrice }
      },
      {
        id: "expert",
        name: "专家",
        input_modalities: ["text", "image"],
        context_window: 200_000,
        max_output_tokens: 16_000,
        vision_context_window: 64_000,
        vision_max_output_tokens: 4_000,
        pricing: { coin_multiplier: 3, ...listPrice, tokens_per_coin: 20_000 }
      }
    ] as object[],
    /** The audit records by session. */
    calls: {} as Record<string, object[]>,
    billing: { balance: { coins: 120.5, vip_coins: 30 }, free_tokens_remaining: 250_000 } as object,
    bookings: [
      booking("b2", "2026-03-02T09:30:00Z", "-0.30", "Quorvel智能", "对话：润色引言"),
      booking("b1", "2026-03-01T08:00:00Z", "150.8", "", "充值")
    ],
    reviewBookings: [booking("r1", "2026-03-01T12:00:00Z", "-20", "Orrinford", "论文评审")]
  }

  const routes = [
    route("GET", `${GATEWAY_PATH}/models`, () => ({ data: gateway.catalog })),
    route("POST", `${GATEWAY_PATH}/chat/completions`, async ({ userID = "", json, signal }) => {
      // Read before the handler awaits anything, because a request that arrives in the meantime
      // would become the last entry.
      const { headers } = requests.at(-1)!
      const [id = "", session = "", turn = ""] = ["request", "session", "turn"].map((name) =>
        String(headers[`x-quorvel-${name}-id`] ?? "")
      )
      const body = JSON.stringify(await json(z.unknown()))
      // Passing `signal` on ends the request to the model when the caller's request is aborted.
      const answer = await fetch(`${gateway.model}/chat/completions`, { method: "POST", body, signal })
      const call = settledCall(id, gateway.coinsPerCall, { run_id: runID(userID, session, turn) })
      // Only a successful answer is charged. The record is added once the model's headers arrive,
      // so the audit can list a call whose text is still streaming.
      if (answer.ok) (gateway.calls[session] ??= []).push(call)
      const type = answer.headers.get("content-type") ?? "text/plain"
      // Hands the model's stream on without buffering it. Status and content type are kept, so
      // errors of the model reach the caller as they are.
      return new Response(answer.body, { status: answer.status, headers: { "content-type": type } })
    }),
    route("GET", `${GATEWAY_PATH}/billing/audit`, ({ query }) => {
      const session = query.get("session_id") ?? ""
      return { session_id: session, calls: gateway.calls[session] ?? [], products: [], next_offset: null }
    }),
    route("GET", "/writing/me/usage/tokens", () => ({ billing: gateway.billing })),
    route("GET", "/account/coins/history", ({ query }) => ledgerPage(gateway.bookings, query)),
    route("GET", "/orrinford/coins/history", ({ query }) => ledgerPage(gateway.reviewBookings, query))
  ]
  return { gateway, routes }
}

/**
 * The sign of the change decides the type: "-0.30" is a "consume" booking and "150.8" a
 * "recharge".
 */
function booking(id: string, created_at: string, coins_change: string, source: string, description: string) {
  const action_type = coins_change.startsWith("-") ? "consume" : "recharge"
  return { id, created_at, coins_change, source, action_type, description }
}

/**
 * Pages count from 1: page 2 with a size of 20 takes `slice(20, 40)`. A page past the end is
 * empty, and so is a request without `page_size`, because the missing value becomes 0.
 */
function ledgerPage(bookings: { source: string }[], query: URLSearchParams) {
  const page = Number(query.get("page"))
  const size = Number(query.get("page_size"))
  // Without a `source` in the query, each booking is compared with its own source and passes. An
  // empty `source=` is not null, so it selects just the bookings with an empty source, such as
  // "b1".
  const asked = bookings.filter(({ source }) => source === (query.get("source") ?? source))
  return { success: true, data: { items: asked.slice((page - 1) * size, page * size) } }
}
