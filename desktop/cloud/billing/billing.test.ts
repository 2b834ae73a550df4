/*
 * Checks the billing code at two levels. A table feeds hand-made calls and tasks straight into
 * billingTotal, while the later tests go through a signed-in client and a fake cloud whose answers
 * they replace. Each of those tests opens its own scene, so changed answers and bookings don't
 * reach the next one. Within a test the order matters, because a replaced answer stays in force
 * for the requests after it.
 */
import { expect, test } from "vitest"
import type { JsonRecord } from "#common/json.ts"
import { billingTotal } from "#desktop/cloud/billing/total.ts"
import { signedInClient, signIn } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { settledCall } from "#test/cloud/gateway.ts"

/**
 * The item is spread after the default status, so a case can make a single settlement pending
 * while the call as a whole stays settled.
 */
const callWith = (item: object, more = {}) =>
  settledCall("c", "", { settlement: { status: "settled", settlements: [{ status: "settled", ...item }] }, ...more })
const review = (billing: object, more = {}) => ({ product: "orrinford", task_id: "t", billing, ...more })
/**
 * The charges less the refund are 3 + 2 - 1 = 4, so productReceipt accepts only a net of 4. The
 * amounts mix strings and a number, since both must parse.
 */
const receipt = (task_id: string, net_coins: string) => ({
  version: 1,
  status: "confirmed",
  task_id,
  charged_text_coins: "3",
  charged_image_coins: 2,
  refunded_text_coins: "1",
  net_coins
})
/**
 * The refund exceeds the charge by 0.5. That is valid only if the call is also marked as
 * source_verified, and then gives -0.5.
 */
const rounded = { coins_charged: "0.5", coins_refunded: "1", rounding: "agent_turn_v1" }

// Each row holds a name, the calls, the tasks, the expected coins and whether the sum is
// incomplete. In "the smallest unit", 1E-18 is 1 unit and 1e-7 is 10^11 units, so the sum needs
// all 18 decimals; 1E-19 would need a nineteenth and is unknown.
test.for<[string, JsonRecord[], JsonRecord[], string | null, boolean]>([
  ["nothing", [], [], null, false],
  ["a refund", [callWith({ coins_charged: 10.5, coins_refunded: "0.5" })], [], "10", false],
  [
    "the smallest unit",
    [settledCall("a", "1E-18"), callWith({ coins_charged: 1e-7 })],
    [],
    "0.000000100000000001",
    false
  ],
  ["too many decimals", [settledCall("a", "1E-19")], [], null, true],
  ["a negative charge", [settledCall("a", "-1")], [], null, true],
  ["a pending item", [callWith({ coins_charged: "1", status: "pending" })], [], null, true],
  ["a refund above the charge", [callWith(rounded)], [], null, true],
  ["a turn's rounding", [callWith(rounded, { source_verified: true })], [], "-0.5", false],
  ["a call that is listed twice", [settledCall("a", "1"), settledCall("a", "2")], [], "2", false],
  ["a call without an id", [settledCall("a", "1"), {}], [], "1", true],
  ["a review at zero", [], [review({ charged_coins: "0" })], null, true],
  ["a free trial", [], [review({ charged_coins: "0", free_trial_applied: true })], "0", false],
  ["a running task", [settledCall("a", "1")], [review({ charged_coins: 2 }, { task_status: "running" })], "3", true],
  [
    "a receipt that does not add up",
    [],
    [{ product: "latex", task_id: "t", billing: receipt("t", "4.5") }],
    null,
    true
  ],
  ["another task's receipt", [], [{ product: "latex", task_id: "t", billing: receipt("u", "4") }], null, true]
])("the total of %s", ([, calls, tasks, coins, incomplete]) => {
  expect(billingTotal(calls, tasks)).toMatchObject({ coins, incomplete })
})

