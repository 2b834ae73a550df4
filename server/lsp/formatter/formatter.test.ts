/*
 * Checks the formatter service on real files: a test fills a folder, describes the machine through
 * onMachine, runs an effect of the service and then reads the folder back from disk. Formatting
 * cases compare the returned flag as well as the text, since a restored file must also count as
 * unchanged. Small shell scripts play the formatters that crash, hang or spoil their output, while
 * the last table only asks which formatters apply.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { Formatters } from "#server/lsp/formatter/formatter.ts"
import { Path } from "#server/runtime/global.ts"
import { eventually, type Machine, onMachine, packageProgram } from "#test/programs.ts"
import { folderWith } from "#test/tool.ts"

type Files = Readonly<Record<string, string | Buffer>>

/**
 * Only prettier has to be a working program. The other two are merely listed by status, which
 * finds a command but doesn't run it.
 */
const packages = { prettier: packageProgram("prettier"), oxfmt: "/oxfmt", "@biomejs/biome": "/biome" }
const manifest = (name: string) => ({ "package.json": JSON.stringify({ devDependencies: { [name]: "1" } }) })
const format = (path: string) => Formatters.use((formatters) => formatters.file(path))

it.live(
  "formats files with the project's formatter, and leaves those alone that are not UTF-8, invalid or outside the project",
  () => {
    // As a plain replacement string, "$&" would put "$FILE" back into the path, and a shell would
    // execute the part in parentheses.
    const name = "$& $(touch x) 图.js"
    // In order: not valid UTF-8, a syntax error that makes prettier fail, an extension no
    // formatter has, and a text that is already formatted.
    const untouched = {
      "gbk.js": encodeGb18030("let  甲='苍鹭'"),
      "broken.js": "let  (",
      "a.txt": "let  a",
      "neat.js": "let a;\n"
    }
    const directory = folderWith({ ...manifest("prettier"), ...untouched, [name]: "let  甲='苍鹭'" })
    return Effect.gen(function* () {
      assert.isTrue(yield* format(join(directory, name)))
      assert.strictEqual(readFileSync(join(directory, name), "utf8"), 'let 甲 = "苍鹭";\n')
      for (const [file, content] of Object.entries(untouched)) {
        assert.isFalse(yield* format(join(directory, file)))
        assert.deepStrictEqual(readFileSync(join(directory, file)), Buffer.from(content))
      }
      assert.isFalse(yield* format(join(folderWith({ "outside.js": "let  a" }), "outside.js")))
    }).pipe(onMachine(Formatters.node, { directory, config: { formatter: true }, packages }))
  }
)

const paper = "\\section{引言}\n"
/**
 * The script gets the file's path as $1. WORD reaches it only through the configured environment.
 */
function withScript(script: string, content = paper) {
  const directory = folderWith({ "论文.tex": content })
  const formatter = { own: { command: ["tidy", "$FILE"], extensions: [".tex"], environment: { WORD: "结论" } } }
  const path = join(directory, "论文.tex")
  const run = onMachine(Formatters.node, { directory, config: { formatter }, programs: { tidy: script } })
  return { path, run, text: () => readFileSync(path, "utf8") }
}

// Only the first script succeeds. Several others exit normally and are caught by their result: no
// text, no file, Chinese characters turned into question marks, a character cut after its first
// byte (octal 350), or a new U+FFFD.
it.live.each([
  ['echo "$WORD" > "$1"', "结论\n"],
  ['echo 半 > "$1"; exit 1', paper],
  ['echo 半 > "$1"; kill -9 $$', paper],
  [': > "$1"', paper],
  ['rm "$1"', paper],
  [`echo '\\section{??}' > "$1"`, paper],
  [`printf '引\\350' > "$1"`, paper],
  ['echo 引\uFFFD > "$1"', paper]
] as const)("restores the file unless the formatter succeeds: %j", ([script, expected]) => {
  const { path, run, text } = withScript(script)
  return Effect.map(run(format(path)), (changed) =>
    assert.deepStrictEqual([changed, text()], [expected !== paper, expected])
  )
})

it.live("restores the file when the formatter is interrupted", () => {
  // The script ignores TERM and keeps writing, so the pause after the interruption would reveal a
  // process that outlived the restoration.
  const { path, run, text } = withScript('trap "" TERM; while :; do echo 半 > "$1"; sleep 0.01; done')
  return Effect.gen(function* () {
    const formatting = yield* Effect.forkChild(format(path))
    yield* eventually(() => text() !== paper)
    yield* Fiber.interrupt(formatting)
    yield* Effect.sleep(100)
    assert.strictEqual(text(), paper)
  }).pipe(run)
})

