import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { Document } from "#server/http/openapi/document.ts"
import { type JsonSchema, reference, referencesIn } from "#server/http/openapi/schema.ts"
import { call, listenWith } from "#test/listener.ts"

it.live("serves a document from which a client can be generated", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith(undefined, { password: "p" })
    assert.strictEqual((yield* call(`${url}/doc`)).status, 401)
    const document: Document = (yield* call(`${url}/doc?auth_token=${btoa("kestrune:p")}`)).body
    const { paths, components } = document
    assert.containSubset(document, { openapi: "3.1.0", info: { title: "kestrune", version: "1.0.0" } })

    const names = Object.keys(components.schemas)
    assert.includeMembers(names, ["Event", "SyncEventSessionUpdated", "QuestionReplied", "PtyNotFoundError", "Config"])
    const odd = names.filter((name) => !/^[A-Z][A-Za-z\d]*$/.test(name) || /Encoded|\d$/.test(name))
    assert.deepStrictEqual(odd, [])
    const known = new Set(names.map((name) => reference(name).$ref))
    assert.deepStrictEqual(
      referencesIn(document).filter(({ $ref }) => !known.has($ref)),
      []
    )
    assert.deepStrictEqual(
      names.filter((name) => components.schemas[name]!.$ref === reference(name).$ref),
      []
    )
    assert.notMatch(JSON.stringify(document), /x-effect/)
    assert.deepStrictEqual(document.security, [{}, { password: [] }, { token: [] }])
    assert.hasAllKeys(components.securitySchemes, ["password", "token"])

    assert.deepStrictEqual(paths["/global/event"]!["get"]!.responses["200"]!.content, {
      "text/event-stream": { schema: reference("GlobalEvent") }
    })
    const answer = (path: string, method: string, status: number) =>
      paths[path]![method]!.responses[status]?.content?.["application/json"]?.schema
    assert.deepStrictEqual(answer("/pty/{ptyID}", "put", 200), reference("Pty"))
    assert.deepStrictEqual(answer("/auth/{providerID}", "put", 400), reference("BadRequestError"))
    assert.deepStrictEqual(answer("/session/{sessionID}/shell", "post", 409), reference("SessionBusyError"))
    assert.deepInclude(answer("/session/{sessionID}/message", "post", 400)!.anyOf!, reference("NoProvidersError"))
    const list = paths["/session"]!["get"]!
    const described = { type: "number", description: "Maximum number of sessions to return. Defaults to 100." }
    assert.containSubset(list.parameters, [{ name: "limit", schema: described }])
    assert.hasAllKeys(list.responses["200"]!.headers, ["X-Next-Cursor", "Link"])
    const takesNull = ({ properties }: JsonSchema, field: string) =>
      assert.deepInclude(properties![field]!.anyOf!, { type: "null" })
    takesNull(components.schemas["GlobalSession"]!, "project")
    takesNull(components.schemas["Workspace"]!, "branch")
    takesNull(paths["/experimental/workspace/warp"]!["post"]!.requestBody!.content["application/json"]!.schema!, "id")
  })
)
