/*
 * Checks the front matter parser on plain strings, the loaders of agents, modes and commands on
 * temporary folders, and the template functions on one sample text. Cases that touch the disk
 * build a folder with `folderWith`, run the loaders with the `FSUtil` layer, and compare both
 * `entries` and `leftOut`. A bad file normally lands in `leftOut` with its path, while one that
 * restricts a built-in agent makes the whole load fail. The permission cases go one step further
 * and evaluate the resulting rules.
 */
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { defaultRules } from "#server/config/agent/built-in.ts"
import { loadAgentMarkdown, loadCommandMarkdown, loadMode } from "#server/config/markdown/definition.ts"
import { parseFrontmatter } from "#server/config/markdown/front-matter.ts"
import { files, hints, splitShell } from "#server/config/markdown/template.ts"
import { evaluate, fromConfig } from "#server/config/permission/rule.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { folderWith } from "#test/tool.ts"

const provided = Effect.provide(FSUtil.layer)

// Each row holds the text, the expected data and the remaining content. In the third, `a` is
// invalid YAML and becomes a literal block, `b` keeps its indented line because entries split only
// before unindented lines, and `d` is dropped for having no value. The "$&" would be altered if
// the repair used it as a replacement pattern. "---js" is no opening line, so that text comes back
// whole.
it.effect.each<[string, object, string]>([
  ["text\n---\na: 1\n---\n", {}, "text\n---\na: 1\n---\n"],
  ["---\n---\nB", {}, "B"],
  [
    "---\r\na: Use when: $& is asked\r\nb:\r\n  c: 1\r\nd:\r\n---\r\n\r\nB",
    { a: "Use when: $& is asked", b: { c: 1 } },
    "\r\nB"
  ],
  [
    "---\na: x: y\nargument-hint: [章节] [样式]\nb: {c: 1}\nd: 'e: f'\nlist:\n- 1\n---",
    { a: "x: y", "argument-hint": "[章节] [样式]", b: { c: 1 }, d: "e: f", list: [1] },
    ""
  ],
  ["---js\n{ a: process.exit(1) }\n---\n", {}, "---js\n{ a: process.exit(1) }\n---\n"]
])("reads %j", ([text, data, content]) =>
  Effect.map(parseFrontmatter(text), (read) => assert.deepStrictEqual<unknown>(read, { data, content }))
)

/**
 * About 989,000 characters, far above the limit of 32,768. The length is checked before the YAML
 * parser is loaded, so this case ends quickly.
 */
const tooLong = `---\n${Array.from({ length: 1e5 }, (_, index) => `k${index}: v\n`).join("")}---\n`

// `Effect.flip` turns the expected error into the result, so a text that parses fails the test.
// The open quote stays an error because `toLiteralBlock` leaves values that start with a quote as
// they are.
it.effect.each(["---\na: 'b: c\n---\n", "---\n- a\n---\n", "---\nedit: deny\nB", tooLong])("refuses %.30j", (text) =>
  Effect.flip(parseFrontmatter(text))
)

it.live("finds agents, modes and commands by their folders", () =>
  Effect.gen(function* () {
    // The files vary in encoding (a byte order mark, GB18030), in folder name ("agent" and
    // "agents") and in depth. `parseFrontmatter` would repair "mode: [" to the text "[", so
    // broken.md has to be refused for its value, not for its YAML.
    const folder = folderWith({
      "agents/review/deep.md": "\uFEFF---\nmaxSteps: 3\ntone: dry\nprompt: lost\n---\n\nDeep\n",
      "agent/a.md": encodeGb18030("---\nname: 审稿\n---\n只读"),
      "agents/broken.md": "---\nmode: [\n---\ntools: none",
      "modes/m.md": "---\nmode: subagent\n---\n",
      "modes/bad.md": "---\nsteps: 0\n---\n",
      "modes/sub/x.md": "Too deep",
      "commands/论文/cite.md": "---\nsubtask: true\nother: 1\n---\nCite $1\n"
    })
    const { entries: agents, leftOut } = yield* loadAgentMarkdown(folder)
    // Accepts no further keys, so broken.md must be absent. The second agent goes by its `name`
    // setting instead of its file name.
    assert.hasAllKeys(agents, ["review/deep", "审稿"])
    // The prompt comes from the body even though the settings contain `prompt`, `maxSteps` arrives
    // as `steps`, and the unknown `tone` moves to `options`.
    assert.containSubset(agents, {
      "review/deep": { prompt: "Deep", steps: 3, options: { tone: "dry" } },
      审稿: { prompt: "只读" }
    })
    const modes = yield* loadMode(folder)
    // A file in "modes" becomes a primary agent even if it says "subagent", and the nested
    // sub/x.md is not picked up.
    assert.deepStrictEqual(modes.entries, {
      m: { name: "m", mode: "primary", prompt: "", options: {}, permission: {} }
    })
    const problems = [...leftOut, ...modes.leftOut].map(({ data }) => data)
    assert.containSubset(problems, [
      { path: join(folder, "agents/broken.md") },
      { path: join(folder, "modes/bad.md"), issues: [{ path: ["steps"] }] }
    ])
    const commands = yield* loadCommandMarkdown(folder)
    assert.deepStrictEqual(commands.entries, { "论文/cite": { subtask: true, template: "Cite $1" } })
  }).pipe(provided)
)

