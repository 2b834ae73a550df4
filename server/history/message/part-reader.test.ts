/*
 * Checks that a cache handle opened before another connection's commit can no longer store what it
 * read, while a later handle can.
 */
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { makeKnownParts } from "#server/history/message/part-reader.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { scratchFolder } from "#test/scratch.ts"

it.live("parts that were read before another server's change are not cached after it", () => {
  const file = join(scratchFolder(), "苍鹭.db")
  return Effect.gen(function* () {
    const openKnown = yield* makeKnownParts((yield* Database).db, yield* EventV2)
    const slow = yield* openKnown()
    const other = new DatabaseSync(file)
    other.exec("CREATE TABLE other (id)")
    other.close()
    // Opening again notices the new `data_version`, clears the cache and raises `changes` from 1
    // to 2, so `slow`, opened at 1, stores nothing.
    const quick = yield* openKnown()
    slow.keep("a", [], 1)
    quick.keep("b", [], 1)
    const { get } = yield* openKnown()
    // An empty list counts as cached, while undefined means that nothing was kept.
    assert.deepStrictEqual([get("a"), get("b")], [undefined, []])
  }).pipe(
    Effect.provide(
      LayerNode.compile(LayerNode.group([Database.node, EventV2.node]), [[Database.node, Database.at(file)]])
    )
  )
})
