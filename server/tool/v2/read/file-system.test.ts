/*
 * Checks the reader of the read tool against real files and links in a temporary folder. One part
 * covers the order and paging of folder listings, the other how a file's content and name decide
 * between text, media and refusal. All files are prepared once, before the tests run, and are only
 * read afterwards.
 */
import { mkdirSync, truncateSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { ReadToolFileSystem } from "#server/tool/v2/read/file-system.ts"
import { pptOf } from "#test/office.ts"
import { createLink, skipWithout } from "#test/skip.ts"
import { folderWith } from "#test/tool.ts"

const png = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0])
/**
 * Several names hide or contradict the content: `图.dat` and `paper.bin` must be recognized by
 * their bytes, while `report.odt` is refused although it contains plain text.
 */
const folder = folderWith({
  "list/a": "",
  "list/C": "",
  "list/b/x": "",
  "five.txt": "一\n2\n3\n4\n五",
  "gbk.txt": encodeGb18030("论文\n"),
  "report.odt": "text",
  "data.txt": "a\0b",
  "paper.bin": "%PDF-1.7",
  "图.dat": png,
  "big.png": png,
  "组会.ppt": pptOf([["组会", "进展"]])
})
// The three links lead to the parent folder, to nothing and to a sibling folder. Only the last may
// appear in the listing.
createLink(folder, join(folder, "list/out"))
createLink("gone", join(folder, "list/broken"))
createLink("b", join(folder, "list/link"))
// Extends the image to one byte over the limit of 20 * 1024 * 1024 = 20971520 bytes, while its
// beginning stays that of an image.
truncateSync(join(folder, "big.png"), 20 * 1024 * 1024 + 1)
mkdirSync(join(folder, "empty"))

const files = <A, E>(use: (files: ReadToolFileSystem["Service"]) => Effect.Effect<A, E>) =>
  Effect.provide(ReadToolFileSystem.use(use), LayerNode.compile(ReadToolFileSystem.node))

it.effect("lists folders first, and omits links that lead out", () =>
  Effect.gen(function* () {
    skipWithout("links")
    const list = (page: object) => files((reader) => reader.list(join(folder, "list"), page))
    const { entries, truncated } = yield* list({})
    // A link to a folder is sorted and marked like a folder. Case is ignored, or "C" would come
    // before "a".
    assert.deepStrictEqual(
      entries.map(({ path }) => path),
      ["b/", "link/", "a", "C"]
    )
    assert.isFalse(truncated)
    // Offsets count from 1: offset 2 with limit 2 gives the second and third of four entries, and
    // `next` is 4.
    const page = { entries: entries.slice(1, 3), truncated: true, next: 4 }
    assert.deepStrictEqual(yield* list({ offset: 2, limit: 2 }), page)
    assert.deepStrictEqual(yield* list({ offset: 9 }), { entries: [], truncated: false })
  })
)

describe("reads", () => {
  const text = { type: "text-page", mime: "text/plain" }
  it.effect.each<[string, object, object]>([
    ["five.txt", { offset: 3, limit: 2 }, { ...text, content: "3\n4", offset: 3, truncated: true, next: 5 }],
    ["five.txt", { offset: 5 }, { ...text, content: "五", offset: 5, truncated: false }],
    ["gbk.txt", {}, { ...text, content: "论文", offset: 1, truncated: false }],
    ["paper.bin", {}, { type: "media", mime: "application/pdf", name: "paper.bin" }],
    ["图.dat", {}, { type: "media", mime: "image/png", name: "图.dat" }],
    [
      "组会.ppt",
      { offset: 3, limit: 2 },
      { type: "text-page", mime: "application/vnd.ms-powerpoint", content: "[Slide 1]\n组会", truncated: true, next: 5 }
    ],
    ["report.odt", {}, { message: "Cannot read binary file: report.odt" }],
    ["data.txt", {}, { message: "Cannot read binary file: data.txt" }],
    ["big.png", {}, { message: "Media exceeds 20971520 byte ingestion limit: big.png" }],
    ["five.txt", { offset: 6 }, { message: "Offset 6 is out of range" }],
    ["list", {}, { message: "Path is not a file: list" }]
  ])("%s %j", ([name, page, expected]) =>
    Effect.gen(function* () {
      // Turns a failure into an object with its message, so that one table can hold both results
      // and refusals.
      const found = yield* files((reader) =>
        Effect.match(reader.read(join(folder, name), name, page), {
          onSuccess: (shown): object => shown,
          onFailure: ({ message }) => ({ message })
        })
      )
      // Compares only the listed fields, so a row needn't repeat the data of a media file.
      assert.deepInclude(found, expected)
    })
  )
})
