/*
 * Runs the real edit, write and patch tools on a temporary folder and compares what is on disk,
 * what was asked and which events were published. `project` builds the folder and provides the
 * tools with the real file mutation layer, in which formatters, language servers and the event
 * bridge are mocked. The `ask` callback is the main lever: it runs after a tool has planned its
 * change and before it writes, so a test can refuse there, hold the call back, or alter the disk
 * as another program would. Failures are read through `messageOf`, and tests of failures also
 * check that the disk is as it was.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync
} from "node:fs"
import { delimiter, join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Layer, PlatformError } from "effect"
import { vi } from "vitest"
import { defaultRules } from "#server/config/agent/built-in.ts"
import { PermissionRejectedError } from "#server/config/permission/error.ts"
import type { Diagnostics } from "#server/lsp/diagnostic.ts"
import { Formatters } from "#server/lsp/formatter/formatter.ts"
import { LSP } from "#server/lsp/lsp.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { EditTool } from "#server/tool/edit/edit.ts"
import { FileMutation } from "#server/tool/file/mutation.ts"
import { ApplyPatchTool } from "#server/tool/patch/patch.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import { WriteTool } from "#server/tool/write.ts"
import { createLink } from "#test/skip.ts"
import { callTool, folderWith, noConversation } from "#test/tool.ts"

type Asked = Parameters<ToolContext["ask"]>[0]

/** Creates a project folder, and functions that call the tools in it. */
function project(
  files: Readonly<Record<string, string | Uint8Array>>,
  own: {
    /**
     * Acts as the formatter. It may rewrite the file itself, and returns whether it did; without
     * it, the mock answers false.
     */
    readonly format?: (path: string) => boolean
    /**
     * Only an explicit false makes the change of a file fail, so a project without this function
     * can write everything.
     */
    readonly writable?: (path: string) => boolean
    /** Called before each change to a file. */
    readonly meanwhile?: (path: string) => void
    /**
     * Called at each query, not when the project is created, so it may use the `path` that
     * `project` returns.
     */
    readonly diagnostics?: () => Diagnostics
  } = {}
) {
  const directory = folderWith(files)
  const path = (name: string) => join(directory, name)
  const events: (readonly unknown[])[] = []

  // The real file system with a single method wrapped. Reads, links and modes thus behave as they
  // do on the disk of the platform.
  const disk = Layer.effect(
    FSUtil,
    Effect.map(FSUtil, (fs) => ({
      ...fs,
      // `Effect.suspend` delays `meanwhile` until the change is run. It then comes directly before
      // the real `replaceUnchanged`, also when the change is tried again, and not at the time when
      // the effect is merely built.
      replaceUnchanged: (...[file, change]: Parameters<typeof fs.replaceUnchanged>) =>
        own.writable?.(file) === false
          ? Effect.fail(PlatformError.systemError({ _tag: "Unknown", module: "FileSystem", method: "writeFile" }))
          : Effect.suspend(() => (own.meanwhile?.(file), fs.replaceUnchanged(file, change)))
    }))
  ).pipe(Layer.provide(FSUtil.layer))
  const mutation = FileMutation.layer.pipe(
    Layer.provide([
      disk,
      noConversation,
      Layer.mock(Formatters, { file: (file) => Effect.sync(() => own.format?.(file) ?? false) }),
      Layer.mock(LSP, {
        touchFile: () => Effect.void,
        diagnostics: () => Effect.sync(() => own.diagnostics?.() ?? {})
      }),
      Layer.mock(EventV2Bridge, {
        publish: (definition, data) =>
          Effect.sync(() => {
            // Flattens an event to its type followed by the values of its data in their own order,
            // such as `["file.watcher.updated", path, "change"]`. Tests can then compare plain
            // arrays.
            events.push([definition.type, ...Object.values(data as object)])
            return { id: "evt_1", type: definition.type, data }
          })
      })
    ])
  )

  const tools = { edit: EditTool, write: WriteTool, patch: ApplyPatchTool }
  // Calls a tool with the project as its directory. The configured instruction file `docs/规范.md`
  // matters for the test of protected files below. `ask` is left out of the context if it isn't
  // given, since a key with the value undefined could hide a default.
  const call = (name: keyof typeof tools, args: unknown, ask?: ToolContext["ask"]) =>
    callTool(Effect.provide(tools[name], mutation), args, {
      directory,
      context: { extra: { instructions: ["docs/规范.md"] }, rules: defaultRules, ...(ask && { ask }) }
    })

  return { path, call, events, read: (name: string) => readFileSync(path(name), "utf8") }
}

