/*
 * Runs the real LSP service in temporary projects, mostly against fake language servers that are
 * started as separate processes. `project` configures them and returns a function `run` that
 * provides the service, which `write`, `errors` and `status` need. A test writes files through the
 * service, compares the errors it reports, and reads from the diary file what the servers noted,
 * such as their starts and the messages they got. Servers act in their own time, so what the
 * service doesn't wait for is polled with `eventually`.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { formatErrors, isError } from "#server/lsp/diagnostic.ts"
import { LSP } from "#server/lsp/lsp.ts"
import { eventually, isRunning, onMachine } from "#test/programs.ts"
import { createLink, skipWithout } from "#test/skip.ts"
import type { Behaviour } from "#test/stand-in/language-server.ts"
import { folderWith } from "#test/tool.ts"

const standIn = join(import.meta.dirname, "../../test/stand-in/language-server.ts")

/** A project whose ".foo" files are served by one fake language server for each of the given behaviours. */
function project(...manners: readonly (Behaviour | "mute")[]) {
  const directory = folderWith()
  const DIARY = join(directory, "diary")
  const path = (name: string) => join(directory, name)
  // The behaviours go to a server in its initialization options, except "mute", which is an
  // argument of the command.
  const servers = manners.map((manner) => ({
    command: [process.execPath, standIn, ...(manner === "mute" ? [manner] : [])],
    extensions: [".foo"],
    env: { DIARY },
    initialization: manner === "mute" ? {} : { ...manner }
  }))
  const events: string[] = []
  const lsp = Object.fromEntries(servers.map((server, at) => [`foo${at}`, server]))

  /** The positions of all errors, as "name line:character". */
  const errors = LSP.use((service) => service.diagnostics()).pipe(
    Effect.map((all) =>
      Object.entries(all).flatMap(([file, list]) =>
        list.map(({ range: { start } }) => `${file.slice(directory.length + 1)} ${start.line}:${start.character}`)
      )
    )
  )
  return {
    path,
    events,
    errors,
    run: onMachine(LSP.node, { directory, config: { lsp }, events }),
    status: LSP.use((service) => Effect.map(service.status(), (list) => list.map(({ status }) => status).join())),
    write: (name: string, content: string | Buffer) =>
      LSP.use((service) => {
        // The text must be on disk first, because `touchFile` is given only the path.
        writeFileSync(path(name), content)
        return Effect.andThen(service.touchFile(path(name), "document"), errors)
      }),
    // The text after the last line break is dropped: it is empty, or a line that a server is still
    // writing and that wouldn't parse. Without a file, the result is an empty list.
    diary: (wanted: string) =>
      (existsSync(DIARY) ? readFileSync(DIARY, "utf8") : "")
        .split("\n")
        .slice(0, -1)
        .map((line) => JSON.parse(line))
        .flatMap(({ method, params }) => (method === wanted ? [params] : []))
  }
}

// Each type gets the same three texts. The file name holds characters that a URI must escape, so
// it comes back intact only if it is encoded and decoded correctly.
for (const tells of ["push", "burst", "pull", "register", "compiler"] as const) {
  it.live(`reports the errors of the text that was just written (server type: ${tells})`, () => {
    const { run, write } = project({ tells })
    return Effect.gen(function* () {
      assert.deepStrictEqual(yield* write("第 1 章 #%.foo", "好\n苍鹭BAD"), ["第 1 章 #%.foo 1:2"])
      // Column 4 is right only if the bytes were decoded as GB18030, in which the four characters
      // before the error take eight bytes.
      assert.deepStrictEqual(yield* write("第 1 章 #%.foo", encodeGb18030("苍鹭站着BAD")), ["第 1 章 #%.foo 0:4"])
      assert.deepStrictEqual(yield* write("第 1 章 #%.foo", "好"), [])
    }).pipe(run)
  })
}

