// What the files of a database contain: after a crash, in a backup that is put back, and of deleted texts. And what is left of a damaged one.

import {
  closeSync,
  copyFileSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
  writeSync
} from "node:fs"
import { basename, dirname, join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { Effect, ManagedRuntime } from "effect"
import { describe, expect, test } from "vitest"
import { openDatabase } from "#desktop/local/storage/database.ts"
import { createDesktopDraftStore } from "#desktop/shell/storage/drafts.ts"
import { Database } from "#server/runtime/database/database.ts"
import { scratchFolder } from "#test/scratch.ts"

/** Every database of the program, with a way to write a chapter to it, and to read it back. */
const databases = {
  async conversations(file: string) {
    const runtime = ManagedRuntime.make(Database.at(file))
    const run = <A>(use: (db: Database["Service"]["db"]) => Effect.Effect<A, Error>) =>
      runtime.runPromise(Database.use(({ db }) => use(db)))
    return {
      write: (name: string, text: string) =>
        run((db) =>
          db.withTransaction(
            db`INSERT OR REPLACE INTO trusted_folder (directory, reach, time_created) VALUES (${name}, ${text}, 0)`
          )
        ),
      names: () =>
        run((db) =>
          Effect.map(db<{ name: string }>`SELECT directory AS name FROM trusted_folder`, (rows) =>
            rows.map(({ name }) => name)
          )
        ),
      close: () => runtime.dispose()
    }
  },
  async "LaTeX projects"(file: string) {
    const database = openDatabase(file, [
      { name: "text", sql: "CREATE TABLE text (name TEXT PRIMARY KEY, text TEXT) STRICT" }
    ])
    return {
      write: async (name: string, text: string) =>
        database.run("INSERT OR REPLACE INTO text VALUES (?, ?)", name, text),
      names: async () => database.all<{ name: string }>("SELECT name FROM text").map(({ name }) => name),
      close: async () => database.close()
    }
  },
  async "unsent texts"(file: string) {
    const drafts = createDesktopDraftStore(file)
    return {
      async write(name: string, text: string) {
        drafts.set(name, text)
        drafts.flush()
      },
      names: async () => chapters.filter((name) => drafts.get(name) !== null),
      close: async () => drafts.close()
    }
  }
}
const chapters = ["引言", "方法", "结果"]

/** Copies the files of a database that is in use, as they would be after a crash. */
function crash(file: string) {
  const copy = join(scratchFolder(), basename(file))
  for (const ending of endings) if (existsSync(file + ending)) copyFileSync(file + ending, copy + ending)
  return copy
}
const endings = ["", "-wal", "-shm", "-journal"]

describe.each(Object.entries(databases))("%s", (_, open) => {
  /** Writes a chapter in a new session, and returns what a crash in it would have left. */
  async function writeIn(file: string, name: string) {
    const database = await open(file)
    // More than fits into the log, so that parts of it have been applied.
    for (let length = 0; length < 200; length++) await database.write(name, "字".repeat(length * 100))
    const crashed = crash(file)
    await database.close()
    return crashed
  }

  async function namesIn(file: string) {
    const database = await open(file)
    const names = await database.names()
    await database.close()
    using reader = new DatabaseSync(file)
    expect(reader.prepare("PRAGMA integrity_check").get()).toEqual({ integrity_check: "ok" })
    return names
  }

  test.each([
    ["of this version", () => undefined],
    ["of an earlier version", enableLog]
  ])("a backup %s can be put back after a crash", async (_, prepare) => {
    const file = join(scratchFolder(), "a.db")
    await writeIn(file, "引言")
    prepare(file)
    const backup = crash(file)
    const crashed = await writeIn(file, "方法")
    expect(await namesIn(crash(crashed))).toEqual(["引言", "方法"])

    copyFileSync(backup, crashed)
    expect(await namesIn(crashed)).toEqual(["引言"])
    expect(readdirSync(dirname(crashed)).filter((name) => name.includes("-wal.foreign"))).toHaveLength(1)
  })

  test("a backup that was made after a crash is put back with its log", async () => {
    const file = join(scratchFolder(), "a.db")
    const backup = await writeIn(file, "引言")
    await writeIn(file, "方法")
    const crashed = await writeIn(file, "结果")
    for (const ending of ["", "-wal"]) copyFileSync(backup + ending, crashed + ending)
    expect(await namesIn(crashed)).toEqual(["引言"])
  })

  test("a crash while the tables were being updated is undone, but not in a backup", async () => {
    const file = join(scratchFolder(), "a.db")
    await writeIn(file, "引言")
    const backup = crash(file)
    await writeIn(file, "方法")
    using database = new DatabaseSync(file)
    database.exec(
      `PRAGMA cache_size = 1; BEGIN; CREATE TABLE copy AS SELECT randomblob(9999) FROM json_each('[1,2,3,4,5,6,7,8,9]')`
    )
    const crashed = crash(file)
    expect(existsSync(`${crashed}-journal`)).toBe(true)
    expect(await namesIn(crash(crashed))).toEqual(["引言", "方法"])

    copyFileSync(backup, crashed)
    expect(await namesIn(crashed)).toEqual(["引言"])
  })

  test("what was deleted is not in the file once the program has ended, also if an earlier version has left it there", async () => {
    const file = join(scratchFolder(), "a.db")
    const secret = "heron-7f3a ".repeat(5000)
    const isInFile = () => readFileSync(file).includes("heron-7f3a")
    async function write(name: string, text: string) {
      const database = await open(file)
      await database.write(name, text)
      await database.close()
    }
    await write("方法", "字".repeat(100_000))
    await write("引言", secret)
    expect(isInFile()).toBe(true)
    await write("引言", "新")
    expect(isInFile()).toBe(false)

    const { size } = statSync(file)
    const earlier = new DatabaseSync(file)
    earlier.exec(`CREATE TABLE earlier AS SELECT '${secret.repeat(20)}' AS text; DROP TABLE earlier`)
    earlier.exec("PRAGMA user_version = 0")
    earlier.close()
    expect(isInFile()).toBe(true)
    await write("结果", "新")
    expect(isInFile()).toBe(false)
    expect(statSync(file).size).toBeLessThan(size * 1.1)
    expect(await namesIn(file)).toEqual(["引言", "方法", "结果"])
  })
})

describe.each([
  ["conversations", databases.conversations],
  ["LaTeX projects", databases["LaTeX projects"]]
])("a damaged file with %s", (_, open) => {
  const kept = (file: string) => readdirSync(dirname(file)).filter((name) => /\.damaged-\d+$/.test(name))

  async function namesIn(file: string) {
    const database = await open(file)
    const names = await database.names()
    // A new chapter can be written.
    await database.write("讨论", "新")
    await database.close()
    return names
  }

  test.each([
    ["emptied", (file: string) => truncateSync(file, 0)],
    ["zeroed", (file: string) => writeFileSync(file, Buffer.alloc(statSync(file).size))],
    ["cut", (file: string) => truncateSync(file, 3 * PAGE)],
    ["with other bytes at its start", (file: string) => overwrite(file, 100, 12)]
  ])("that was %s is replaced by its copy, or by a new one", async (_, damage) => {
    const file = join(scratchFolder(), "a.db")
    for (const name of chapters) {
      const database = await open(file)
      await database.write(name, "字")
      await database.close()
    }
    damage(file)
    const damaged = readFileSync(file)
    expect(await namesIn(file)).toEqual([])
    expect(readFileSync(join(dirname(file), kept(file)[0]!))).toEqual(damaged)

    copyFileSync(file, `${file}.copy`)
    damage(file)
    expect(await namesIn(file)).toEqual(["讨论"])
    expect(kept(file)).toHaveLength(2)
    expect(await namesIn(file)).toEqual(["讨论"])
    expect(kept(file)).toHaveLength(2)
  })

  test.each([
    ["after the file was moved", (file: string) => renameSync(`${file}.damaged-1`, `${file}.rebuilt`), ["引言"]],
    ["but the user has removed the file", (file: string) => rmSync(`${file}.damaged-1`), []]
  ])("whose recovery was broken off %s is opened", async (_, prepare, expected) => {
    const file = join(scratchFolder(), "a.db")
    const database = await open(file)
    await database.write("引言", "字")
    await database.close()
    renameSync(file, `${file}.damaged-1`)
    writeFileSync(`${file}.damaged`, "")
    prepare(file)
    expect(await namesIn(file)).toEqual(expected)
    expect(existsSync(`${file}.damaged`)).toBe(false)
  })

  test("that has lost the list of its migrations is opened with all else", async () => {
    const file = join(scratchFolder(), "a.db")
    const database = await open(file)
    await database.write("引言", "字")
    await database.close()
    overwrite(file, (rootPageOf("migration", file) - 1) * PAGE, PAGE)
    expect(await namesIn(file)).toEqual(["引言"])
  })

  test("is rebuilt from all rows that can be read, and those of its copy", async () => {
    const file = join(scratchFolder(), "a.db")
    const database = await open(file)
    const names = Array.from({ length: 300 }, (_, index) => `第${index}章`)
    for (const name of names) await database.write(name, "字".repeat(300))
    await database.close()
    copyFileSync(file, `${file}.copy`)
    const last = statSync(file).size / PAGE - 1

    overwrite(file, (last - 20) * PAGE, PAGE)
    truncateSync(file, (last - 3) * PAGE)
    const damaged = readFileSync(file)
    expect(new Set(await namesIn(file))).toEqual(new Set(names))

    writeFileSync(file, damaged)
    rmSync(`${file}.copy`)
    const found = (await namesIn(file)).length
    expect(found).toBeGreaterThan(200)
    expect(found).toBeLessThan(300)
  })
})

const PAGE = 4096

function rootPageOf(table: string, file: string) {
  using database = new DatabaseSync(file)
  return Number(database.prepare("SELECT rootpage FROM sqlite_schema WHERE name = ?").get(table)?.["rootpage"])
}

function overwrite(path: string, start: number, length: number) {
  const file = openSync(path, "r+")
  writeSync(file, Buffer.alloc(length, 0xff), 0, length, start)
  closeSync(file)
}

/** Earlier versions left this on in a file that they had closed. */
function enableLog(file: string) {
  using database = new DatabaseSync(file)
  database.exec("PRAGMA journal_mode = WAL")
}