/**
 * An argument may hold several lines, because all are joined by line feeds in the end. Without
 * arguments, the result is a patch with a beginning and an end but no file.
 */
const patchOf = (...lines: readonly string[]) => ({
  patchText: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n")
})

/** Gives "a.txt" a second name. On Windows, it has one already, because upper and lower case are the same. */
function secondName(path: (name: string) => string) {
  if (process.platform === "win32") return "A.TXT"
  createLink("a.txt", path("link.txt"))
  return "link.txt"
}

/**
 * Gives the text of the defects with which a call ends, and fails the test if the call succeeds. A
 * reason that is no defect turns into "false", so a match on a message also shows that the tool
 * raised it as a defect.
 */
const messageOf = <A>(call: Effect.Effect<A, unknown>) =>
  Effect.map(Effect.exit(call), (exit) => {
    assert.isTrue(Exit.isFailure(exit), "the call should fail")
    return String(Exit.isFailure(exit) && exit.cause.reasons.map((reason) => "defect" in reason && reason.defect))
  })

it.live("resolves ~ to the home directory, and creates no folder with this name", () =>
  Effect.gen(function* () {
    // The three calls build on each other: the file that is written is then edited, and then moved
    // by a patch that has no hunk. Each tool has to resolve `~` by itself for the last name to
    // exist.
    const { call, path } = project({})
    const { asks } = yield* call("write", { filePath: "~/草稿/一.md", content: "一\n" })
    yield* call("edit", { filePath: "~/草稿/一.md", oldString: "一", newString: "二" })
    yield* call("patch", patchOf("*** Update File: ~/草稿/一.md", "*** Move to: ~/草稿/二.md"))
    assert.strictEqual(readFileSync(join(Path.home, "草稿/二.md"), "utf8"), "二\n")
    // The home directory lies outside the project, so this request comes before the others.
    assert.strictEqual(asks[0]?.permission, "external_directory")
    assert.isFalse(existsSync(path("~")))
  })
)

it.live("asks to read a file that it moves, since the new name may be free to read", () =>
  Effect.gen(function* () {
    const { call } = project({ ".env": "KEY=1\n", "a.md": "一\n" })
    const { asks } = yield* call(
      "patch",
      patchOf("*** Update File: .env", "*** Move to: 笔记.txt", "*** Delete File: a.md")
    )
    // The order counts: reading is asked first, then one edit request covers the whole patch, with
    // the old and the new name of the moved file. Deleting `a.md` adds no request to read it.
    const names = asks.map(({ permission, patterns }) => [permission, ...patterns])
    assert.deepStrictEqual(names, [
      ["read", ".env"],
      ["edit", ".env", "笔记.txt", "a.md"]
    ])
  })
)

it.live.each([
  ["edit", { filePath: ".env", oldString: "A=1\nB=2\nKEY=x\nC=3", newString: "A=1\nB=2\nKEY=y\nC=3" }],
  ["patch", patchOf("*** Update File: .env", "@@", "-KEY=x", "+KEY=y")]
] as const)("asks to read a file that the agent has to know for a change: %s", ([name, args]) =>
  Effect.gen(function* () {
    // The edit quotes `KEY=x`, but the file has another value. The surrounding lines still fit, so
    // this is a near miss, for which an error would normally show the present text.
    const { call } = project({ ".env": "A=1\nB=2\nKEY=密\nC=3\n" })
    // Refuses reading only. As the edit request would be granted, the rejection in the message can
    // come from nothing but the read request.
    const refuse = ({ permission }: Asked) =>
      permission === "read" ? Effect.fail(new PermissionRejectedError()) : Effect.void
    // Otherwise, the error would quote the line.
    assert.include(yield* messageOf(call(name, args, refuse)), "The user rejected permission")
  })
)

it.live.each([
  ["write", { filePath: "报告.docx", content: "# 报告\n" }],
  ["write", { filePath: "报告.PDF", content: "# 报告\n" }],
  ["patch", patchOf("*** Update File: 报告.md", "*** Move to: 报告.docx")]
] as const)("refuses to write text to a file of an Office type: %s %j", ([name, args]) =>
  Effect.gen(function* () {
    const { call, path } = project({ "报告.md": "# 报告\n" })
    // The upper-case `.PDF` has to be recognized as well, and the patch has to be judged by the
    // new name, not by the `.md` that it starts from.
    assert.match(yield* messageOf(call(name, args)), /No program could open .*报告\.\w+: /)
    // Shows both that no new file was created and that the refused move left the old name in
    // place.
    assert.deepStrictEqual(readdirSync(path(".")), ["报告.md"])
  })
)

