import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { type Database, type Migration, openDatabase } from "#desktop/local/storage/database.ts"
import { scratchFolder } from "#test/scratch.ts"

const notes = { name: "notes", sql: "CREATE TABLE note (text TEXT) STRICT" }
const stars = { name: "stars", sql: "ALTER TABLE note ADD stars INTEGER DEFAULT 0" }
const add = (database: Database, text: string) => database.run("INSERT INTO note (text) VALUES (:text)", { text })

function opener() {
  const path = join(scratchFolder(), "local.db")
  return (...migrations: Migration[]) => {
    const database = openDatabase(path, migrations)
    onTestFinished(database.close)
    return database
  }
}

test("a migration runs once, in a transaction", () => {
  const open = opener()
  add(open(notes), "引言")
  expect(() => add(open(notes, { ...stars, sql: `${stars.sql}; nonsense` }), "方法")).toThrow("syntax error")
  expect(open(notes, stars).all("SELECT * FROM note")).toEqual([{ text: "引言", stars: 0 }])
})

test("an older version goes on working after a compatible migration, and refuses the database after any other", () => {
  const open = opener()
  add(open(notes, { ...stars, isCompatible: true }), "引言")
  add(open(notes), "方法")
  expect(open(notes, stars).all("SELECT * FROM note")).toEqual([
    { text: "引言", stars: 0 },
    { text: "方法", stars: 0 }
  ])
  open(notes, stars, { name: "drafts", sql: "ALTER TABLE note RENAME TO draft" }).all("SELECT * FROM draft")
  expect(() => add(open(notes, stars), "结果")).toThrow(expect.objectContaining({ code: "newer_data" }))
})

test("a failed transaction is rolled back, and a nested one rolls back only its own changes", () => {
  const database = opener()(notes)
  const failing = () =>
    database.transaction(() => {
      add(database, "废稿")
      throw new Error("refused")
    })
  expect(failing).toThrow("refused")
  expect(() => database.transaction(async () => add(database, "废稿"))).toThrow("synchronous")
  database.transaction(() => {
    add(database, "引言")
    expect(failing).toThrow("refused")
  })
  expect(database.all("SELECT text FROM note")).toEqual([{ text: "引言" }])
})
