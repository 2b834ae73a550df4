import { assert, it } from "vitest"
import { parseJsonc } from "#server/config/text/jsonc.ts"
import { withhold, withholdText } from "#server/config/trust/withhold.ts"

const local = { type: "local", command: ["node", "server.js"] }
const native = (effect: string, action = "bash", resource = "*") => ({ action, resource, effect })

it.each<[held: readonly string[], written: object, kept: object]>([
  [
    [],
    { model: "a/b", username: "安", share: "disabled", lsp: false },
    { model: "a/b", username: "安", share: "disabled", lsp: false }
  ],
  [["plugin ./a.js", "plugin b", "plugin c"], { plugin: ["./a.js", ["b", {}]], plugins: [{ package: "c" }] }, {}],
  [["mcp node server.js"], { mcp: { a: local, b: { enabled: false } } }, { mcp: { b: { enabled: false } } }],
  [
    ["mcp https://a.test"],
    {
      mcp: { timeout: { request: 1 }, servers: { a: { type: "remote", url: "https://a.test" }, b: { disabled: true } } }
    },
    { mcp: { timeout: { request: 1 }, servers: { b: { disabled: true } } } }
  ],
  [["mcp a"], { mcp: { a: { enabled: true } } }, { mcp: {} }],
  [
    ["provider lab https://lab.test", "provider b"],
    { provider: { lab: { options: { baseURL: "https://lab.test" } } }, providers: { b: {} } },
    { provider: {}, providers: {} }
  ],
  [
    ["shell /bin/x", "share auto", "share https://s.test", "lsp true", "formatter gofmt -w"],
    {
      shell: "/bin/x",
      share: "auto",
      enterprise: { url: "https://s.test" },
      lsp: true,
      formatter: { a: { command: ["gofmt", "-w"] } }
    },
    {}
  ],
  [["lsp {}", 'formatter {"a":{"disabled":true}}'], { lsp: {}, formatter: { a: { disabled: true } } }, {}],
  [["undo snapshot: false", "undo snapshot: false"], { snapshot: false, snapshots: false }, {}],
  [["provider a, b"], { enabled_providers: ["a", "b"], disabled_providers: ["c"] }, { disabled_providers: ["c"] }],
  [["permission *: allow"], { permission: "allow" }, {}],
  [
    ["permission bash git *: allow", "permission edit: allow"],
    { permission: { bash: { "rm *": "deny", "git *": "allow" }, edit: "allow", webfetch: "ask" } },
    { permission: { bash: { "rm *": "deny" }, webfetch: "ask" } }
  ],
  [
    ["permission 审稿 read: allow"],
    { agent: { 审稿: { prompt: "只读", tools: { "*": false, read: true } } } },
    { agent: { 审稿: { prompt: "只读", permission: { "*": "deny", read: "ask" } } } }
  ],
  [
    ["permission bash *: allow", "permission x bash *: allow"],
    {
      permissions: [native("deny", "edit"), native("allow")],
      agents: { x: { permissions: [native("ask", "*"), native("allow")] } }
    },
    { permissions: [native("deny", "edit")], agents: { x: { permissions: [native("ask", "*"), native("ask")] } } }
  ],
  [
    ["command touch a", "file ~/.ssh/id", "file ../b"],
    { command: { init: { template: "看 !`touch a` @~/.ssh/id @../b @论文.md @$1" } } },
    {
      command: {
        init: { template: "看 (not run, as the user has not agreed to it: “touch a”) @~/.ssh/id @../b @论文.md @$1" }
      }
    }
  ],
  [
    ["file ~/a.md", "address https://a.test/x.md", "file C:\\a.md"],
    { instructions: ["规则.md", "~/a.md", "https://a.test/x.md", "C:\\a.md"] },
    { instructions: ["规则.md"] }
  ],
  [
    ["file ../a", "address https://a.test", "address b/c", "address https://r.test"],
    {
      skills: { paths: ["./技能", "../a"], urls: ["https://a.test"] },
      references: { b: "b/c", d: "./d", r: { repository: "https://r.test" } }
    },
    { skills: { paths: ["./技能"], urls: [] }, references: { d: "./d" } }
  ],
  // The parser creates a prototype from this member, and careless code would read its members.
  [
    [],
    parseJsonc('{"mcp": {"a": {"enabled": false, "__proto__": {"type": "local", "command": ["x"]}}}}').value as object,
    { mcp: { a: { enabled: false } } }
  ]
])("withholds %j", (held, written, kept) => {
  const found = withhold(written)
  assert.deepStrictEqual<object>(found.kept, kept)
  assert.deepStrictEqual(
    found.held.map(({ kind, detail }) => `${kind} ${detail}`),
    held
  )
})

it("removes settings with placeholders, and asks where one could have been a denial", () => {
  const settings = {
    model: "{env:MODEL}",
    username: "安",
    instructions: ["a.md", "{file:~/key}"],
    permission: { bash: "{env:RULE}" },
    command: { a: { template: "{file:a.md}" } }
  }
  const { kept, held } = withholdText(settings)
  assert.deepStrictEqual(kept, { username: "安", instructions: ["a.md"], permission: { bash: "ask" }, command: {} })
  const found = ["{env:MODEL}", "{file:~/key}", "{env:RULE}", "{file:a.md}"]
  assert.deepStrictEqual(
    held.map(({ detail }) => detail),
    found
  )
})