describe("a changed file", () => {
  const gb18030 = Buffer.from([0xd2, 0xbb, 0x0a, 0xb6, 0xfe, 0x0a, 0xc8, 0xfd, 0x0a]) // 一二三, a line each
  // Each pair is a file before and after 二 becomes 贰. For GB18030, the result keeps bytes 0 to 2
  // (一 and its line feed), replaces the two bytes of 二, and goes on with byte 5, the next line
  // feed.
  const formats: Readonly<Record<string, readonly [before: string | Uint8Array, after: string | Uint8Array]>> = {
    "a byte-order mark": ["\uFEFF一\n二\n", "\uFEFF一\n贰\n"],
    "Windows line endings": ["一\r\n二\r\n", "一\r\n贰\r\n"],
    "mixed line endings": ["一\r\n二\n三\r\n", "一\r\n贰\n三\r\n"],
    "the encoding GB18030": [
      gb18030,
      Buffer.concat([gb18030.subarray(0, 3), Buffer.from([0xb7, 0xa1]), gb18030.subarray(5)])
    ]
  }
  for (const [name, [before, after]] of Object.entries(formats)) {
    it.live(`keeps ${name}`, () =>
      Effect.gen(function* () {
        const { call, path } = project({ "论文.txt": before, "other.txt": before })
        yield* call("edit", { filePath: "论文.txt", oldString: "二", newString: "贰" })
        yield* call("patch", patchOf("*** Update File: other.txt", "@@", " 一", "-二", "+贰"))
        // Compares bytes rather than text: decoding could hide a lost byte-order mark or a changed
        // encoding.
        for (const file of ["论文.txt", "other.txt"]) assert.deepEqual(readFileSync(path(file)), Buffer.from(after))
      })
    )
  }

  // The rows hold the file, the quotation, its replacement and the result. In the third one, the
  // added `x` has no line before it and takes the ending of the first old line, LF. `c` had no
  // ending, being the last line; now that `y` follows, it gets the last ending of the file, CR LF.
  it.live.each([
    ["a\r\nb\r\nc\r\nd\n", "a\nb", "a\nx\nb", "a\r\nx\r\nb\r\nc\r\nd\n"],
    ["a\r\nb\nc\r\nd", "a\r\nb\nc", "A\nB\nC\nx", "A\r\nB\nC\r\nx\r\nd"],
    ["a\nb\r\nc", "a\nb\nc", "x\na\nb\nc\ny", "x\na\nb\r\nc\r\ny"],
    ["a\r\nb\nc\r\n", "b\n", "", "a\r\nc\r\n"]
  ])("keeps the line endings of untouched lines in %j", ([before, oldString, newString, after]) =>
    Effect.gen(function* () {
      const { call, read } = project({ "a.txt": before! })
      yield* call("edit", { filePath: "a.txt", oldString, newString })
      assert.strictEqual(read("a.txt"), after)
    })
  )

  it.live("keeps its byte-order mark and line endings when it is overwritten", () =>
    Effect.gen(function* () {
      const { call, read } = project({ "a.txt": "\uFEFF一\r\n二\r\n" })
      // The new content has neither a byte-order mark nor CR LF. Both can only come from the file
      // that is overwritten, which `exists` reports too.
      const { metadata } = yield* call("write", { filePath: "a.txt", content: "三\n四\n" })
      assert.strictEqual(read("a.txt"), "\uFEFF三\r\n四\r\n")
      assert.strictEqual(metadata["exists"], true)
    })
  )

  it.live("is found by a quotation with Windows line endings", () =>
    Effect.gen(function* () {
      const { call, read } = project({ "a.txt": "甲，一\r\n二，乙\r\n" })
      // The quotation starts and ends within a line, so the characters around it have to survive
      // along with the line endings.
      const { metadata } = yield* call("edit", { filePath: "a.txt", oldString: "一\r\n二", newString: "一\r\n贰" })
      assert.strictEqual(read("a.txt"), "甲，一\r\n贰，乙\r\n")
      // The quotation spans two lines, but only the second differs. A count of 2 would mean that
      // the line endings had been compared as a change.
      assert.include(metadata["filediff"], { additions: 1, deletions: 1 })
    })
  )

  it.live("is reported with its own errors and those of five other files", () =>
    Effect.gen(function* () {
      const found = (severity: number) => ({ range: { start: { line: 0, character: 4 } }, severity, message: "no" })
      // Six files with an error each, one more than the report lists: "6" is missing in the
      // expected output.
      const others = Object.fromEntries([..."123456"].map((name) => [name, [found(1)]]))
      // Has to be a function, because `path` exists only once `project` has returned, and
      // `project` needs this as an argument.
      const diagnostics = (): Diagnostics => ({
        ...others,
        warned: [found(2)],
        [path("a.tex")]: Array(22).fill(found(1))
      })
      const { call, path } = project({}, { diagnostics })
      const { output } = yield* call("write", { filePath: "a.tex", content: "" })
      // The written file has 22 errors, of which the report shows 20 and sums up the rest as "...
      // and 2 more".
      const error = "ERROR [1:5] no\n"
      assert.deepEqual(output.split("\n\n"), [
        "Wrote file successfully.",
        ...[..."12345"].map(
          (name) => `LSP errors detected in other files:\n<diagnostics file="${name}">\n${error}</diagnostics>`
        ),
        `LSP errors detected in this file, please fix:\n<diagnostics file="${path("a.tex")}">\n${error.repeat(20)}... and 2 more\n</diagnostics>`
      ])
    })
  )

  it.live("keeps its byte-order mark when a formatter removes it", () =>
    Effect.gen(function* () {
      // Writes the file without its byte-order mark, as a formatter may, and reports by true that
      // it has changed something.
      const format = (path: string) => (writeFileSync(path, "formatted\n"), true)
      const { call, read } = project({ "a.txt": "\uFEFFa\n" }, { format })
      const { metadata } = yield* call("edit", { filePath: "a.txt", oldString: "a", newString: "b" })
      assert.strictEqual(read("a.txt"), "\uFEFFformatted\n")
      // The diff runs from the original text to the formatted one; the `b` in between never
      // appears. Both texts come without the byte-order mark, which would otherwise show up as a
      // change of the first line.
      assert.include(metadata["filediff"], { before: "a\n", after: "formatted\n", additions: 1, deletions: 1 })
    })
  )
})

