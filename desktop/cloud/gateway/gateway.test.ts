/*
 * Checks the model gateway client against a scripted `fetch`, without a network: which addresses
 * get the token, when usage is read, how a refused token is renewed, and what a failed completion
 * turns into. `clientOf` adopts an account first and collects outgoing requests in `sent`, so a
 * test can check what was sent as well as what came back. The last tests cover the catalogue of
 * models and, by calling `modelPricing` directly, the arithmetic of prices and promotions.
 */
import { expect, test } from "vitest"
import { modelPricing } from "#desktop/cloud/gateway/pricing.ts"
import { newClient } from "#test/cloud/client.ts"

const GATEWAY = "https://g.test/v1/"
const CHAT = `${GATEWAY}chat/completions`

/**
 * `answer` stands for the gateway alone. Other requests, such as the one for usage, get an empty
 * object, but they are recorded in `sent` too.
 */
async function clientOf(answer: () => Response | Promise<Response>) {
  const sent: Request[] = []
  const client = newClient({
    async fetch(input, init) {
      sent.push(new Request(input, init))
      return String(input).startsWith(GATEWAY) ? answer() : Response.json({})
    }
  })
  await client.adopt({ account: "林", userID: "1", access: "token", refresh: "" })
  return { client, sent }
}

test("the token is sent to two routes only, and the usage is read again after a pause", async () => {
  const { client, sent } = await clientOf(() => new Response(null, { status: 401 }))
  // `modelFetch` compares the whole address, so a query, another route or another host is enough
  // for a refusal. It throws before sending, which is why these three don't appear in `sent`.
  for (const url of [`${CHAT}?a`, `${GATEWAY}files`, "https://evil.test/v1/models"])
    await expect(client.modelFetch(GATEWAY, url)).rejects.toThrow("地址不匹配")
  const headers = { Authorization: "Bearer own", "X-Quorvel-Request-ID": "r1" }
  const response = await client.modelFetch(GATEWAY, new Request(CHAT, { method: "POST", headers, body: "问" }))
  expect(response.status).toBe(401)
  await client.modelFetch(GATEWAY, CHAT)
  // Usage is read again after 30 seconds without a reading, so 31 seconds are enough.
  client.lastActive -= 31_000
  await client.modelFetch(GATEWAY, CHAT)

  // The first letters of the hosts give the order: usage, two completions, usage again, and the
  // last completion.
  expect(sent.map(({ url }) => new URL(url).host[0]).join("")).toBe("bggbg")
  expect(Object.fromEntries(sent[1]!.headers)).toMatchObject({
    authorization: "Bearer token",
    "x-quorvel-request-id": "r1"
  })
  expect([await sent[1]!.text(), sent[1]!.redirect]).toEqual(["问", "error"])
  // The second completion brought no id of its own, so it gets a random UUID, which has 36
  // characters.
  expect(sent[2]!.headers.get("x-quorvel-request-id")).toHaveLength(36)
})

test("a question whose token is refused is asked again once the token is renewed", async () => {
  const sent: string[] = []
  const client = newClient({
    managed: true,
    async fetch(input, init) {
      const token = new Request(input, init).headers.get("authorization") ?? ""
      if (String(input).startsWith(GATEWAY)) sent.push(`${token} ${await new Request(input, init).text()}`)
      return Response.json({}, { status: token === "Bearer old" ? 401 : 200 })
    },
    // The new token must be adopted before this returns, because the second attempt takes its
    // token from the session.
    async renewRefusedToken() {
      await client.adopt({ account: "林", userID: "1", access: "new", refresh: "" })
      return true
    }
  })
  await client.adopt({ account: "林", userID: "1", access: "old", refresh: "" })
  // Without this, usage would be read first, and that request would already meet the 401 for the
  // old token.
  client.lastActive = Date.now()
  const response = await client.modelFetch(GATEWAY, CHAT, { method: "POST", body: "问" })
  expect([response.status, sent]).toEqual([200, ["Bearer old 问", "Bearer new 问"]])
})

const conflict = (detail: string, headers = {}) => Response.json({ detail }, { status: 409, headers })