it.live("starts one server for concurrent writers, and sends their texts in order", () => {
  const { run, write, diary, path, events } = project({ tells: "push" })
  return Effect.gen(function* () {
    const lsp = yield* LSP
    // Three writes make one didOpen and two didChange, even though the first two run at once and
    // hold the same text.
    yield* Effect.all([write("a.foo", "一\r\n二\r😀三"), write("a.foo", "一\r\n二\r😀三")], { concurrency: 2 })
    yield* write("a.foo", "")
    assert.lengthOf(diary("start"), 1)
    assert.lengthOf(diary("textDocument/didOpen"), 1)
    const changes = diary("textDocument/didChange")
    assert.deepStrictEqual(
      changes.map(({ textDocument }) => textDocument.version),
      [1, 2]
    )
    // The end of the text that is replaced. Both "\r\n" and the lone "\r" end a line, so its last
    // line is 2. There, 😀 counts as two UTF-16 units, which makes 3 with the character after it.
    assert.deepStrictEqual(changes[1].contentChanges[0].range.end, { line: 2, character: 3 })
    assert.deepStrictEqual(diary("settings")[0], ["push"])
    assert.deepStrictEqual(yield* lsp.status(), [{ id: "foo0", name: "foo0", root: "", status: "connected" }])
    assert.deepStrictEqual(events, ["lsp.updated"])
    for (const other of [path("a.unknown"), "/elsewhere/a.foo"]) assert.isFalse(yield* lsp.hasClients(other))
  }).pipe(run)
})

it.live("withholds the schema that a YAML file names, which the server would fetch", () => {
  const { run, write, diary } = project({ tells: "push", yaml: {} })
  return Effect.gen(function* () {
    yield* write("a.foo", "$schema: http://schema.invalid/")
    yield* eventually(() => diary("schema").length > 0)
    assert.deepStrictEqual(diary("schema"), ["{}"])
  }).pipe(run)
})

it.live('pulls the diagnostics of the workspace in "full" mode, with and without each identifier', () => {
  const { run, diary, path, errors } = project({ tells: "workspace" })
  return Effect.gen(function* () {
    // Written directly, because `write` would ask with "document" instead of "full".
    writeFileSync(path("a.foo"), "BAD")
    yield* LSP.use((lsp) => lsp.touchFile(path("a.foo"), "full"))
    assert.deepStrictEqual(yield* errors, ["a.foo 0:0"])
    assert.deepStrictEqual(
      diary("workspace/diagnostic").map(({ identifier }) => identifier),
      [undefined, "again"]
    )
  }).pipe(run)
})

it.live("ignores late diagnostics of an older text", () => {
  const { run, write, diary, errors } = project({ tells: "pull", lags: true })
  return Effect.gen(function* () {
    const first = yield* Effect.forkChild(write("a.foo", "BAD"))
    yield* eventually(() => diary("textDocument/diagnostic").length > 0)
    yield* write("a.foo", "mended")
    // The first writer gets an empty list too: the server was asked about "BAD" before the second
    // write, but its late answer is about a text that is no longer current.
    assert.deepStrictEqual([yield* Fiber.join(first), yield* errors], [[], []])
  }).pipe(run)
})

it.live("drops the errors of files that were fixed or deleted outside of the agent", () => {
  const { run, write, path, diary } = project({ tells: "pull" })
  return Effect.gen(function* () {
    for (const name of ["mended.foo", "deleted.foo", "kept.foo"]) yield* write(name, "BAD")
    writeFileSync(path("mended.foo"), "by hand")
    rmSync(path("deleted.foo"))
    // Writing another file is enough: the service then notices what happened to the open files on
    // disk, sends the new text of one and closes the deleted one.
    assert.deepStrictEqual(yield* write("other.foo", ""), ["kept.foo 0:0"])
    assert.strictEqual(diary("textDocument/didChange")[0].contentChanges[0].text, "by hand")
    assert.lengthOf(diary("textDocument/didClose"), 1)
  }).pipe(run)
})

it.live("drops the diagnostics of a crashed server, and restarts it once", () => {
  const { run, write, diary, status, errors } = project({ tells: "push" })
  return Effect.gen(function* () {
    // Both lives start with a write. The first crash is followed by a restart, the second isn't,
    // so the last write finds no errors and the diary holds two starts.
    for (const _life of [1, 2]) {
      assert.lengthOf(yield* write("a.foo", "BAD"), 1)
      // A start is noted with the process id, and the last one belongs to the living server.
      process.kill(diary("start").at(-1), "SIGKILL")
      yield* eventually(() => Effect.map(status, (text) => text === "error"))
      assert.isEmpty(yield* errors)
    }
    assert.isEmpty(yield* write("a.foo", "BAD"))
    assert.lengthOf(diary("start"), 2)
  }).pipe(run)
})

it.live("ends a server that has closed its connection", () => {
  // Node ignores closeSync(1) there.
  skipWithout("programs that can close their output")
  const { run, write, diary, status } = project({ tells: "push", hangsUp: true })
  return Effect.gen(function* () {
    yield* write("a.foo", "BAD")
    yield* eventually(() => Effect.map(status, (text) => text === "error" && !diary("start").some(isRunning)))
  }).pipe(run)
})