it.live("shows the diff in the permission request, and writes nothing if it is refused", () =>
  Effect.gen(function* () {
    const { call, path, read, events } = project({ "a.txt": "    one\n    two\n" })
    const requests: Asked[] = []
    // Records the request before it fails, so the test can look at what the user would have seen.
    const refuse = (request: Asked) =>
      Effect.andThen(
        Effect.sync(() => requests.push(request)),
        new PermissionRejectedError()
      )
    const message = yield* messageOf(call("edit", { filePath: "a.txt", oldString: "two", newString: "2" }, refuse))
    assert.include(message, "The user rejected permission")
    assert.strictEqual(read("a.txt"), "    one\n    two\n")
    // The four spaces that both lines share are removed for display: `     one` in the patch
    // becomes ` one`, with the marker of a context line kept. The file itself keeps its
    // indentation, as checked above.
    const diff = `--- ${path("a.txt")}\n+++ ${path("a.txt")}\n@@ -1,2 +1,2 @@\n one\n-two\n+2\n`
    const metadata = { filepath: path("a.txt"), diff }
    // Comparing the whole array also proves that nothing else was asked.
    assert.deepEqual(requests, [{ permission: "edit", patterns: ["a.txt"], always: ["*"], metadata, root: path("") }])
    assert.deepEqual(events, [])
  })
)

