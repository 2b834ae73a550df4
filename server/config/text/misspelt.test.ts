import { assert, it } from "vitest"
import { misspeltIn } from "#server/config/text/misspelt.ts"

it.each<[object, readonly string[]]>([
  [{ permision: { edit: "deny" } }, ["permision: permission"]],
  [
    { premission: {}, smallModel: "a", mcpServer: {} },
    ["premission: permission", "smallModel: small_model", "mcpServer: mcpServers"]
  ],
  [{ permission: { wirte: "deny", Bash: { "git *": "allow" } } }, ["permission.wirte: write", "permission.Bash: bash"]],
  [
    { agent: { 审稿: { permisson: {}, permission: { webfech: "deny" } } } },
    ["agent.审稿.permisson: permission", "agent.审稿.permission.webfech: webfetch"]
  ],
  // Settings of other programs, tools of the user and of MCP servers, and settings of the model.
  [{ theme: "dark", keybinds: {}, tui: {}, hooks: {}, models: [] }, []],
  [
    {
      permission: {
        "*": "ask",
        writer: "deny",
        spell: "ask",
        ask: "deny",
        Write: "deny",
        notes_read: "deny",
        "quorvel_*": "deny"
      }
    },
    []
  ],
  [{ agent: { a: { top_k: 5, reasoningEffort: "high" } } }, []]
])("finds misspelt names in %j", (settings, expected) => {
  const issues = misspeltIn("a.json", settings).flatMap(({ data }) => data.issues ?? [])
  const found = issues.map(({ path, message }) => `${path.join(".")}: ${/"(.*)"/.exec(message)?.[1]}`)
  assert.sameMembers(found, [...expected])
})
