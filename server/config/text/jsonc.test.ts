import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { jsonc, patchJsonc, patchText, removeMember } from "#server/config/text/jsonc.ts"
import { substitute } from "#server/config/text/placeholder.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const directory = mkdtempSync(join(tmpdir(), "jsonc-"))
writeFileSync(join(directory, "说明.txt"), encodeGb18030(' 他说 "你好"\\\n再见\n'))
writeFileSync(join(directory, "count"), "7\n")
Object.assign(process.env, {
  JSONC_TEST_NAME: "ann",
  JSONC_TEST_PATH: 'C:\\论文 "new"',
  JSONC_TEST_NUMBER: "12",
  JSONC_TEST_FOLDER: directory,
  JSONC_TEST_LINES: "a\nb"
})

const read = (text: string) =>
  Effect.flatMap(substitute(text, { path: "kestrune.json", directory }), (filled) => jsonc(filled, "kestrune.json"))
const files = Effect.provide(LayerNode.compile(FSUtil.node))

describe("placeholders", () => {
  it.live.each<[string, unknown]>([
    ['{"a": "{env:JSONC_TEST_NAME}-{env:JSONC_TEST_UNSET}",}', { a: "ann-" }],
    ['{"a": "{env:JSONC_TEST_PATH}\\n"}', { a: 'C:\\论文 "new"\n' }],
    ['{"a": {env:JSONC_TEST_NUMBER}, "b": {file:count}}', { a: 12, b: 7 }],
    ['{"a": "{file:说明.txt}"}', { a: '他说 "你好"\\\n再见' }],
    ['{"a": "{file:{env:JSONC_TEST_FOLDER}/count}{file:./count}"}', { a: "77" }],
    ['{// "a": "{file:gone}{env:JSONC_TEST_LINES}"\n/* {file:gone} */ "b": 1 // {file:gone}\n}', { b: 1 }],
    ["\n// nothing but a comment", {}]
  ])("%s", ([text, value]) =>
    read(text).pipe(
      Effect.map((read) => assert.deepStrictEqual(read, value)),
      files
    )
  )

  it.live.each([
    ["{file:gone}", `${join(directory, "gone")} does not exist`],
    ["{file:~/gone}", `${join(Path.home, "gone")} does not exist`],
    ["{file:/}", ""]
  ])("reports %s as an invalid reference", ([token, reason]) =>
    Effect.gen(function* () {
      const { data } = yield* Effect.flip(read(`{"a": "${token}"}`))
      assert.strictEqual(data.message, `bad file reference: "${token}"${reason && ` ${reason}`}`)
    }).pipe(files)
  )
})

it.live("a file that a setting inserts can't add others", () =>
  Effect.gen(function* () {
    writeFileSync(join(directory, "more"), '7, "plugin": ["./a.js"]')
    const { data } = yield* Effect.flip(read('{"a": {file:more}}'))
    assert.include(data.message, "InvalidSymbol")
  }).pipe(files)
)

it.live("reports mistakes with their position in the file, and hides secrets", () =>
  Effect.gen(function* () {
    const text = '{\n  "token": "t-1234", "x": "{env:JSONC_TEST_PATH}",\n  "名": "{env:JSONC_TEST_NAME}" "b": 1\n}'
    const shown = text.replace("t-1234", "******")
    const { data } = yield* Effect.flip(read(text))
    assert.deepStrictEqual(data, {
      path: "kestrune.json",
      message: `
--- JSONC Input ---
${shown}
--- Errors ---
CommaExpected at line 3, column 32
   Line 3:   "名": "{env:JSONC_TEST_NAME}" "b": 1
${" ".repeat(11 + 31)}^
--- End ---`
    })
  }).pipe(files)
)

it.effect.each<[string, string]>([
  ['{"apiKey": “sk-1”}', '{"apiKey": “****”}'],
  ['{"apiKey"："sk-1"}', '{"apiKey"："****"}'],
  ['{"apiKey": sk-1", "a": "b"}', '{"apiKey": ****", "a": "b"}'],
  ['{"headers": {"X-Token": "a b,c"}', '{"headers": {"X-Token": "* ***"}'],
  ['{"keys": {"max_tokens": 5, "api_key": "{env:K}"}', '{"keys": {"max_tokens": 5, "api_key": "{env:K}"}']
])("hides the key of %s", ([text, shown]) =>
  Effect.map(Effect.flip(read(text)), ({ data: { message } }) =>
    assert.strictEqual(message?.split("\n")[2], shown)
  ).pipe(files)
)

describe("patches", () => {
  it.each([
    ["changes one value", '{\n  // who\n  "a":   1, // one\n}\n', { a: 2 }, '{\n  // who\n  "a":   2, // one\n}\n'],
    [
      "adds members",
      '{\n  "a": {} // a\n}',
      { a: { b: { c: 1 } } },
      '{\n  "a": {\n    "b": {\n      "c": 1\n    }\n  } // a\n}'
    ],
    ["keeps tabs", '{\n\t"a": 1\n}', { b: { c: 2 } }, '{\n\t"a": 1,\n\t"b": {\n\t\t"c": 2\n\t}\n}'],
    ["changes nothing for an empty object", '{"a": {"b": 1}}', { a: {} }, '{"a": {"b": 1}}'],
    ["replaces lists", '{"a": [1, 2]}', { a: [] }, '{"a": []}'],
    [
      "keeps the action for all",
      '{"permission": "ask"}',
      { permission: { bash: "deny" } },
      '{"permission": {\n    "*": "ask",\n    "bash": "deny"\n  }}'
    ],
    [
      "keeps the action for all of a kind",
      '{"permission": {"bash": "deny"}}',
      { permission: { bash: { "ls *": "allow" } } },
      '{"permission": {"bash": {\n      "*": "deny",\n      "ls *": "allow"\n    }}}'
    ]
  ])("%s", (_, text, patch, expected) => assert.strictEqual(patchJsonc(text, patch), expected))

  it.each([
    ['{\n  "a": 1, // one\n  "b": 2\n}', '{\n  "a": 1 // one\n}'],
    ['{\r\n  // first\r\n  "b": {"c": [1, 2]},\r\n  "a": 1\r\n}', '{\r\n  // first\r\n  "a": 1\r\n}'],
    ['{"b": 2 /* , */ ,}', "{ /* , */ }"],
    ['{"a": ","}', '{"a": ","}']
  ])("removes only one member from %j", (text, expected) => {
    assert.strictEqual(removeMember(text, ["b"]), expected)
  })

  it("reformats plain JSON, but not a text with comments", () => {
    assert.strictEqual(patchText('{"a":1}\n', { b: 2 }, false), '{\n  "a": 1,\n  "b": 2\n}\n')
    assert.strictEqual(patchText('{"a":1} // one', { a: 2 }, false), '{"a":2} // one')
    assert.strictEqual(patchText('{"a":1}', { a: 2 }, true), '{"a":2}')
  })
})
