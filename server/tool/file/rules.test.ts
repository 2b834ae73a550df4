/*
 * Checks the rules for files at three levels: how patterns are matched, what whole tool calls
 * answer, and which questions `askToReadFiles` asks. For the tool calls, a scripted model makes
 * the calls, a started server runs them under the given permission, and the results are compared
 * with what the model should be told.
 */
import { join, resolve } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { defaultRules } from "#server/config/agent/built-in.ts"
import { evaluateFile, fromConfig } from "#server/config/permission/rule.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { askToReadFiles } from "#server/tool/file/rules.ts"
import type { ToolAsk, ToolContext } from "#server/tool/tool.ts"
import { instanceIn } from "#test/instance.ts"
import { startServer, toolResultText, toolStates } from "#test/server.ts"
import { createLink } from "#test/skip.ts"
import { startModel } from "#test/stand-in/model.ts"
import { folderWith } from "#test/tool.ts"

const root = resolve("/drafts/paper")

// Patterns may be absolute or relative to the root, and the last rule that matches decides: in the
// third row the folder is denied, but the later rule for a.tex allows it. In the last row
// "*draft*" must not hit a.tex just because the project lies below /drafts.
it.each([
  [{ [`${root}/raw/*`]: "deny" }, "raw/d.csv", "deny"],
  [{ "*/raw/*": "deny" }, "raw/d.csv", "deny"],
  [{ [resolve("/drafts/*")]: "deny", "a.tex": "allow" }, "a.tex", "allow"],
  [{ "*": "deny", [`${root}/*`]: "allow" }, "a.tex", "allow"],
  [{ "*": "deny", "章/*": "allow" }, "章/a.tex", "allow"],
  [{ "*": "allow", "*draft*": "deny" }, "a.tex", "allow"]
] as const)("with the rules %j, editing %s is: %s", (edit, name, action) => {
  assert.strictEqual(evaluateFile("edit", name, { root }, fromConfig({ edit })).action, action)
})

it.live("tools answer the same whatever a denied file contains, and whether or not it exists", () =>
  Effect.gen(function* () {
    const project = folderWith({
      "secret/key-2026.txt": "token abc\n".repeat(200),
      "secret/2025/old.txt": "",
      "blind.md": "pin 12\n",
      "open.txt": "token abc\n"
    })
    // No rule names "door", so calls through it show that the rules apply to the folder that the
    // link leads to.
    createLink("secret", join(project, "door"))
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, project })
    const denied = /^The user has specified a rule/
    const open = join(project, "open.txt")
    // The calls vary what must not show. The folder 2025 exists and 2024 doesn't, "token(" is no
    // valid regular expression, and "pin 13" and "token abd" occur in no file. A search or listing
    // that isn't refused has to leave the denied files out, so the folder "secret" looks empty.
    const calls: readonly (readonly [tool: string, args: object, told: string | RegExp])[] = [
      ["grep", { pattern: "token abc" }, `Found 1 matches\n${open}:\n  Line 1: token abc`],
      ["grep", { pattern: "token abc", path: "door", include: "*.txt" }, "No files found"],
      ["grep", { pattern: "token abd", path: "secret/key-2026.txt" }, denied],
      ["grep", { pattern: "token", path: "secret/2025" }, denied],
      ["grep", { pattern: "token", path: "secret/2024" }, denied],
      ["grep", { pattern: "token(", path: "secret/2025" }, denied],
      ["grep", { pattern: "token(", path: "secret/2024" }, denied],
      ["edit", { filePath: "blind.md", oldString: "pin 13", newString: "" }, denied],
      ["glob", { pattern: "*.txt" }, open],
      ["read", { filePath: "secret" }, "The folder is empty."],
      ["read", { filePath: "secret/key" }, denied],
      ["read", { filePath: "door/key" }, denied],
      ["edit", { filePath: "secret/key-2026.txt", oldString: "token abd", newString: "" }, denied],
      ["write", { filePath: "raw/d.csv", content: "" }, denied]
    ]
    model.say(
      calls.map(([call, args]) => ({ call, with: args })),
      "Done."
    )
    // Only reading is denied for blind.md. Its edit has to be refused all the same, since an error
    // about text that doesn't fit would tell what the file contains.
    const permission = fromConfig({
      read: { "secret/*": "deny", "blind.md": "deny" },
      edit: { "secret/*": "deny", [`${project}/raw/*`]: "deny" }
    })
    const states = yield* toolStates(server, { permission })
    // Results are matched to calls by position. Strings must be equal in full, so that a hint
    // added to an answer fails the test.
    for (const [index, [, args, expected]] of calls.entries()) {
      const message = toolResultText(states[index])
      if (typeof expected === "string") assert.strictEqual(message, expected, JSON.stringify(args))
      else assert.match(message, expected, JSON.stringify(args))
    }
  })
)

it.live("a patch can't rename a file that must not be read", () =>
  Effect.gen(function* () {
    const project = folderWith({ "secret/key.txt": "token abc\n" })
    const model = yield* startModel
    const provider = {
      gpt: {
        npm: "@ai-sdk/openai-compatible",
        options: { baseURL: model.url, apiKey: "none" },
        models: { "gpt-5": {} }
      }
    }
    const server = yield* startServer({ model: model.url, project, config: { model: "gpt/gpt-5", provider } })
    const patchText = "*** Begin Patch\n*** Update File: secret/key.txt\n*** Move to: key.txt\n*** End Patch"
    model.say({ call: "apply_patch", with: { patchText } }, "Done.")
    const [state] = yield* toolStates(server, { permission: fromConfig({ read: { "secret/*": "deny" } }) })
    assert.match(toolResultText(state), /^The user has specified a rule/)
  })
)

it.effect("a plugin's tool that reads a folder asks for all that lies below it, and again for files with keys", () =>
  Effect.gen(function* () {
    const folder = folderWith({ "项目/a.txt": "", "项目/密码.txt": "", "b.txt": "", "另一篇/c.txt": "" })
    const asks: ToolAsk[] = []
    const context = { rules: defaultRules, ask: (ask: ToolAsk) => Effect.sync(() => void asks.push(ask)) }
    const allowed = new Set<string>()
    const names = ["项目/a.txt", "项目/密码.txt", "b.txt", "另一篇/c.txt"]
    // The instance runs in a subfolder, so the folder itself and two of the four files lie outside
    // the project.
    const instance = instanceIn(join(folder, "项目"), yield* Effect.scope)
    // Both rounds share `allowed`. The first asks for the folder; the second names the files below
    // it and must not ask for the folder again.
    for (const paths of [[folder], names.map((name) => join(folder, name))])
      yield* askToReadFiles(context as unknown as ToolContext, paths, allowed).pipe(
        Effect.provideService(InstanceRef, instance)
      )
    // Of the four files, only the one whose name suggests passwords leads to a question of its
    // own, with a pattern relative to the project.
    assert.deepStrictEqual(
      asks.map(({ permission, patterns, always }) => ({ permission, patterns, always })),
      [
        { permission: "external_directory", patterns: [join(folder, "*")], always: [] },
        { permission: "read", patterns: ["密码.txt"], always: ["密码.txt"] }
      ]
    )
  })
)
