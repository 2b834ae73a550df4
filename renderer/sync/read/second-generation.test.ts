/*
 * Checks the conversion of second-generation catalogs and agents on plain records, and the listing
 * of sessions with a mocked `list`, so no server is needed.
 */
import { expect, test, vi } from "vitest"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import { agentOf, catalogOf } from "#renderer/sync/read/second-generation.ts"
import { listAllSessions } from "#renderer/sync/read/session-lists.ts"
import { session } from "#renderer/test/records.ts"

const price = (input: number) => ({ input, output: 0, cache: { read: 0, write: 0 } })
/**
 * The tiered price of 9 comes before the plain price of 2, so a conversion that took the first
 * entry would fail. The release is a minute before midnight in UTC, so a date in the local time of
 * a zone further east would be a day late.
 */
const model = (providerID: string, id: string, more: Partial<ModelV2> = {}): ModelV2 => ({
  id,
  providerID,
  name: id,
  api: { id, type: "native", settings: {} },
  request: { headers: {}, body: {} },
  variants: [],
  status: "active",
  enabled: true,
  limit: { context: 1, output: 1 },
  capabilities: { tools: true, input: ["text", "pdf"], output: ["text"] },
  cost: [{ ...price(9), tier: { type: "context", size: 1 } }, price(2)],
  time: { released: Date.UTC(2026, 0, 1, 23, 59) },
  ...more
})

test("the catalog has a default for each provider, and leaves out deprecated models and unknown providers", () => {
  const old = { status: "deprecated" } as const
  const { all, ...rest } = catalogOf(
    ["a", "b", "c"].map((id) => ({ id, name: id, api: { type: "native", settings: {} } })),
    [
      model("a", "a1"),
      model("a", "a2"),
      model("b", "b0", old),
      model("b", "b1"),
      model("c", "c0", old),
      model("x", "x")
    ],
    { providerID: "a", id: "a2" }
  )
  // Provider `c` stays without models, since its only one is deprecated. Model `x` is dropped,
  // because no provider has its ID.
  expect([...all.values()].map(({ models }) => Object.keys(models))).toEqual([["a1", "a2"], ["b1"], []])
  expect(rest).toMatchObject({ defaultModel: { providerID: "a", modelID: "a2" } })
  // `a2` wins over the earlier `a1` because it is preferred, `b1` is the first model of `b` that
  // isn't deprecated, and `c` must have no entry at all.
  expect(rest.default).toEqual({ a: "a2", b: "b1" })
  expect(all.get("a")?.models["a1"]).toMatchObject({
    release_date: "2026-01-01",
    cost: { input: 2, output: 0 },
    capabilities: { attachment: true, input: { pdf: true, image: false } }
  })
})

test("the rules and settings of an agent are converted to the first generation", () => {
  // `topP` is deliberately not a number: it has to stay in `options` but must not become a setting
  // of the agent.
  const request = { headers: {}, body: {}, settings: { temperature: 0.2, topP: "high" } }
  const permissions = [{ action: "bash", resource: "rm *", effect: "deny" }] as const
  expect(agentOf({ id: "写作", mode: "primary", request, permissions })).toEqual({
    name: "写作",
    mode: "primary",
    temperature: 0.2,
    options: request.settings,
    permission: [{ permission: "bash", pattern: "rm *", action: "deny" }]
  })
})

test("all sessions are listed up to the first empty page", async () => {
  // Each page names a next cursor, even the empty one, so only the lack of sessions can end the
  // listing.
  const list = vi.fn()
  for (const data of [[session("a")], [session("b")], []])
    list.mockResolvedValueOnce({ data, cursor: { next: "more" } })
  expect((await listAllSessions({ list }, { directory: "/论文" })).map(({ id }) => id)).toEqual(["a", "b"])
})
