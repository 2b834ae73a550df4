import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { onTestFinished } from "vitest"
import { exchangeVersion } from "#server/project/snapshot/revert/exchange-version.ts"
import { scratchFolder } from "#test/scratch.ts"

const memoryDisk = "/dev/shm"

function otherDisk() {
  if (!existsSync(memoryDisk)) return scratchFolder()
  const folder = mkdtempSync(join(memoryDisk, "quorvel-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

it.live.each<[string, () => string]>([
  ["the same disk", scratchFolder],
  ["another disk", otherDisk]
])("exchanges the two versions of a file, also with one on %s, and back", ([, newFolder]) =>
  Effect.gen(function* () {
    const folder = scratchFolder({ "论文.tex": "earlier" })
    const file = join(folder, "论文.tex")
    const version = join(newFolder(), "论文.tex")
    writeFileSync(version, "later")
    const read = () => [file, version].map((path) => readFileSync(path, "utf8"))
    yield* exchangeVersion({ file, version })
    assert.deepStrictEqual(read(), ["later", "earlier"])
    yield* exchangeVersion({ file, version })
    assert.deepStrictEqual(read(), ["earlier", "later"])
    assert.deepStrictEqual(readdirSync(folder), ["论文.tex"])

    rmSync(file)
    yield* exchangeVersion({ file, version })
    assert.deepStrictEqual(read(), ["later", "later"])

    rmSync(version)
    assert.strictEqual((yield* Effect.flip(exchangeVersion({ file, version })))._tag, "VersionGoneError")
    assert.strictEqual(readFileSync(file, "utf8"), "later")
  })
)

it.live.each<[string, () => string]>([
  ["the same disk", scratchFolder],
  ["another disk", otherDisk]
])(
  "puts a new file back into the project from %s, and moves it out again with what was written since",
  ([, newFolder]) =>
    Effect.gen(function* () {
      const folder = scratchFolder()
      const file = join(folder, "章节", "三.md")
      const version = join(newFolder(), "三.md")
      writeFileSync(version, "她的一章")
      yield* exchangeVersion({ file, version, isNew: true })
      assert.deepStrictEqual([readFileSync(file, "utf8"), existsSync(version)], ["她的一章", false])

      writeFileSync(file, "她的一章，改过")
      yield* exchangeVersion({ file, version, isNew: true, isExchanged: true })
      assert.deepStrictEqual([readdirSync(join(folder, "章节")), readFileSync(version, "utf8")], [[], "她的一章，改过"])

      // She has written another file of this name.
      writeFileSync(file, "另一章")
      yield* exchangeVersion({ file, version, isNew: true })
      assert.deepStrictEqual(
        [file, version].map((path) => readFileSync(path, "utf8")),
        ["她的一章，改过", "另一章"]
      )
    })
)

it.live.runIf(process.platform === "linux")("exchanges a database only when no program has it open", () =>
  Effect.gen(function* () {
    const file = join(scratchFolder(), "观测.db")
    const version = join(scratchFolder({ "观测.db": "earlier" }), "观测.db")
    const database = new DatabaseSync(file)
    database.exec("CREATE TABLE rows (id)")
    assert.strictEqual((yield* Effect.flip(exchangeVersion({ file, version })))._tag, "PlatformError")
    database.exec("INSERT INTO rows VALUES (1)")
    database.close()
    yield* exchangeVersion({ file, version })
    assert.strictEqual(readFileSync(file, "utf8"), "earlier")
  })
)