it.live("waits for unresponsive servers concurrently, and leaves no process behind", () =>
  Effect.gen(function* () {
    const silent = { tells: "nothing", stubborn: true } as const
    const { run, write, diary } = project("mute", "mute", "mute", silent, silent, silent)
    // One after the other, they would take 30 seconds.
    yield* run(
      Effect.timeout(
        Effect.andThen(
          write("a.foo", "BAD"),
          eventually(() => diary("start").length === 9)
        ),
        20_000
      )
    )
    // Checked outside `run`, when the service has ended and even the stubborn servers must be
    // gone.
    yield* eventually(() => !diary("start").some(isRunning))
  })
)

it.live("checks scripts with TypeScript's own server, which learns of files that others have written", () => {
  const directory = folderWith({ "package-lock.json": "", "tsconfig.json": "{}", "数据.ts": "export const 数据 = 1" })
  createLink(join(import.meta.dirname, "../../node_modules"), join(directory, "node_modules"))
  const write = (name: string, text: string) =>
    LSP.use((lsp) => {
      writeFileSync(join(directory, name), text)
      return Effect.andThen(lsp.touchFile(join(directory, name), "document"), lsp.diagnostics())
    })
  /** Repeats the write, because the server may still be starting, or be slow on a busy computer. */
  const writeUntil = (name: string, text: string, expectedErrors: string) =>
    eventually(() =>
      Effect.map(write(name, text), (found) => {
        // Errors of all files count, so a write to one file can wait for an error in another.
        // Warnings and hints are left out.
        const errors = Object.values(found).flat().filter(isError)
        return errors.map(({ code }) => code).join() === expectedErrors
      })
    )
  const main = 'import { 数据 } from "./数据"\nimport { 新 } from "./新"\nexport const 和: number = 数据 + 新\n'
  return Effect.gen(function* () {
    yield* writeUntil("main.ts", main, "2307")
    // The service isn't told of this file. The same text of "main.ts" loses its error 2307 only if
    // the server learns that the missing module now exists.
    writeFileSync(join(directory, "新.ts"), "export const 新 = 2")
    yield* writeUntil("main.ts", main, "")
    // The error is in "main.ts", which isn't written here: a string plus a number is a string and
    // can't be assigned to `和`, a number.
    yield* writeUntil("数据.ts", "export const 数据 = '一'", "2322")
    yield* writeUntil("数据.ts", "export const 数据 = 1", "")
  }).pipe(onMachine(LSP.node, { directory, config: { lsp: true } }))
})

it.live("distinguishes a failed query from one without results", () => {
  const { run, write, path } = project({ tells: "push" })
  return Effect.gen(function* () {
    const lsp = yield* LSP
    yield* write("a.foo", "")
    const position = { file: path("a.foo"), line: 0, character: 0 }
    assert.deepStrictEqual(yield* lsp.query({ kind: "definition", ...position }), [])
    // `flip` makes the failure the value, so the test fails if this query succeeds without
    // results.
    assert.include((yield* Effect.flip(lsp.query({ kind: "hover", ...position }))).message, "no hover here")
  }).pipe(run)
})

it.live(
  "reports an error for a configured server that can't start, but not for a built-in one that isn't available",
  () => {
    const directory = folderWith({ "a.go": "" })
    // The `go` program of this test only fails, so the built-in server for ".go" files isn't
    // available. It must not appear in the status, unlike the two servers configured here.
    const lsp = { own: { command: ["no-such-program"], extensions: [".go"] }, empty: { command: [], extensions: [] } }
    return Effect.gen(function* () {
      const service = yield* LSP
      yield* service.touchFile(join(directory, "a.go"))
      assert.deepStrictEqual(
        (yield* service.status()).map(({ id, status }) => `${id} ${status}`),
        ["own error", "empty error"]
      )
      assert.isFalse(yield* service.hasClients(join(directory, "a.go")))
    }).pipe(onMachine(LSP.node, { directory, config: { lsp }, programs: { go: "exit 1" } }))
  }
)

it("reports only errors, and at most 20 of them", () => {
  const at = (line: number, severity: number) => ({ range: { start: { line, character: 4 } }, severity, message: "错" })
  assert.strictEqual(formatErrors("a.tex", [at(0, 2)]), "")
  const lines = formatErrors("a.tex", [at(0, 2), ...Array.from({ length: 22 }, (_, line) => at(line + 9, 1))]).split(
    "\n"
  )
  assert.deepStrictEqual(lines.toSpliced(2, 19), [
    '<diagnostics file="a.tex">',
    "ERROR [10:5] 错",
    "... and 2 more",
    "</diagnostics>"
  ])
})