describe("a file that changes while the user is asked", () => {
  /** `typed` is what the user writes to the file before answering, `after` the content after the call. */
  const cases = [
    { tool: "edit", typed: "new\none\ntwo\n", after: "new\none\n2\n" },
    { tool: "edit", typed: "one\n two \n", after: "one\n 2 \n" },
    { tool: "edit", typed: "one\ntwo, two\n", error: /Found multiple matches/ },
    { tool: "edit", typed: "one\n", error: /Could not find [^]*a\.txt was changed .* since you read it/ },
    { tool: "patch", typed: "new\none\ntwo\n", after: "new\none\n2\n" },
    { tool: "patch", typed: "one\n", error: /Failed to find [^]*a\.txt was changed .* since you read it/ },
    { tool: "write", typed: "new\none\ntwo\n", error: /changed in the meantime/ }
  ] as const
  // The arguments stay the same in all cases, so that only what the user types decides the
  // outcome. An edit or a patch names a part that can be looked up again in the new text. A write
  // replaces everything and would drop what was typed.
  const args = {
    edit: { filePath: "a.txt", oldString: "two", newString: "2" },
    patch: patchOf("*** Update File: a.txt", "@@", "-two", "+2"),
    write: { filePath: "a.txt", content: "2\n" }
  }
  for (const { tool, typed, ...outcome } of cases) {
    it.live(`${tool}: ${JSON.stringify(typed)}`, () =>
      Effect.gen(function* () {
        const { call, path, read } = project({ "a.txt": "one\ntwo\n" })
        // Passed as `ask`, this runs after the tool has read `one\ntwo\n` and before it writes. It
        // succeeds without a value, which grants the request.
        const type = () => Effect.sync(() => writeFileSync(path("a.txt"), typed))
        if ("after" in outcome) yield* call(tool, args[tool], type)
        else assert.match(yield* messageOf(call(tool, args[tool], type)), outcome.error)
        // After an error, the file must hold exactly what the user typed, not the old text and not
        // a mixture.
        assert.strictEqual(read("a.txt"), "after" in outcome ? outcome.after : typed)
      })
    )
  }

  it.live("keeps words that are only similar to the quoted ones", () =>
    Effect.gen(function* () {
      const { call, path, read } = project({ "a.txt": "A\nthe first result\nB\n" })
      const type = () => Effect.sync(() => writeFileSync(path("a.txt"), "A\nthe best result\nB\n"))
      // The first and the last line still fit and the middle one is similar, which might do for a
      // tolerant search. Accepting it here would replace the word "best", which the user has just
      // typed.
      const edit = { filePath: "a.txt", oldString: "A\nthe first result\nB", newString: "A\nno result\nB" }
      // The message quotes the line as it is now, so the model can correct its quotation.
      assert.match(yield* messageOf(call("edit", edit, type)), /misquotes .*:\nthe best result\n\n/)
      assert.strictEqual(read("a.txt"), "A\nthe best result\nB\n")
    })
  )
})

it.live("a patch is applied to what another program saves while the files are written", () =>
  Effect.gen(function* () {
    // Each attempt to change `b.txt` takes one text from the list and saves it first, so two
    // attempts meet a file that has just changed. The list is then empty, and the next attempt
    // goes through.
    const texts = ["她\n乙\n", "她\n她\n乙\n"]
    const meanwhile = (path: string) => {
      // The second file is saved after the first has been changed, which is taken back then.
      if (path.endsWith("b.txt") && texts.length > 0) writeFileSync(path, texts.shift()!)
    }
    const { call, read } = project({ "a.txt": "甲\n", "b.txt": "甲\n乙\n" }, { meanwhile })
    const patch = patchOf("*** Update File: a.txt\n@@\n-甲\n+一", "*** Update File: b.txt\n@@\n-乙\n+二")
    yield* call("patch", patch)
    // `b.txt` has both lines that were saved in between, and the hunk was applied to the last
    // state. `a.txt` was changed and taken back on the way, but ends up with its change.
    assert.deepStrictEqual([read("a.txt"), read("b.txt")], ["一\n", "她\n她\n二\n"])
  })
)

// The empty name stands for the project folder itself, since `path("")` is its directory.
it.live.each(["", "chapters"])("writes nothing if the folder is moved while the user is asked: %j", (folder) =>
  Effect.gen(function* () {
    const { call, path } = project({ "chapters/a.txt": "a\n" })
    const move = () =>
      Effect.sync(() => {
        renameSync(path(folder), `${path(folder)}-new`)
        // A link to another folder takes the place of the moved one. The old path therefore works
        // again but leads elsewhere, so checking that it exists would not be enough.
        if (folder !== "") createLink(folderWith(), path(folder))
      })
    const write = call("write", { filePath: "chapters/b.txt", content: "b" }, move)
    assert.match(yield* messageOf(write), /moved or renamed/)
    assert.isFalse(existsSync(path("chapters/b.txt")))
  })
)

