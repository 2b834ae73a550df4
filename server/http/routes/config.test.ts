import { readFileSync } from "node:fs"
import { basename, join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { ConfigProblem } from "#common/records/config/problem.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { Provider } from "#server/provider/provider.ts"
import { currentInstance, type Instance } from "#server/runtime/instance/instance.ts"
import { call, listenWith } from "#test/listener.ts"
import { startServer, withServer } from "#test/server.ts"
import type { ModelRequest } from "#test/stand-in/model.ts"
import { offeredTools } from "#test/use-tools.ts"

it.live("returns the changed configuration, and reloads the folder", () =>
  Effect.gen(function* () {
    const seen: Instance[] = []
    const changes: ConfigInfo[] = []
    const config = Layer.mock(Config, {
      suitsFirstRuntime: () => Effect.succeed(true),
      getPublic: () => Effect.map(currentInstance, (instance) => ({ username: String(seen.push(instance)) })),
      update: (change) => Effect.sync(() => void changes.push(change))
    })
    const { url } = yield* listenWith(config)
    yield* call(`${url}/config`)
    yield* call(`${url}/config`, { method: "PATCH", body: {} })
    yield* call(`${url}/config`)
    assert.strictEqual(seen.pop(), seen[0])
    const refused = yield* call(`${url}/global/config`, { method: "PATCH", body: { shell: null, share: "never" } })
    assert.containSubset(refused, { status: 400, body: { name: "BadRequest" } })
    const body = { permission: "allow", username: "安" }
    const { body: answer } = yield* call(`${url}/config`, { method: "PATCH", body })
    assert.deepStrictEqual(answer, body)
    assert.deepStrictEqual(changes, [{}, { permission: { "*": "allow" }, username: "安" }])
    yield* call(`${url}/config`)
    assert.strictEqual(seen[0]!.directory, seen[1]!.directory)
    assert.notStrictEqual(seen[0], seen[1])
  })
)

it.live("hides the keys of providers", () =>
  Effect.gen(function* () {
    const key = "k-123456"
    const options = {
      baseURL: "http://lab.test/v1",
      apiKey: key,
      headers: { authorization: `Bearer ${key}`, "X-Key": key }
    }
    const info: ConfigInfo = {
      provider: { "secret-lab": { options, models: { "secretary-7b": {} } }, hub: { options: { apiKey: "{env:HUB}" } } }
    }
    const lab = { id: "secret-lab", name: "Lab", source: "config" as const, env: [], key, options, models: {} }
    const services = Layer.mergeAll(
      Layer.mock(Config, {
        suitsFirstRuntime: () => Effect.succeed(true),
        get: () => Effect.succeed(info),
        getPublic: () => Effect.succeed(info),
        getGlobal: () => Effect.succeed(info)
      }),
      Layer.mock(Provider, { list: () => Effect.succeed({ [lab.id]: lab }), catalog: () => Effect.succeed({}) }),
      Layer.mock(Auth, { revision: () => 0, all: () => Effect.succeed({}) })
    )
    const { url } = yield* listenWith(services)
    for (const path of ["/config", "/global/config", "/config/providers", "/provider"]) {
      const { status, body } = yield* call(url + path)
      assert.strictEqual(status, 200)
      assert.include(JSON.stringify(body), "secret-lab")
      assert.include(JSON.stringify(body), options.baseURL)
      assert.notInclude(JSON.stringify(body), key)
      if (path.endsWith("config")) assert.match(JSON.stringify(body), /secretary-7b.*\{env:HUB\}/)
    }
  })
)

it.live("shows the placeholders in a provider's settings, not their values", () =>
  Effect.gen(function* () {
    const address = "http://127.0.0.1:1/{env:LAB_KEY}/v1"
    const extra = { pass: "{env:LAB_KEY}" }
    const lab = {
      npm: "@ai-sdk/openai-compatible",
      api: address,
      options: { baseURL: address, headers: extra },
      models: { m: { headers: extra, options: extra, variants: { deep: { ...extra, apiKey: "k-123456" } } } }
    }
    const config = { provider: { lab } }
    const server = yield* startServer({ model: address, config, environment: { LAB_KEY: "k-123456" } })
    for (const path of ["/config", "/config/providers", "/provider"]) {
      const shown = JSON.stringify(yield* Effect.promise(() => server.request("GET", path)))
      assert.include(shown, address)
      assert.notInclude(shown, "k-123456")
    }
  })
)

it.live("hides the keys of MCP servers, and keeps them if a client sends the answer back", () =>
  Effect.gen(function* () {
    const key = "k-123456"
    const mcp = {
      notes: { type: "remote", url: "http://127.0.0.1:1", headers: { Authorization: `Bearer ${key}` }, enabled: false },
      papers: {
        type: "remote",
        url: "http://127.0.0.1:1",
        oauth: { clientId: "me", clientSecret: key },
        enabled: false
      },
      files: { type: "local", command: ["none"], environment: { PAT: key, NAME: "{env:NAME}" }, enabled: false }
    } as const
    const server = yield* startServer({
      model: "http://127.0.0.1:1",
      files: { "config.json": JSON.stringify({ mcp }) }
    })
    const shown: any = yield* Effect.promise(() => server.request("GET", "/config"))
    assert.notInclude(JSON.stringify(shown), key)
    assert.containSubset(shown.mcp, { papers: { oauth: { clientId: "me" } }, files: { command: ["none"] } })
    const changed = { mcp: { ...shown.mcp, notes: { ...shown.mcp.notes, timeout: 5000 } } }
    yield* Effect.promise(() => server.request("PATCH", "/config", changed))
    const { notes } = mcp
    assert.containSubset(JSON.parse(readFileSync(join(server.project, "config.json"), "utf8")), {
      mcp: { ...mcp, notes: { ...notes, timeout: 5000 } }
    })
  })
)

it.live("works without definitions that can't be understood, and says which these are", () =>
  withServer(
    {
      files: {
        ".kestrune/agents/审稿.md": "---\nname: reviewer\ntools: Read, Grep\nmodel: opus\ncolor: blue\n---\n你审稿。",
        ".kestrune/agents/wrong.md": "---\ntools: Bash(git *)\n---\n",
        ".kestrune/commands/cite.md": "---\nargument-hint: [文献] [样式]\nmodel: haiku\n---\n引用 $1",
        ".kestrune/commands/bad.md": "---\nsubtask: 是\n---\n",
        ".kestrune/skills/plot/SKILL.md": "画图"
      }
    },
    async (server, model) => {
      model.say("好")
      const { id } = await server.session()
      await server.request("POST", `/session/${id}/command`, { command: "cite", arguments: "甲", agent: "reviewer" })
      const [{ body }] = model.requests as [ModelRequest]
      assert.include(JSON.stringify(body.messages), "你审稿。")
      assert.include(JSON.stringify(body.messages), "引用 甲")
      const tools = offeredTools(model.requests[0]!)
      assert.includeMembers([...tools], ["read", "grep"])
      assert.notIncludeMembers([...tools], ["bash", "edit", "write", "task", "webfetch"])

      const problems = await server.request<readonly ConfigProblem[]>("GET", "/config/problems")
      assert.deepStrictEqual(
        problems.map(({ data }) => [basename(data.path), data.issues?.[0]?.path]),
        [
          ["wrong.md", ["tools"]],
          ["bad.md", ["subtask"]],
          ["SKILL.md", ["name"]]
        ]
      )
    }
  )
)
