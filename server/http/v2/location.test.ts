import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Context, Effect, Layer } from "effect"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import { Location, LocationServiceMap } from "#server/runtime/location.ts"
import { call, listenWith } from "#test/listener.ts"

const folder = mkdtempSync(join(tmpdir(), "位置-"))
const written = encodeURIComponent(folder)

const repository = { type: "git", repository: "https://ann:secret@lab.test/a/b" } as const
const request = { headers: { "X-Api-Key": "k-123456" }, body: { steps: 1 } }
const location = Layer.mock(LocationServiceMap, {
  runtime: ({ directory, workspaceID }) =>
    Effect.succeed(
      Context.empty().pipe(
        Context.add(Location, { directory, ...(workspaceID && { workspaceID }), project: { id: "p", directory } }),
        Context.add(AgentV2, {
          all: () => Effect.succeed([{ id: "build", mode: "primary", request, permissions: [] }])
        } as Partial<AgentV2["Service"]> as AgentV2["Service"]),
        Context.add(ReferenceV2, {
          list: () => Effect.succeed([{ name: "资料", path: "/x", source: repository }])
        } as Partial<ReferenceV2["Service"]> as ReferenceV2["Service"])
      )
    )
})

it.live("runs a route in the location of its query or its headers", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith(location)
    const query = `location%5Bdirectory%5D=${written}`
    const cases = [
      [`${query}&location%5Bworkspace%5D=wrk_1`, {}, { directory: folder, workspaceID: "wrk_1" }],
      [query, { "x-kestrune-directory": "/elsewhere", "x-kestrune-workspace": "wrk_2" }, { workspaceID: "wrk_2" }],
      ["location%5Bdirectory%5D=", { "x-kestrune-directory": written }, { directory: folder }],
      ["", {}, { directory: process.cwd() }]
    ] as const
    for (const [query, headers, expected] of cases) {
      const answer = yield* call(`${url}/api/location?${query}`, { headers })
      assert.containSubset(answer, { status: 200, body: expected })
    }
    const gone = yield* call(`${url}/api/agent?${query}%2Fgone`)
    assert.containSubset(gone, { status: 400, body: { _tag: "InvalidRequestError", field: "location[directory]" } })
    assert.containSubset(yield* call(`${url}/api/nowhere`), { status: 404, body: "" })
  })
)

it.live("lists the location's resources without secrets", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith(location)
    const lists = yield* Effect.forEach(["agent", "reference"], (name) =>
      call(`${url}/api/${name}?location%5Bdirectory%5D=${written}`)
    )
    assert.containSubset(lists, [
      { body: { location: { directory: folder }, data: [{ id: "build", request: { body: { steps: 1 } } }] } },
      { body: { data: [{ name: "资料", source: { repository: "https://lab.test/a/b" } }] } }
    ])
    assert.notMatch(JSON.stringify(lists), /secret|k-123456/)
  })
)

it.live("refuses requests without the password", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith(location, { password: "p" })
    for (const path of ["/api/location", "/api/nowhere"]) assert.strictEqual((yield* call(url + path)).status, 401)
    assert.strictEqual((yield* call(`${url}/api/location?auth_token=${btoa("kestrune:p")}`)).status, 200)
  })
)
