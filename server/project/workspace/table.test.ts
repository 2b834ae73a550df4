/*
 * Checks that writes to the workspace table wait while a second SQLite connection holds the write
 * lock, and complete once it commits.
 */
import { mkdtempSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { addProject } from "#server/project/identity/table.ts"
import { workspaceTable } from "#server/project/workspace/table.ts"
import { Database } from "#server/runtime/database/database.ts"
import { Path } from "#server/runtime/global.ts"

it.live("waits for another server's long transaction", () => {
  const file = join(mkdtempSync(join(Path.tmp, "workspaces-")), "kestrune.db")
  const change = Effect.gen(function* () {
    const { db } = yield* Database
    const table = workspaceTable(db)
    const other = new DatabaseSync(file)
    const empty = { name: "", branch: null, directory: null, extra: null, timeUsed: 0 }
    // Only describes the work; nothing runs until the loop forks it.
    const changes = Effect.andThen(
      addProject(db, { id: "p", worktree: "/论文" }),
      table.insert({ id: "w", type: "worktree", projectID: "p", ...empty })
    )
    for (const work of [changes, table.remove("w")]) {
      // Takes the write lock at once, though this transaction writes nothing.
      other.exec("BEGIN IMMEDIATE")
      const working = yield* Effect.forkChild(work)
      // Real time passes here, hence `it.live`: under the test clock, this sleep wouldn't end by
      // itself.
      yield* Effect.sleep("300 millis")
      other.exec("COMMIT")
      // Fails the test if the write gave up instead of waiting.
      yield* Fiber.join(working)
    }
    assert.deepStrictEqual(yield* table.list("p"), [])
  })
  return Effect.provide(change, Database.at(file))
})
