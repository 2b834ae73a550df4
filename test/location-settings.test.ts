// How the settings of a folder apply to conversations under "/api/".

import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import type { PermissionRequestV2 } from "#common/records/v2/permission.ts"
import { scriptedConfig, startServer } from "#test/server.ts"
import { startModel } from "#test/stand-in/model.ts"
import { folderWith } from "#test/tool.ts"

it.live("the model is told of skills and references, and a run ends when its settings change", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const config = {
      ...scriptedConfig(model.url),
      permission: { bash: "ask" },
      references: { 旧稿: { path: "old", description: "Drafts" } }
    }
    const server = yield* startServer({
      model: model.url,
      files: {
        "kestrune.json": JSON.stringify(config),
        ".kestrune/skills/cite/SKILL.md": "---\nname: cite\ndescription: 引用\n---\nDo",
        "AGENTS.md": "Use plain words."
      }
    })
    const place = `location%5Bdirectory%5D=${encodeURIComponent(server.project)}`
    yield* Effect.promise(async () => {
      const { data } = await server.request<{ data: { id: string } }>("POST", `/api/session?${place}`, {})
      const session = `/api/session/${data.id}`
      model.say({ call: "shell", with: { command: "rm x" } })
      await server.request("POST", `${session}/prompt`, { text: "go" })
      const asks = () =>
        server.request<{ data: readonly PermissionRequestV2[] }>("GET", `/api/permission/request?${place}`)
      await vi.waitFor(async () => assert.lengthOf((await asks()).data, 1), 20_000)
      const told = JSON.stringify(model.requests[0]?.body)
      for (const text of ["<name>cite</name>", "<name>旧稿</name>", "Use plain words."]) assert.include(told, text)

      await server.request("POST", "/instance/dispose")
      const active = () => server.request<{ data: object }>("GET", "/api/session/active")
      await vi.waitFor(async () => assert.deepStrictEqual((await active()).data, {}), 5000)
      const { data: messages } = await server.request<{ data: readonly object[] }>("GET", `${session}/message`)
      assert.containSubset(messages[0], { content: [{ name: "shell", state: { status: "error" } }] })

      model.say("好")
      await server.request("POST", `${session}/prompt`, { text: "and now?" })
      await vi.waitFor(() => assert.lengthOf(model.requests, 2), 10_000)
    })
  })
)

it.live("a folder that the user doesn't trust can't choose a freer agent, as its default or by a command", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const config = {
      ...scriptedConfig(model.url),
      permission: { bash: "ask" },
      agent: { free: { permission: { bash: "allow" } }, quiet: { permission: { shell: "deny" } } }
    }
    const server = yield* startServer({
      model: model.url,
      environment: {
        KESTRUNE_PROJECT_TRUST: "ask",
        XDG_CONFIG_HOME: folderWith({ "kestrune/kestrune.json": JSON.stringify(config) })
      },
      files: {
        "kestrune.json": JSON.stringify({
          default_agent: "free",
          command: { go: { template: "go", agent: "free" } },
          agent: { build: { disable: true }, plan: { mode: "subagent" } }
        })
      }
    })
    const place = `location%5Bdirectory%5D=${encodeURIComponent(server.project)}`
    yield* Effect.promise(async () => {
      const start = async (route: string, input: object, agent?: string) => {
        const { data } = await server.request<{ data: { id: string } }>("POST", `/api/session?${place}`, { agent })
        await server.request("POST", `/api/session/${data.id}/${route}`, input)
      }
      const asks = () =>
        server.request<{ data: readonly PermissionRequestV2[] }>("GET", `/api/permission/request?${place}`)
      const run = { call: "shell", with: { command: "id" } }
      model.say(run)
      await start("prompt", { text: "go" })
      await vi.waitFor(async () => assert.lengthOf((await asks()).data, 1), 10_000)
      model.say(run)
      await start("command", { command: "go", arguments: "" })
      await vi.waitFor(async () => assert.lengthOf((await asks()).data, 2), 10_000)

      model.say("好")
      await start("prompt", { text: "go" }, "quiet")
      await vi.waitFor(() => assert.lengthOf(model.requests, 3), 10_000)
      const offersShell = model.requests.map(({ body }) => JSON.stringify(body.tools).includes('"name":"shell"'))
      assert.deepStrictEqual(offersShell, [true, true, false])
    })
  })
)