it.live(
  "needs a separate permission for files that run programs, settings of the server and instructions, also through links",
  () =>
    Effect.gen(function* () {
      // The file only serves to create the folder `.git`, to which `figures` is linked later.
      const { call, path } = project({ ".git/config": "" })
      // The pairs that look alike mark the borders. `AGENTS.md` counts in a subfolder too, while
      // `docs/规范.md` is an instruction only at the configured path and not below `论文`.
      for (const [name, isProtected] of [
        ["论文/.latexmkrc", true],
        ["conftest.py", true],
        [".lintr", true],
        [".vscode/tasks.json", true],
        [".husky/pre-commit", true],
        [".bashrc", true],
        [".zprofile", true],
        [".config/autostart/a.desktop", true],
        ["renv/activate.R", true],
        ["环境/bin/activate", true],
        ["论文/AGENTS.md", true],
        ["docs/规范.md", true],
        ["论文/docs/规范.md", false],
        ["模型/config.json", false],
        ["论文/引言.tex", false]
      ] as const) {
        const { asks } = yield* call("write", { filePath: name, content: "" })
        // The second request comes in addition to the first, so permission for edits alone never
        // covers these files.
        assert.deepEqual(
          asks.map(({ permission }) => permission),
          isProtected ? ["edit", "settings"] : ["edit"],
          name
        )
      }
      createLink(".git", path("figures"))
      const { asks } = yield* call("write", { filePath: "figures/hooks/pre-commit", content: "" })
      const own = yield* call("write", { filePath: "kestrune.json", content: "{}" })
      // Through the link, the edit request names both the path as given and the real one, while
      // the settings request names the real one only. Its `always` holds just this file, unlike
      // the `*` of an edit: a lasting answer doesn't extend to other protected files.
      assert.deepEqual(
        [...asks, ...own.asks].map(({ permission, patterns, always }) => [permission, patterns, always]),
        [
          ["edit", ["figures/hooks/pre-commit", ".git/hooks/pre-commit"], ["*"]],
          ["settings", [".git/hooks/pre-commit"], [".git/hooks/pre-commit"]],
          ["edit", ["kestrune.json"], ["*"]],
          ["settings", ["kestrune.json"], ["kestrune.json"]]
        ]
      )
      // Later conversations read there what a document says.
      const text = yield* call("write", { filePath: join(Path.toolOutput, "tool_word_1"), content: "" })
      // Only the last request is checked, as the folder lies outside the project and may lead to
      // others before it.
      assert.strictEqual(text.asks.at(-1)?.permission, "settings")
    })
)

it.live("applies all of several concurrent edits to one file, also under another name", () =>
  Effect.gen(function* () {
    const lines = Array.from({ length: 20 }, (_, index) => `line ${index}.`)
    const { call, path, read } = project({ "a.txt": lines.join("\n") })
    const other = secondName(path)
    // Holds back the answer to all twenty requests, so each edit has been able to read the file
    // before any of them writes.
    const answered = yield* Deferred.make<void>()
    // Every other edit uses the second name. Changes to one file must wait for each other whatever
    // path they use, or some would overwrite the results of others.
    const edits = yield* Effect.forEach(lines, (line, index) =>
      Effect.forkChild(
        call("edit", { filePath: index % 2 ? "a.txt" : other, oldString: line, newString: `${line} Changed.` }, () =>
          Deferred.await(answered)
        )
      )
    )
    // Edits that wait for permission don't lock the file.
    yield* call("edit", { filePath: "a.txt", oldString: "line 0.", newString: "Line 0.\nline 0." })
    yield* Deferred.succeed(answered, undefined)
    yield* Effect.forEach(edits, Fiber.join)
    assert.strictEqual(read("a.txt"), `Line 0.\n${lines.map((line) => `${line} Changed.`).join("\n")}`)
  })
)

