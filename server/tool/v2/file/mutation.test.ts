/*
 * Runs `FileMutationV2` on real files in one temporary folder and compares results, error tags and
 * the bytes on disk. The first group writes whole texts over files of different formats. The last
 * test leads a single file through creation, refused and accepted writes, and removal, so its
 * steps depend on their order and on the content that the step before left.
 */
import { execFileSync } from "node:child_process"
import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { KnownFiles } from "#server/history/known-files.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { FileMutationV2 } from "#server/tool/v2/file/mutation.ts"
import { skipWithout } from "#test/skip.ts"
import { folderWith, noConversation } from "#test/tool.ts"

const bom = "\uFEFF"
/**
 * The bytes end in `cec40a`, which is also what the "national" case expects for `文\n`: the new
 * text must be written in this encoding and not in UTF-8.
 */
const gb18030 = Buffer.from("c2dbcec40a", "hex")
const directory = folderWith({
  marked: `${bom}old`,
  plain: "old",
  windows: "a\r\nb\r\n",
  national: gb18030,
  "picture.png": new Uint8Array([0x89, 0, 1, 2])
})
const at = (name: string) => ({ canonical: join(directory, name), resource: name })
const contentOf = (name: string) => readFileSync(join(directory, name))
const call = { sessionID: "ses_1", messageID: "msg_1" }
const files = Effect.provide(
  LayerNode.compile(FileMutationV2.node, [
    [KnownFiles.node, noConversation],
    [Location.node, Layer.succeed(Location, { directory, project: { id: "p", directory } })]
  ])
)

describe("a new text gets the byte-order mark, line endings and encoding of the old one", () => {
  // The last value of a row says whether the file existed. `new/one` does not, nor does its
  // folder, and the two marks at the start of its text must shrink to one. In `windows`, each `\n`
  // of the new text must become `\r\n`.
  it.live.each<[string, string, string | Buffer, boolean]>([
    ["marked", "abc", `${bom}abc`, true],
    ["plain", "abc", "abc", true],
    ["new/one", `${bom}${bom}abc`, `${bom}abc`, false],
    ["windows", "c\nd\n", "c\r\nd\r\n", true],
    ["national", "文\n", Buffer.from("cec40a", "hex"), true]
  ])("%s", ([name, content, expected, existed]) =>
    Effect.gen(function* () {
      const result = yield* FileMutationV2.use((files) =>
        files.writeTextPreservingBom({ call, target: at(name), content })
      )
      assert.deepStrictEqual(result, { operation: "write", target: at(name).canonical, resource: name, existed })
      // Compares bytes, because decoding both sides could hide a wrong mark or encoding.
      assert.deepStrictEqual(contentOf(name), Buffer.from(expected))
    }).pipe(files)
  )
})

it.live("doesn't overwrite a file whose content is not the expected one", () =>
  Effect.gen(function* () {
    const { create, remove, write, writeIfUnchanged, writeTextPreservingBom } = yield* FileMutationV2
    const target = at("里/new")
    assert.isFalse((yield* create({ target, content: "1" })).existed)
    const tagOf = <E extends { readonly _tag: string }>(work: Effect.Effect<unknown, E>) =>
      Effect.map(Effect.flip(work), ({ _tag }) => _tag)
    assert.strictEqual(yield* tagOf(create({ target, content: "2" })), "FileMutation.TargetExistsError")
    // Only describes the write; it runs when `tagOf` is yielded below. The file holds "1", so the
    // empty `expected` can't match.
    const stale = writeIfUnchanged({ target, expected: new Uint8Array(), content: "2" })
    assert.strictEqual(yield* tagOf(stale), "FileMutation.StaleContentError")
    assert.strictEqual(contentOf("里/new").toString(), "1")
    yield* writeIfUnchanged({ target, expected: Buffer.from("1"), content: "2" })
    assert.strictEqual(contentOf("里/new").toString(), "2")
    assert.isTrue((yield* write({ target, content: "3" })).existed)

    assert.deepInclude(yield* remove({ target }), { operation: "remove", existed: true })
    assert.deepInclude(yield* remove({ target }), { operation: "remove", existed: false })
    assert.isFalse(existsSync(target.canonical))
    // Stands after the other steps, so that they are checked on systems without named pipes too.
    skipWithout("named pipes")
    // Opening the pipe would block forever.
    execFileSync("mkfifo", ["pipe"], { cwd: directory })
    for (const name of ["picture.png", "pipe"]) {
      assert.strictEqual(
        yield* tagOf(writeTextPreservingBom({ call, target: at(name), content: "text" })),
        "ToolCallError"
      )
    }
  }).pipe(files)
)