// The expected words are the actions for read, bash, edit and lab_find, in this order. A tool list
// denies bash and edit if they are missing from it, but lab_find stays at "ask". In the third row,
// "permission: allow" raises lab_find yet doesn't lift those denials. "Bash(rm *)" in
// `disallowedTools` denies bash even for the input "a".
it.live.each([
  ["tools: Read, mcp__lab__find,\nmodel: sonnet\ncolor: blue\nemoji: 🔍", "allow deny deny ask"],
  ['tools: ["Bash", "MultiEdit"]\npermission: { bash: ask, edit: deny }', "deny ask deny ask"],
  ["tools: [Read]\npermission: allow", "allow deny deny allow"],
  ["disallowedTools: Write, Bash(rm *)\nmodel: lab/m1", "allow deny deny ask"],
  ['tools: "*"\ncolor: "#00ff00"', "allow ask allow ask"]
] as const)("understands an agent that was written for other programs: %j", ([settings, expected]) =>
  Effect.gen(function* () {
    const folder = folderWith({ "agents/a.md": `---\nname: 审稿\n${settings}\n---\n只读` })
    const { entries, leftOut } = yield* loadAgentMarkdown(folder)
    // The defaults equal the valid values in the table, so "sonnet" and "blue" pass only if the
    // loader drops them, while "lab/m1" and "#00ff00" must survive.
    const { permission = {}, options, color = "#00ff00", model = "lab/m1" } = entries["审稿"]!
    assert.deepStrictEqual([leftOut, options, color, model], [[], {}, "#00ff00", "lab/m1"])
    // The agent's rules come last because the last rule that fits decides.
    const rules = [...defaultRules, ...fromConfig(permission)]
    const actions = ["read", "bash", "edit", "lab_find"].map((name) => evaluate(name, "a", rules).action)
    assert.strictEqual(actions.join(" "), expected)
  }).pipe(provided)
)

// The third row has a full-width colon after "permission", which `toLiteralBlock` doesn't
// recognize as the end of a key. A bad temperature leaves out even build.md, in contrast to the
// bad permission in the next test.
it.live.each([
  ["agents/审稿.md", "permission:\n  edit: denny"],
  ["agents/审稿.md", "permissions: []"],
  ["agents/审稿.md", "description: 只读\npermission：\n  edit: deny"],
  ["agents/审稿.md", "tools: Read, Bash(git *)"],
  ["agents/build.md", "temperature: warm"],
  ["commands/a.md", "subtask: 1"]
] as const)("leaves out %s with %j, and says why", ([name, settings]) =>
  Effect.gen(function* () {
    const folder = folderWith({ [name]: `---\n${settings}\n---\n` })
    const found = yield* Effect.all([loadAgentMarkdown(folder), loadCommandMarkdown(folder)])
    assert.deepStrictEqual(
      found.flatMap(({ entries }) => Object.keys(entries)),
      []
    )
    assert.deepStrictEqual(
      found.flatMap(({ leftOut }) => leftOut.map(({ data }) => data.path)),
      [join(folder, name)]
    )
  }).pipe(provided)
)

// Leaving out such a file would let the built-in agent run without its restriction. The second row
// shows that the `name` setting counts, not the file name, and that it is still found beside a
// broken `tools` entry.
it.live.each([
  ["agents/build.md", "permission:\n  edit: denny"],
  ["agents/审稿.md", "name: build\ntools: [Read"],
  ["modes/plan.md", "steps: 0"]
] as const)("refuses to work without %s, which restricts a built-in agent: %j", ([name, settings]) =>
  Effect.gen(function* () {
    const folder = folderWith({ [name]: `---\n${settings}\n---\n` })
    const { data } = yield* Effect.flip(Effect.all([loadAgentMarkdown(folder), loadMode(folder)]))
    assert.strictEqual(data.path, join(folder, name))
  }).pipe(provided)
)

it("finds the placeholders and file references of a template", () => {
  // The address and the name in backticks are no references, since "@" follows a word character or
  // a backtick there. The full stop after "a.md" isn't part of the name, because a dot must be
  // followed by more of it.
  const template = "See @docs/引言.md, @../a.md. ann@lab.test `@code` !`git status` $2 $10 $1 $2 $ARGUMENTS"
  assert.deepStrictEqual(
    files(template).map(([, name]) => name),
    ["docs/引言.md", "../a.md"]
  )
  assert.deepStrictEqual(
    splitShell(template).flatMap(({ command = [] }) => command),
    ["git status"]
  )
  // Sorted as text, so "$10" precedes "$2", and the repeated "$2" appears once.
  assert.deepStrictEqual(hints(template), ["$1", "$10", "$2", "$ARGUMENTS"])
})