describe("a patch over several files", () => {
  const files = { "a.txt": "a\n", "b.txt": "b\n", "c.txt": "c\n" }
  // One change of each kind, with the move also changing the text. The tests below depend on the
  // order: `d.txt` comes last.
  const patch = patchOf(
    "*** Update File: a.txt",
    "@@",
    "-a",
    "+A",
    "*** Delete File: b.txt",
    "*** Update File: c.txt",
    "*** Move to: neu/章.txt",
    "@@",
    "-c",
    "+C",
    "*** Add File: d.txt",
    "+d"
  )

  it.live("changes, deletes, moves and adds files", () =>
    Effect.gen(function* () {
      const { call, path, read, events } = project(files)
      // The moved file has new content, so its mode has to be carried over on purpose. It is
      // compared only where the platform has such modes.
      chmodSync(path("c.txt"), 0o750)
      const { metadata, output } = yield* call("patch", patch)
      assert.deepEqual(readdirSync(path("")).toSorted(), ["a.txt", "d.txt", "neu"])
      // `d.txt` has no line feed at its end: the added lines are joined, not each ended, by one.
      assert.deepEqual([read("a.txt"), read("neu/章.txt"), read("d.txt")], ["A\n", "C\n", "d"])
      if (process.platform !== "win32") assert.strictEqual(statSync(path("neu/章.txt")).mode & 0o777, 0o750)

      const entries = metadata["files"] as readonly Record<string, unknown>[]
      assert.deepEqual(
        entries.map(({ type, relativePath, movePath, additions, deletions }) => [
          type,
          relativePath,
          movePath,
          additions,
          deletions
        ]),
        [
          ["update", "a.txt", undefined, 1, 1],
          ["delete", "b.txt", undefined, 0, 1],
          ["move", "c.txt", path("neu/章.txt"), 1, 1],
          ["add", "d.txt", undefined, 1, 0]
        ]
      )
      assert.include(output, "delete b.txt")
      // A move is published as two events, the old path disappearing and the new one being added.
      // `rest` drops the type, which is the same for all after the filter.
      assert.deepEqual(
        events.filter(([type]) => type === "file.watcher.updated").map(([, ...rest]) => rest),
        [
          [path("a.txt"), "change"],
          [path("b.txt"), "unlink"],
          [path("c.txt"), "unlink"],
          [path("neu/章.txt"), "add"],
          [path("d.txt"), "add"]
        ]
      )
    })
  )

  it.live("changes nothing when one file can't be written", () =>
    Effect.gen(function* () {
      // The last file of the patch fails. Whatever has been done to the three before it must be
      // undone, including the deletion of `b.txt` and the move of `c.txt`.
      const { call, path, read, events } = project(files, { writable: (file) => !file.endsWith("d.txt") })
      yield* messageOf(call("patch", patch))
      for (const [name, content] of Object.entries(files)) assert.strictEqual(read(name), content)
      // Compares names as well as contents, since a leftover `d.txt` would not show up when
      // reading the old files. Folders such as `neu` are not looked at.
      assert.deepEqual(
        readdirSync(path(""))
          .filter((name) => name.endsWith(".txt"))
          .toSorted(),
        Object.keys(files)
      )
      // Events announce changes that last. Publishing one per file while writing would leave some
      // here that are no longer true.
      assert.deepEqual(events, [])
    })
  )

  // Each key completes the title of its test. The first part of a value is the whole argument
  // object for the tool, not just the text of the patch.
  const refusals: Readonly<Record<string, readonly [patch: ReturnType<typeof patchOf>, message: RegExp]>> = {
    "a file to add exists": [patchOf("*** Add File: a.txt", "+x"), /exists already/],
    "a file to delete is missing": [patchOf("*** Delete File: x.txt"), /no such file/],
    "the target of a move exists": [patchOf("*** Update File: a.txt", "*** Move to: b.txt"), /exists already/],
    "it is empty": [patchOf(), /names no file/]
  }
  for (const [name, [patchText, message]] of Object.entries(refusals)) {
    it.live(`is refused when ${name}`, () =>
      Effect.gen(function* () {
        const { call, read } = project(files)
        assert.match(yield* messageOf(call("patch", patchText)), message)
        assert.deepEqual([read("a.txt"), read("b.txt")], ["a\n", "b\n"])
      })
    )
  }

  it.live("is refused when it changes one file under two names", () =>
    Effect.gen(function* () {
      const { call, path, read } = project({ "a.txt": "a\nb\n" })
      const other = secondName(path)
      // Each hunk fits the file. Computed separately from `a\nb\n`, they would give `A\nb\n` and
      // `a\nB\n`, and the one written last would drop the other's change.
      const twice = patchOf("*** Update File: a.txt\n@@\n-a\n+A", `*** Update File: ${other}\n@@\n-b\n+B`)
      assert.match(yield* messageOf(call("patch", twice)), /another name/)
      assert.strictEqual(read("a.txt"), "a\nb\n")
    })
  )

  it.live("shows the deleted text of a file that is replaced by a moved one", () =>
    Effect.gen(function* () {
      const { call, read } = project(files)
      const { asks } = yield* call(
        "patch",
        patchOf("*** Delete File: b.txt", "*** Update File: a.txt\n*** Move to: b.txt")
      )
      // The old text of `b.txt` would otherwise be lost without the user seeing it, as the file
      // merely seems to get new content.
      assert.include(asks.at(-1)?.metadata["diff"], "\n-b\n")
      assert.strictEqual(read("b.txt"), "a\n")
    })
  )

  it.live("can move and delete binary files, but not edit them", () =>
    Effect.gen(function* () {
      // The zero byte, the bytes FF and FE, which are invalid in UTF-8, and the CR LF would not
      // all survive being read and written as text.
      const pdf = Buffer.from("%PDF-1.7\n\0\xFF\xFE\r\n", "latin1")
      const { call, path } = project({ "a.pdf": pdf, "b.pdf": pdf })
      // The first patch moves the file and then edits it under its new name. The refusal has to
      // cover the move too, because the later calls still need `a.pdf`.
      for (const refused of [
        call("patch", patchOf("*** Update File: a.pdf\n*** Move to: c.pdf", "*** Update File: c.pdf\n@@\n+x")),
        call("edit", { filePath: "a.pdf", oldString: "PDF", newString: "x" }),
        call("write", { filePath: "a.pdf", content: "x" })
      ]) {
        assert.match(yield* messageOf(refused), /would damage it/)
      }
      yield* call("patch", patchOf("*** Delete File: b.pdf", "*** Update File: a.pdf\n*** Move to: 图.pdf"))
      assert.deepEqual([readdirSync(path("")), readFileSync(path("图.pdf"))], [["图.pdf"], pdf])
    })
  )

  it.live("can contain several changes to one file", () =>
    Effect.gen(function* () {
      const { call, read } = project(files)
      // The second section uses the name that the first one has given, and finds the `B` that it
      // has added. Sections therefore work on the result of those before them, not on the disk.
      const { metadata } = yield* call(
        "patch",
        patchOf(
          "*** Update File: a.txt\n*** Move to: e.txt\n@@\n-a\n+A\n+B",
          "*** Update File: e.txt\n@@\n-B\n+C",
          "*** Delete File: b.txt\n*** Add File: b.txt\n+new"
        )
      )
      assert.deepEqual([read("e.txt"), read("b.txt")], ["A\nC\n", "new"])
      // Four sections, but two entries: the changes are merged by file, and deleting and adding
      // `b.txt` counts as one.
      assert.strictEqual((metadata["files"] as readonly unknown[]).length, 2)
    })
  )
})

