import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { decodeConfig } from "#server/config/source/source.ts"

const remote = { type: "remote", url: "https://tools.test" }

it.effect.each([
  {
    agent: { a: { color: "#ff57aB", options: {}, permission: {} }, b: { color: "accent", options: {}, permission: {} } }
  },
  { lsp: { typescript: { command: ["ts"] }, own: { command: ["x"], extensions: [] }, off: { disabled: true } } },
  { mcp: { a: { ...remote, oauth: false }, b: { type: "local", command: ["文献"], environment: { A: "1" } } } },
  { provider: { lab: { options: { timeout: false, region: { name: "north" } } } } },
  { skills: { paths: ["./技能"] }, plugin: ["one", ["two", { level: 2 }]] }
])("keeps %j", (config) =>
  Effect.map(decodeConfig(config, ""), (read) => assert.deepStrictEqual<unknown>(read, config))
)

it.effect.each<[unknown, string]>([
  [{ permission: { todowrite: { "*": "ask" } } }, "permission.todowrite"],
  [{ agent: { a: { color: "#f53" } } }, "agent.a.color"],
  [{ agent: { a: { color: "ACCENT" } } }, "agent.a.color"],
  [{ lsp: { own: { command: ["x"] } } }, "lsp: For custom LSP servers, 'extensions' array is required."],
  [{ mcp: { a: { ...remote, oauth: { callbackPort: 65_536 } } } }, "mcp.a.oauth.callbackPort"],
  [{ mcp: { a: { type: "local" } } }, "mcp.a.command"],
  [{ provider: { lab: { options: { timeout: 0 } } } }, "provider.lab.options.timeout"]
])("refuses %j at %s", ([config, place]) =>
  Effect.map(Effect.flip(decodeConfig(config, "")), ({ data: { issues = [] } }) =>
    assert.include(issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("\n"), place)
  )
)
