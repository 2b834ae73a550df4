import { execFileSync, spawn } from "node:child_process"
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect, type Scope } from "effect"
import { cacheFolder, RepositoryCache } from "#server/config/v2/reference/cache.ts"
import { parseRemote } from "#server/config/v2/reference/repository.ts"
import { repositoryCache } from "#server/project/v2/repository-cache.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { freePort } from "#test/free-port.ts"
import { folderWith } from "#test/tool.ts"

const git = (cwd: string, ...args: readonly string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd, stdio: "pipe" }).toString()

/** Serves the repositories of a folder until the test ends. */
const serve = (folder: string): Effect.Effect<number, never, Scope.Scope> =>
  Effect.acquireRelease(
    Effect.promise(async () => {
      const port = await freePort()
      const options = ["--reuseaddr", "--export-all", `--base-path=${folder}`, "--listen=127.0.0.1", `--port=${port}`]
      const daemon = spawn(join(git(folder, "--exec-path").trim(), "git-daemon"), options, { stdio: "ignore" })
      for (let attempt = 0; attempt < 50; attempt++) {
        try {
          git(folder, "ls-remote", `git://127.0.0.1:${port}/data`)
          break
        } catch {
          await sleep(50)
        }
      }
      return { port, daemon }
    }),
    ({ daemon }) => Effect.sync(() => daemon.kill())
  ).pipe(Effect.map(({ port }) => port))

it.live("clones a repository once, updates its branch, and refuses an unsafe address", () =>
  Effect.gen(function* () {
    const origin = folderWith({ "data/数据.txt": "one" })
    const data = join(origin, "data")
    const commit = (text: string) => {
      writeFileSync(join(data, "数据.txt"), text)
      git(data, "add", ".")
      git(data, "commit", "--quiet", "-m", text)
    }
    git(data, "init", "--quiet", "--initial-branch=main")
    commit("one")
    const port = yield* serve(origin)
    const { ensure } = yield* RepositoryCache
    const reference = parseRemote(`git://127.0.0.1:${port}/data`)
    const copy = join(cacheFolder({ reference }), "数据.txt")

    yield* Effect.all([ensure({ reference, refresh: true }), ensure({ reference, refresh: true })], { concurrency: 2 })
    assert.strictEqual(readFileSync(copy, "utf8"), "one")
    commit("two")
    yield* ensure({ reference, refresh: false })
    assert.strictEqual(readFileSync(copy, "utf8"), "one")
    // A power failure may leave these locks.
    for (const name of ["index.lock", "shallow.lock"]) writeFileSync(join(copy, "../.git", name), "")
    yield* ensure({ reference, refresh: true })
    assert.strictEqual(readFileSync(copy, "utf8"), "two")

    const branch = { reference, branch: "gone", refresh: true }
    assert.strictEqual((yield* Effect.flip(ensure(branch)))._tag, "CloneFailedError")
    const marker = join(origin, "ran")
    const program = { ...reference, segments: ["x"], remote: `ext::touch ${marker}` }
    assert.include((yield* Effect.flip(ensure({ reference: program, refresh: true }))).message, "not allowed")
    assert.isFalse(existsSync(marker))
    assert.lengthOf(readdirSync(Path.repos), 1)
  }).pipe(Effect.scoped, Effect.provide(LayerNode.compile(repositoryCache)))
)