it.live("asks for the folder of a file outside the project before it reads anything there", () =>
  Effect.gen(function* () {
    const { call } = project({})
    const outside = folderWith()
    mkdirSync(join(outside, "a.txt"))
    const requests: Asked[] = []
    const refuse = (request: Asked) =>
      Effect.andThen(
        Effect.sync(() => requests.push(request)),
        new PermissionRejectedError()
      )
    yield* messageOf(call("write", { filePath: join(outside, "b.txt"), content: "" }, refuse))
    // The refused request is the only one. No edit request with a diff follows, for which the file
    // would have to be read.
    assert.deepEqual(
      requests.map(({ permission, patterns }) => [permission, ...patterns]),
      [["external_directory", join(outside, "*")]]
    )
  })
)

it.live("asks before it changes a program that others find in the search path", () =>
  Effect.gen(function* () {
    const program = process.platform === "win32" ? "bin/git-lfs.exe" : "bin/git-lfs"
    const { call, path } = project({ [program]: "", "bin/说明.md": "" })
    // The executable bit makes the file a program on systems that have one; on Windows, the
    // extension chosen above does.
    chmodSync(path(program), 0o755)
    // Puts the folder at the front of the search path. The change affects the whole process, so it
    // is undone at the end even if an assertion fails.
    vi.stubEnv("PATH", `${path("bin")}${delimiter}${process.env["PATH"]}`)
    const permissionsFor = (filePath: string) =>
      Effect.map(call("write", { filePath, content: "echo" }), ({ asks }) => asks.map(({ permission }) => permission))
    assert.deepEqual(yield* permissionsFor(program), ["edit", "settings"])
    // The folder alone isn't decisive: a text beside the program needs no second permission.
    assert.deepEqual(yield* permissionsFor("bin/说明.md"), ["edit"])
  }).pipe(Effect.ensuring(Effect.sync(() => vi.unstubAllEnvs())))
)

it.live("asks once for all files outside the project", () =>
  Effect.gen(function* () {
    const { call } = project({})
    const one = folderWith()
    const other = folderWith()
    const files = [join(one, "a.txt"), join(one, "b.txt"), join(other, "a.txt")]
    const { asks } = yield* call("patch", patchOf(...files.flatMap((file) => [`*** Add File: ${file}`, "+一"])))
    const outside = asks.filter(({ permission }) => permission === "external_directory")
    // Three files in two folders give one request with two patterns, as the first two files share
    // theirs.
    assert.deepEqual(
      outside.map(({ patterns }) => patterns),
      [[join(one, "*"), join(other, "*")]]
    )
  })
)
