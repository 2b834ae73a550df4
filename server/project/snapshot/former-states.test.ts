import { existsSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { Git } from "#server/project/git/git.ts"
import { dropFormerStates } from "#server/project/snapshot/former-states.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { newFolder, sh } from "#test/repository.ts"

it.live("keeps the current state of a large file, and the newest of its former states", () =>
  Effect.gen(function* () {
    const { storage } = yield* Git
    const worktree = newFolder()
    const repository = yield* storage.create({ worktree, gitDirectory: join(newFolder(), "store") })
    const saved: string[] = []
    const save = Effect.fnUntraced(function* (text: string) {
      sh(worktree, `(head -c 3000000 /dev/zero; echo ${text}) > 论文.docx; echo ${text} > 笔记.md`)
      yield* storage.refresh({ repository, scope: "." })
      const [large = "", small = ""] = ["论文.docx", "笔记.md"].map((name) => {
        const id = sh(worktree, `git hash-object ${name}`).trim()
        return join(repository.gitDirectory, "objects", id.slice(0, 2), id.slice(2))
      })
      saved.push(large)
      for (const file of [large, small]) utimesSync(file, saved.length, saved.length)
      return small
    })
    const drop = dropFormerStates(repository, (work) => work, 4_000_000)
    const there = () => saved.map((file) => existsSync(file))

    const notes = yield* save("1")
    yield* drop
    // The oldest state was the current one until now.
    yield* save("2")
    yield* save("3")
    yield* drop
    assert.deepStrictEqual([there(), existsSync(notes)], [[true, false, true], true])
  }).pipe(Effect.provide(LayerNode.compile(Git.node)))
)
