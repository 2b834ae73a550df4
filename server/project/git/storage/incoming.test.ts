import { readdirSync } from "node:fs"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { GitError, gitOutput } from "#server/project/git/run.ts"
import { writeApart } from "#server/project/git/storage/incoming.ts"
import { newFolder, sh } from "#test/repository.ts"

it.live("takes over what git has written only if all of it succeeds", () =>
  Effect.gen(function* () {
    const store = newFolder("git init -q --bare")
    const write = (text: string, ending: Effect.Effect<void, Error> = Effect.void) =>
      writeApart(store, (environment) => {
        const options = { cwd: store, environment: { GIT_DIR: store, ...environment }, stdin: text }
        return Effect.tap(gitOutput(["hash-object", "-w", "--stdin"], options), () => ending)
      })
    const objects = () => sh(store, "find . -path './*/??/*' | wc -l").trim()
    yield* Effect.flip(write("1", Effect.fail(new GitError({ message: "No space left on device" }))))
    assert.strictEqual(objects(), "0")
    const ids = yield* Effect.forEach(["1", "2", "1"], (text) => write(text))
    assert.deepStrictEqual([objects(), sh(store, `git cat-file blob ${ids[2]}`)], ["2", "1"])
    assert.notInclude(readdirSync(store), "incoming")
  })
)