// Each row has a part of the expected message, the original status, and the gateway's answer. The
// status is null if no answer arrived.
test.for<[string, string | null, () => Response | Promise<Response>]>([
  ["内容审核", "409", () => conflict("等待模型服务超时", { "x-quorvel-error-reason": "content_filter" })],
  ["请核对本次账单", "409", () => conflict("模型返回内容异常，已按确认用量结算。")],
  ["等待模型服务超时", "409", () => conflict("等待模型服务超时（60 秒）")],
  ["存在冲突", "409", () => new Response("<html>", { status: 409 })],
  ["暂时不可用", "503", () => new Response("", { status: 503 })],
  ["连接中断", null, () => Promise.reject(new TypeError("fetch failed"))]
])("a failed completion is final: %s", async ([message, status, answer]) => {
  const response = await (await clientOf(answer)).client.modelFetch(GATEWAY, CHAT)
  expect([response.status, response.headers.get("X-Quorvel-Original-Status")]).toEqual([400, status])
  expect(await response.json()).toEqual({ error: { message: expect.stringContaining(message) } })
})

test("an aborted request is not reported as a lost connection", async () => {
  const stop = new AbortController()
  // The signal is aborted before the request fails, so `modelFetch` throws the signal's reason
  // instead of answering with status 400.
  const { client } = await clientOf(() => (stop.abort("stopped"), Promise.reject(new Error("aborted"))))
  await expect(client.modelFetch(GATEWAY, CHAT, { signal: stop.signal })).rejects.toBe("stopped")
})

test("the model catalogue drops the invalid fields of a row and keeps the others", async () => {
  // One bad number costs the whole limit: the output "5" is a string, so the valid context of 10
  // is dropped with it.
  const row = { id: "a-1.5", input_modalities: ["audio", "image"], context_window: 10, max_output_tokens: "5" }
  // The second answer has no `data`, and the third has status 0, which counts as a failure.
  const answers = [Response.json({ data: [{ id: "a b" }, null, row] }), Response.json({}), Response.error()]
  const { client } = await clientOf(() => answers.shift()!)
  expect(await client.models(GATEWAY)).toEqual([{ id: "a-1.5", name: "a-1.5", inputModalities: ["image"] }])
  await expect(client.models(GATEWAY)).rejects.toThrow("格式异常")
  await expect(client.models(GATEWAY)).rejects.toThrow("暂不可用")
})

/**
 * The regular multiplier is 2 × 100 / 100 = 2. At the promoted rate of 300 it is 2 × 100 / 300,
 * rounded to 0.67.
 */
const price = { coin_multiplier: 2, tokens_per_coin: 100, list_tokens_per_coin: 100 }
const at = (hour: string) => `2026-03-01T${hour}:00:00Z`
const promotion = { starts_at: at("10"), ends_at: at("12"), tokens_per_coin: 300 }
const promoted = (quote: object, startsAt = Date.parse(at("10"))) => ({
  multiplier: "2",
  promotion: { startsAt, endsAt: Date.parse(at("12")), multiplier: "0.67" },
  quote: { multiplier: "2", ...quote }
})

// At 09:00 the promotion starts in an hour, and at 11:00 it ends in an hour, so both quotes are
// valid for 3,600,000 ms. At 13:00 no boundary lies ahead, so the quote has no such limit. A
// missing start counts as the distant past, but a missing end invalidates the promotion.
test.for<[object, object | undefined]>([
  [{}, { multiplier: "2" }],
  [{ tokens_per_coin: "100" }, undefined],
  [{ tokens_per_coin: 100_000 }, { multiplier: "0.002", list: "2" }],
  [{ promotion, quoted_at: at("09") }, promoted({ validForMs: 3_600_000 })],
  [
    { promotion, quoted_at: at("11"), tokens_per_coin: 300 },
    promoted({ multiplier: "0.67", list: "2", validForMs: 3_600_000 })
  ],
  [{ promotion, quoted_at: at("13") }, promoted({})],
  [{ promotion: { ...promotion, starts_at: null } }, promoted({}, -Infinity)],
  [{ promotion: { ...promotion, ends_at: null } }, { multiplier: "2" }]
])("prices %j", ([change, pricing]) => expect(modelPricing({ ...price, ...change })).toEqual(pricing))