async function open() {
  const cloud = await openCloud()
  const client = await signedInClient(cloud)
  const gateway = cloud.gatewayEnv.QUORVEL_MODEL_GATEWAY_URL
  return {
    cloud,
    client,
    audit: () => client.billingAudit(gateway, "ses_1"),
    bill: (...turns: NonNullable<Parameters<typeof client.sessionBilling>[2]>) =>
      client.sessionBilling(gateway, "ses_1", turns),
    // The page's own members come last, so a case can replace the session id. The first request
    // has no offset, which reads as 0 here.
    page: (page: (offset: number) => object) =>
      cloud.answer("GET", "/gateway/billing/audit", ({ query }) => ({
        session_id: "ses_1",
        ...page(Number(query.get("offset")))
      })),
    [Symbol.asyncDispose]: () => cloud[Symbol.asyncDispose]()
  }
}

test("the calls of a turn are found by its run id", async () => {
  await using scene = await open()
  // A fixed id, not one computed with runID, so the test fails if the hashed text or the UUID's
  // layout changes.
  const run = { run_id: "661ee634-4df9-573e-ad28-ce4d24f5a6da" }
  // The completion count is a string, so tokenCount drops it and the entry below has no
  // outputTokens. The cached count is found only in the nested details.
  const usage = { prompt_tokens: 9, completion_tokens: "2", prompt_tokens_details: { cached_tokens: 4 } }
  const calls: object[] = [
    settledCall("a", "0.1", { ...run, created: 60, items: [{ model: "m", usage }] }),
    settledCall("b", "0.2", run),
    settledCall("c", "5")
  ]
  // The gateway keeps this very array, so the push further down changes its next answer.
  scene.cloud.gateway.calls["ses_1"] = calls
  const { turns, total, entries } = await scene.bill({ id: "msg_1", taskIDs: [] })
  // Call "c" has no run id, so its 5 coins count in the total but in no turn: 0.1 + 0.2 = 0.3 for
  // the turn, and 5.3 overall.
  expect([turns["msg_1"], total]).toMatchObject([{ coins: "0.3", incomplete: false }, { coins: "5.3" }])
  expect(entries[0]).toEqual({
    kind: "agent",
    id: "a",
    coins: "0.1",
    incomplete: false,
    refundedCoins: "0",
    model: "m",
    sourceVerified: false,
    createdAt: "1970-01-01T00:01:00.000Z",
    inputTokens: 9,
    cachedTokens: 4
  })
  // A pending call adds nothing to the sum, but its unknown amount makes the turn incomplete.
  calls.push({ request_id: "d", status: "pending", ...run })
  expect((await scene.bill({ id: "msg_1", taskIDs: [] })).turns["msg_1"]).toMatchObject({
    coins: "0.3",
    incomplete: true
  })
})

test("tasks are looked up in their products, and a failed lookup marks the turn's bill as incomplete", async () => {
  await using scene = await open()
  const { cloud } = scene
  const tasks = ["w1", "w2"].map((id) => ({ id, status: "completed", billing: receipt(id, "4") }))
  cloud.answer("GET", "/writing/conversations/c/tasks", () => ({ tasks }))
  cloud.answer("GET", "/orrinford/projects/p/history", () => [{ id: "r", billing: { charged_coins: 20 } }])
  // The task "w2" carries a message id while "w1" has none, which decides below how each finds its
  // turn. No answer is set up for the conversation "gone".
  scene.page(() => ({
    products: [
      { product: "writing", task_id: "w1", conversation_id: "c" },
      { product: "latex", task_id: "w2", conversation_id: "c", message_id: "m2" },
      { product: "orrinford", task_id: "r", project_id: "p", message_id: "m2" },
      { product: "writing", task_id: "lost", conversation_id: "gone", message_id: "m3" }
    ]
  }))
  const second = { id: "2", taskIDs: [], messageIDs: ["m2"] }
  // The first turn also names "w2", but a message id takes precedence over task ids, so "w2" goes
  // to the second turn alone. The sums are 4 for the first and 4 + 20 = 24 for the second.
  const { turns } = await scene.bill({ id: "1", taskIDs: ["w1", "w2"] }, second, {
    id: "3",
    taskIDs: [],
    messageIDs: ["m3"]
  })
  expect(turns).toMatchObject({
    1: { coins: "4", incomplete: false },
    2: { coins: "24", incomplete: false },
    3: { coins: null, incomplete: true }
  })
  // This must come before the next bill, which asks for the same conversation again.
  expect(cloud.seen("GET", "/writing/conversations/c/tasks")).toHaveLength(1)
  // Without this message id, no turn claims the task "w1".
  expect((await scene.bill(second)).turns["2"]).toMatchObject({ coins: "24", incomplete: true })
})

