import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { loadAgentMarkdown, loadCommandMarkdown, loadMode } from "#server/config/markdown/definition.ts"
import { parseFrontmatter } from "#server/config/markdown/front-matter.ts"
import { files, hints, shell } from "#server/config/markdown/template.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { folderWith } from "#test/tool.ts"

const provided = Effect.provide(FSUtil.layer)

it.effect.each<[string, object, string]>([
  ["text\n---\na: 1\n---\n", {}, "text\n---\na: 1\n---\n"],
  ["---\n---\nB", {}, "B"],
  [
    "---\r\na: Use when: $& is asked\r\nb:\r\n  c: 1\r\nd:\r\n---\r\n\r\nB",
    { a: "Use when: $& is asked", b: { c: 1 } },
    "\r\nB"
  ],
  ["---\na: x: y\nb: {c: 1}\nd: 'e: f'\n---", { a: "x: y", b: "{c: 1}", d: "e: f" }, ""],
  ["---js\n{ a: process.exit(1) }\n---\n", {}, "---js\n{ a: process.exit(1) }\n---\n"]
])("reads %j", ([text, data, content]) =>
  Effect.map(parseFrontmatter(text), (read) => assert.deepStrictEqual<unknown>(read, { data, content }))
)

const tooLong = `---\n${Array.from({ length: 1e5 }, (_, index) => `k${index}: v\n`).join("")}---\n`

it.effect.each(["---\nuse-when: a: b\n---\n", "---\n- a\n---\n", "---\nedit: deny\nB", tooLong])(
  "refuses %.30j",
  (text) => Effect.flip(parseFrontmatter(text))
)

it.live("finds agents, modes and commands by their folders", () =>
  Effect.gen(function* () {
    const folder = folderWith({
      "agents/review/deep.md": "\uFEFF---\nmaxSteps: 3\ntone: dry\nprompt: lost\n---\n\nDeep\n",
      "agent/a.md": encodeGb18030("---\nname: 审稿\n---\n只读"),
      "agents/broken.md": "---\nmode: [\n---\ntools: none",
      "modes/m.md": "---\nmode: subagent\n---\n",
      "modes/bad.md": "---\nsteps: 0\n---\n",
      "modes/sub/x.md": "Too deep",
      "commands/论文/cite.md": "---\nsubtask: true\nother: 1\n---\nCite $1\n"
    })
    const agents = yield* loadAgentMarkdown(folder)
    assert.hasAllKeys(agents, ["review/deep", "审稿"])
    assert.containSubset(agents, {
      "review/deep": { prompt: "Deep", steps: 3, options: { tone: "dry" } },
      审稿: { prompt: "只读" }
    })
    assert.deepStrictEqual(yield* loadMode(folder), {
      m: { name: "m", mode: "primary", prompt: "", options: {}, permission: {} }
    })
    assert.deepStrictEqual(yield* loadCommandMarkdown(folder), { "论文/cite": { subtask: true, template: "Cite $1" } })
  }).pipe(provided)
)

it.live.each([
  ["agents/a.md", "permission:\n  edit: denny"],
  ["agents/a.md", "permissions: []"],
  ["agents/审稿.md", "description: 只读\npermission：\n  edit: deny"],
  ["modes/a.md", "steps: 0\ntools: { edit: false }"],
  ["commands/a.md", "subtask: 1"]
] as const)("reports %s with %j", ([name, settings]) =>
  Effect.gen(function* () {
    const folder = folderWith({ [name]: `---\n${settings}\n---\n` })
    const { data } = yield* Effect.flip(
      Effect.all([loadAgentMarkdown(folder), loadMode(folder), loadCommandMarkdown(folder)])
    )
    assert.strictEqual(data.path, join(folder, name))
  }).pipe(provided)
)

it("finds the placeholders and file references of a template", () => {
  const template = "See @docs/引言.md, @../a.md. ann@lab.test `@code` !`git status` $2 $10 $1 $2 $ARGUMENTS"
  assert.deepStrictEqual(
    files(template).map(([, name]) => name),
    ["docs/引言.md", "../a.md"]
  )
  assert.deepStrictEqual(
    shell(template).map(([, line]) => line),
    ["git status"]
  )
  assert.deepStrictEqual(hints(template), ["$1", "$10", "$2", "$ARGUMENTS"])
})
