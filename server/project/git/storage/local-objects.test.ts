import { basename, join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { listLocalObjects } from "#server/project/git/storage/local-objects.ts"
import { scratchFolder } from "#test/scratch.ts"

it.effect("a pack that lost its index, while another program kept it from being deleted, is to be removed", () =>
  Effect.gen(function* () {
    const left = ["pack-1.pack", "pack-1.rev", "tmp_pack_2"]
    const store = scratchFolder(Object.fromEntries(left.map((name) => [join("objects/pack", name), ""])))
    const { packs, unfinished } = yield* listLocalObjects(store, { cwd: store })
    assert.deepStrictEqual(packs, [])
    assert.sameMembers(
      unfinished.map(({ path }) => basename(path)),
      left
    )
  })
)
