import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { withoutAbsent } from "#common/json.ts"
import { lower } from "#server/config/lowering/lower.ts"

const local = { type: "local", command: ["文献"] }
const remote = { type: "remote", url: "https://tools.test" }

/** The settings, their changed members, and the reported problems. */
it.effect.each<[object, object, readonly string[]]>([
  [
    { snapshots: false, media: { image: { max_width: 9 } } },
    { snapshot: false, attachment: { image: { max_width: 9 } } },
    []
  ],
  [{ snapshot: true, snapshots: false, media: 1 }, {}, ["conflict snapshots", "invalid media"]],
  [
    { model: "lab/org/m#high", plugins: [] },
    { model: "lab/org/m" },
    ["unsupported plugins", "unsupported model.variant"]
  ],
  [{ model: { providerID: "lab", model: "m" } }, { model: "lab/m" }, []],
  [{ skills: ["./a", "HTTP://b"] }, { skills: { paths: ["./a"], urls: ["HTTP://b"] } }, []],
  [
    { compaction: { keep: { tokens: 0 }, buffer: -1 }, experimental: { subagent_depth: 2 } },
    { compaction: { keep: { tokens: 0 }, buffer: -1, preserve_recent_tokens: 0 }, subagent_depth: 2 },
    ["invalid compaction.buffer"]
  ],
  [
    {
      agent: { a: { prompt: "old" } },
      agents: {
        a: { system: "new" },
        b: { system: "S", disabled: true, model: "lab/m#low", request: { body: { k: 1 }, headers: {} } },
        c: { steps: 0 }
      }
    },
    {
      agent: {
        a: { prompt: "old" },
        b: { prompt: "S", disable: true, options: { k: 1 }, model: "lab/m", variant: "low" }
      }
    },
    ["conflict agents.a", "unsupported agents.b.request.headers", "invalid agents.c"]
  ],
  [{ agent: 1, agents: { a: {} } }, {}, []],
  [
    { command: { a: { template: "old" } }, commands: { a: { template: "new" }, b: { template: "B", model: "l/m#v" } } },
    { command: { a: { template: "old" }, b: { template: "B", model: "l/m" } } },
    ["conflict commands.a", "unsupported commands.b.model.variant"]
  ],
  [{ mcp: { timeout: { request: 7 } } }, { mcp: {}, experimental: { mcp_timeout: 7 } }, []],
  [{ mcp: { timeout: { startup: 7 } } }, { mcp: {} }, ["unsupported mcp.timeout"]],
  [{ mcp: { timeout: local, servers: remote } }, {}, []],
  [
    {
      mcp: {
        a: local,
        servers: { a: remote, b: { enabled: false }, c: { ...local, disabled: true }, d: { type: "x" } }
      }
    },
    { mcp: { a: local, b: { enabled: false }, c: { ...local, enabled: false } } },
    ["conflict mcp.servers.a", "invalid mcp.servers.d"]
  ],
  [
    { mcp: { a: { ...remote, oauth: { client_id: "i" }, timeout: { execution: 9 }, codemode: true } } },
    { mcp: { a: { ...remote, oauth: { clientId: "i" }, timeout: 9, enabled: true } } },
    ["unsupported mcp.a.codemode"]
  ],
  [
    { mcp: { a: { ...local, disabled: true, timeout: 9 }, b: { disabled: true } } },
    { mcp: { a: { ...local, enabled: false, timeout: 9 }, b: { enabled: false } } },
    []
  ],
  // The forms that the servers' own READMEs show.
  [
    {
      mcp: {
        a: { command: "npx", args: ["文献"] },
        b: { ...local, env: { K: "1" } },
        servers: { c: { command: "c" } }
      },
      mcpServers: {
        a: { command: "other" },
        d: {
          type: "stdio",
          command: "uvx",
          args: ["d"],
          env: { K: "1" },
          disabled: true,
          timeout: 60,
          alwaysAllow: []
        },
        e: { type: "http", url: "https://e.test", headers: { K: "1" } },
        timeout: { url: "https://f.test", timeout: 5000 }
      },
      servers: { g: { type: "http", serverUrl: "https://g.test" } }
    },
    {
      mcp: {
        a: { type: "local", command: ["npx", "文献"] },
        b: { ...local, environment: { K: "1" } },
        c: { type: "local", command: ["c"], enabled: true },
        d: { type: "local", command: ["uvx", "d"], environment: { K: "1" }, timeout: 60_000, enabled: false },
        e: { type: "remote", url: "https://e.test", headers: { K: "1" } },
        timeout: { type: "remote", url: "https://f.test", timeout: 5000 },
        g: { type: "remote", url: "https://g.test" }
      },
      mcpServers: undefined,
      servers: undefined
    },
    []
  ],
  [
    { lsp: { own: { command: ["x"] }, pyright: { command: ["x"] }, bad: 1 } },
    { lsp: { pyright: { command: ["x"] }, bad: 1 } },
    ["unsupported lsp.own"]
  ]
])("lowers %j", ([input, changes, reported]) =>
  Effect.gen(function* () {
    const before = structuredClone(input)
    const { value, diagnostics } = yield* lower(input)
    assert.deepStrictEqual(value, withoutAbsent({ ...before, ...changes }))
    assert.deepStrictEqual(
      diagnostics.map(({ kind, path }) => `${kind} ${path.join(".")}`),
      reported
    )
    assert.deepStrictEqual(input, before)
  })
)

it.effect("refuses permission rules that can't be converted, and names all of them", () =>
  Effect.gen(function* () {
    const { data } = yield* Effect.flip(
      lower({ mode: { 写: { permissions: [] } }, permissions: [], agents: { a: {} } })
    )
    assert.deepStrictEqual(
      data.issues?.map(({ path }) => path),
      [["permissions"], ["mode", "写", "permissions"]]
    )
  })
)
