/*
 * Checks how long output is cut, what is saved in its place and when the saved files go away. The
 * cases for cutText are pure, while the others write real files and read them back. Most tests of
 * the service set a limit of 8 bytes, so that a few characters are enough to reach it. The expiry
 * test combines a test clock with real file times.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync
} from "node:fs"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { TestClock } from "effect/testing"
import { fromConfig } from "#server/config/permission/rule.ts"
import { Path } from "#server/runtime/global.ts"
import { saveOutput } from "#server/tool/saved-output.ts"
import { cutText, Truncate } from "#server/tool/truncate.ts"
import { withConfig } from "#test/with-config.ts"

describe("cutText keeps whole lines, and a part of a long one", () => {
  const limits = { maxLines: 3, maxBytes: 10 }
  // Sizes are in UTF-8 bytes, and each Chinese character takes 3. The fourth text has 14 bytes:
  // from the start, 3 whole characters fit into 10 bytes, which removes 5. From the end, "1" and
  // its line break leave room for 8 bytes, so 2 characters fit and 6 bytes are removed.
  it.each<[string, string, string | undefined, string, string | undefined]>([
    // text, kept from the start, removed, kept from the end, removed
    ["123\n567\n90", "123\n567\n90", undefined, "123\n567\n90", undefined],
    ["1\n2\n3\n4", "1\n2\n3", "1 lines", "2\n3\n4", "1 lines"],
    ["123\n567\n901", "123\n567", "4 bytes", "567\n901", "4 bytes"],
    ["论文论文\n1", "论文论", "5 bytes", "论文\n1", "6 bytes"],
    ["1\n23456789012", "1\n23456789", "3 bytes", "3456789012", "3 bytes"],
    ["1\n\n\n", "1\n\n", "1 lines", "\n\n", "1 lines"]
  ])("%j", (text, head, removedHead, tail, removedTail) => {
    assert.deepStrictEqual(cutText(text, limits, "head"), { kept: head, removed: removedHead })
    assert.deepStrictEqual(cutText(text, limits, "tail"), { kept: tail, removed: removedTail })
  })
})

it.effect("saves the full text and names its file if the output is truncated", () =>
  Effect.gen(function* () {
    const truncate = yield* Truncate
    assert.deepStrictEqual(yield* truncate.limits(), { maxLines: 2000, maxBytes: 8 })
    // Exactly 8 bytes, 6 for the characters and 2 for the rest, so the limit itself is still
    // allowed.
    assert.deepStrictEqual(yield* truncate.output("论文\n1"), { content: "论文\n1", truncated: false })

    // 10 bytes: the first line takes 6, and the second would need 4 more with its line break. As 6
    // is at least half of the limit, no part of the second line is added.
    const head = yield* truncate.output("论文\n123")
    if (!head.truncated) return assert.fail("not truncated")
    assert.strictEqual(readFileSync(head.outputPath, "utf8"), "论文\n123")
    assert.isTrue(head.content.startsWith("论文\n\n...4 bytes truncated...\n\nThe tool call succeeded"))
    assert.include(head.content, `Full output saved to: ${head.outputPath}\n`)
    // The option replaces only the line limit; the 8 bytes from the configuration still apply.
    const tail = yield* truncate.output("论文\n123", { direction: "tail", maxLines: 1 })
    assert.match(tail.content, /^\.\.\.1 lines truncated\.\.\.\n\nThe tool[^]*sections\.\n\n123$/)
  }).pipe(withConfig(Truncate.node, { tool_output: { max_bytes: 8 } }))
)

it.effect("saves JSON of one line with line breaks", () =>
  Effect.gen(function* () {
    const { output } = yield* Truncate
    // The number is too large for a JavaScript number, and the string holds a comma, an escaped
    // quote and a bracket. Parsing and printing the record anew would change the number, and
    // splitting at every comma would break the string.
    const record = '{"doi":"10.1/论文","id":12345678901234567890,"tags":["a, \\"b]"]}'
    const json = `{"total": 99, "items":[${Array(99).fill(record).join()}], "none":[]}`
    const saved = yield* output(json)
    if (!saved.truncated) return assert.fail("not truncated")
    // The excerpt comes from the original single line, whose first 8 bytes are exactly this text.
    assert.isTrue(saved.content.startsWith('{"total"'))
    assert.include(saved.content, "In the file, the JSON has line breaks.")
    const lines = readFileSync(saved.outputPath, "utf8").split("\n")
    assert.deepStrictEqual(lines.slice(0, 4), ["{", '  "total": 99,', '  "items":[', `    ${record},`])
    assert.deepStrictEqual(lines.slice(-4), [`    ${record}`, "  ],", '  "none":[]', "}"])
    // No longer JSON as a whole, so the file has to hold it unchanged.
    const script = `f(${json})`
    const unchanged = yield* output(script)
    assert.strictEqual(unchanged.truncated && readFileSync(unchanged.outputPath, "utf8"), script)
  }).pipe(withConfig(Truncate.node, { tool_output: { max_bytes: 8 } }))
)

it.effect("advises delegation only to an agent that may start subagents", () =>
  Effect.gen(function* () {
    const { output } = yield* Truncate
    const hint = (task: "allow" | "deny") => output("论文\n123", {}, { permission: fromConfig({ task }) })
    assert.include((yield* hint("allow")).content, "Use the Task tool")
    assert.include((yield* hint("deny")).content, "Use Grep")
  }).pipe(withConfig(Truncate.node, { tool_output: { max_bytes: 8 } }))
)

it.effect("limits the size of the saved output, and says that it is incomplete", () =>
  Effect.gen(function* () {
    const saved = yield* saveOutput("1234", 6)
    // Only "56" of the first text still fits and nothing of the second, but the notice counts all
    // 9 bytes.
    for (const text of ["5678", "9"]) yield* saved.append(text)
    assert.strictEqual(readFileSync(saved.path, "utf8"), "123456")
    assert.strictEqual(saved.notice(), `Only the first 6 of 9 bytes were saved to: ${saved.path}`)
  })
)

it.effect.runIf(existsSync("/dev/full"))("removes the saved output if the disk is full, and names the folder", () =>
  Effect.gen(function* () {
    const saved = yield* saveOutput("1")
    rmSync(saved.path)
    // Every write to /dev/full fails as if the disk were full, so the next append meets that
    // error. The test is skipped on systems without this device.
    symlinkSync("/dev/full", saved.path)
    assert.include(String(yield* Effect.exit(saved.append("2"))), `The disk that holds ${Path.toolOutput} is full`)
    assert.isFalse(existsSync(saved.path))
  })
)

it.effect("removes saved outputs after a week", () =>
  Effect.gen(function* () {
    const now = Date.now()
    const day = 24 * 60 * 60 * 1000
    mkdirSync(Path.toolOutput, { recursive: true })
    // One file is just over seven days old and one just under. The third is much older but lacks
    // the prefix tool_, so it has to stay.
    for (const [name, age] of Object.entries({ tool_old: 7.1, tool_new: 6.9, notes: 30 })) {
      writeFileSync(join(Path.toolOutput, name), "")
      utimesSync(join(Path.toolOutput, name), new Date(now - age * day), new Date(now - age * day))
    }
    // The test clock doesn't start at the present time, but the files have real dates, so the two
    // are aligned before the layer is built.
    yield* TestClock.setTime(now)
    yield* Effect.gen(function* () {
      yield* Truncate
      yield* TestClock.adjust("59 seconds")
      assert.includeMembers(readdirSync(Path.toolOutput), ["tool_old"])
      yield* TestClock.adjust("1 second")
      // The test clock triggers the cleanup, but deleting files takes real time, so this waits
      // with real timers.
      while (readdirSync(Path.toolOutput).includes("tool_old")) yield* Effect.promise(() => setTimeout(10))
      assert.includeMembers(readdirSync(Path.toolOutput), ["tool_new", "notes"])
    }).pipe(withConfig(Truncate.node, {}))
  })
)