it.live("restores a table of equal rows that was cut off", () => {
  // Without whitespace a row has 5 characters, so the 80 characters of the ending are 16 rows.
  // They fit 6 times into 100 rows but 5 times into 90, which is how the cut is noticed although
  // the last rows look the same.
  const table = "甲 & 1 \\\\\n".repeat(100)
  const { path, run, text } = withScript('sed -i 90q "$1"; exit 1', table)
  return Effect.map(run(format(path)), () => assert.strictEqual(text(), table))
})

it.live.each([
  ["in the file itself", `% 摘要\n${paper}`, true],
  ["in a copy, if it looks like the formatter's incomplete output", "\\section{绪论}\n", false]
] as const)("keeps what the user saves while a formatter fails: %s", ([, saved, stays]) => {
  // The script never changes the file itself. Its "began" file shows that the old text has been
  // read, so the save surely falls between that and the failure.
  const { path, run, text } = withScript('touch "$1.began"; until [ -e "$1.saved" ]; do sleep 0.02; done; exit 1')
  return Effect.gen(function* () {
    const formatting = yield* Effect.forkChild(format(path))
    yield* eventually(() => existsSync(`${path}.began`))
    writeFileSync(path, saved)
    writeFileSync(`${path}.saved`, "")
    yield* Fiber.join(formatting)
    assert.strictEqual(text(), stays ? saved : paper)
    const copies = () => readdirSync(Path.toolOutput).map((name) => readFileSync(join(Path.toolOutput, name), "utf8"))
    if (!stays) assert.include(copies(), saved)
  }).pipe(run)
})

it.effect("waits only once for a formatter's stalled download", () => {
  const directory = folderWith({ ...manifest("prettier"), "a.js": "let  a" })
  const attempt = format(join(directory, "a.js"))
  return Effect.gen(function* () {
    const first = yield* Effect.forkChild(attempt)
    // Nothing moves the clock after this loop, so a second attempt that waited afresh would never
    // end.
    while (first.pollUnsafe() === undefined) yield* TestClock.adjust("10 seconds")
    assert.deepStrictEqual([yield* Fiber.join(first), yield* attempt], [false, false])
  }).pipe(onMachine(Formatters.node, { directory, config: { formatter: true }, packages: "stalled" }))
})

/**
 * Empty scripts exit with success, which is enough for uv's help probe.
 */
const python = { programs: { ruff: "", uv: "" } }

// A row's machine is spread last and can replace the packages. The broken package.json makes
// prettier's rule fail without hiding biome, and air needs both phrases in its first line of help.
it.live.each<[enabled: string, files: Files, machine: Omit<Machine, "directory">, setting?: ConfigInfo["formatter"]]>([
  ["", manifest("prettier"), {}, false],
  ["", manifest("prettier"), {}, { prettier: { disabled: true } }],
  ["", manifest("prettier"), { packages: {} }],
  ["biome", { "package.json": "{", "biome.jsonc": "" }, {}],
  ["own,prettier", manifest("prettier"), {}, { own: { command: ["own"], extensions: [".js"] } }],
  ["", manifest("oxfmt"), {}],
  ["oxfmt", manifest("oxfmt"), { flags: { experimentalOxfmt: true } }],
  ["ruff", { "requirements.txt": "ruff==1" }, python],
  ["uvformat", { "pyproject.toml": "[project]" }, python],
  ["", { "ruff.toml": "" }, { programs: { uv: "exit 2" } }],
  ["rlang", {}, { programs: { air: "echo Air: An R language server and formatter" } }],
  ["", {}, { programs: { air: "echo An R language server; echo formatter" } }],
  ["pint", { "composer.json": '{"require-dev":{"laravel/pint":"^1"}}' }, {}]
])("lists the formatters that apply: %j", ([expected, files, machine, formatter = true]) =>
  Formatters.use((formatters) => formatters.status()).pipe(
    Effect.map((list) =>
      assert.strictEqual(list.flatMap(({ name, enabled }) => (enabled ? [name] : [])).join(), expected)
    ),
    onMachine(Formatters.node, { directory: folderWith(files), config: { formatter }, packages, ...machine })
  )
)