test("the audit stops at its page limit, and says that it is truncated", async () => {
  await using scene = await open()
  // The rows carry both ids, so the same list can serve as calls or as products.
  const many = (length: number) => Array.from({ length }, (_, id) => ({ request_id: `${id}`, task_id: `${id}` }))
  // The first case never ends by itself: twenty pages with one coin each give 20. The lists of 500
  // and 499 rows test both sides of the length at which an unpaged answer counts as cut, and 25
  // products leave 5 unexpanded.
  for (const [page, outcome] of [
    [
      (offset) => ({ calls: [settledCall(`${offset}`, "1")], next_offset: offset + 1 }),
      { truncated: true, summary: { confirmed_model_coins: "20" } }
    ],
    [() => ({ calls: many(500) }), { truncated: true }],
    [() => ({ calls: many(500), next_offset: null }), { truncated: false }],
    [() => ({ calls: many(499), products: many(25) }), { truncated: false, products_not_expanded: 5 }],
    [() => ({ next_offset: 5 }), { message: "账单分页异常" }],
    [() => ({ session_id: "other" }), { message: "账单会话不匹配" }],
    [(offset) => (offset ? { session_id: null } : { next_offset: 1 }), { message: "账单会话不匹配" }]
  ] satisfies [(offset: number) => object, object][]) {
    scene.page(page)
    // A rejection is turned into a value, so one matcher can check either the audit or the error's
    // message.
    expect(await scene.audit().catch((error: unknown) => error)).toMatchObject(outcome)
  }
})

test("the coin history lists each booking once, and tells which ledger could not be read", async () => {
  await using scene = await open()
  const { cloud, client } = scene
  const [spent] = cloud.gateway.bookings
  const [reviewed] = cloud.gateway.reviewBookings
  // The first copy is the review ledger's booking as the account's ledger might write it, and must
  // merge with the original. The second has a date that can't be parsed, so it must vanish.
  cloud.gateway.bookings.push({ ...reviewed!, coins_change: "-20.00" }, { ...spent!, id: "x", created_at: "昨天" })
  const { items, sources } = await client.coinHistory()
  expect(sources).toEqual({ account: true, orrinford: true })
  expect(items.map(({ id, ledger, source }) => `${id} ${ledger} ${source}`)).toEqual([
    "b2 account Quorvel智能",
    "r1 account Orrinford",
    "b1 account Quorvel账户"
  ])

  const down = () => new Response(null, { status: 500 })
  cloud.answer("GET", "/orrinford/coins/history", down)
  // The items stay the same, because the account's ledger has its own copy of "r1".
  expect(await client.coinHistory()).toMatchObject({ sources: { account: true, orrinford: false }, items })
  cloud.answer("GET", "/account/coins/history", down)
  await expect(client.coinHistory()).rejects.toThrow("账单暂时无法读取")
  // The user changes while the request is running. The expected message shows that this is
  // reported as a switch, not as an unreadable ledger.
  cloud.answer("GET", "/account/coins/history", () => client.adopt(signIn(cloud, { userID: "user-2" })))
  await expect(client.coinHistory()).rejects.toThrow("账单账号已切换")
  for (const [page, size] of [[21], [0], [1.5], [1, 51]])
    await expect(client.coinHistory(page, size)).rejects.toThrow("账单页码无效")
})
