import { execFileSync } from "node:child_process"
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join, relative } from "node:path"
import { assert, it } from "@effect/vitest"
import { ConfigProvider, Effect, Layer, References } from "effect"
import type { Change } from "#server/project/watcher/tree.ts"
import { FileWatcher } from "#server/project/watcher/watcher.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { eventually } from "#test/programs.ts"
import { folderWith } from "#test/tool.ts"

/** A watched folder, which is a repository if `vcs` is set. */
const watched = Effect.fnUntraced(function* (
  switches: object,
  files: Readonly<Record<string, string>> = {},
  { vcs }: { vcs?: "git" } = { vcs: "git" }
) {
  const directory = folderWith(files)
  const git = (...args: readonly string[]) => execFileSync("git", args, { cwd: directory, stdio: "ignore" })
  if (vcs) git("init")
  const seen: string[] = []
  const events = Layer.mock(EventV2Bridge, {
    publish: ({ type }, data, options) =>
      Effect.sync(() => {
        const { event, file } = data as Change
        seen.push(`${event} ${withSlashes(relative(options!.location!.directory, file))}`)
        return { id: "evt_1", type, data }
      })
  })
  const location = Layer.succeed(Location, { directory, project: { id: "p", directory }, ...(vcs && { vcs }) })
  yield* Layer.build(
    LayerNode.compile(FileWatcher.node, [
      [Location.node, location],
      [EventV2Bridge.node, events]
    ])
  ).pipe(
    Effect.provideService(ConfigProvider.ConfigProvider, ConfigProvider.fromUnknown(switches)),
    Effect.provideService(References.MinimumLogLevel, "Warn")
  )

  const write = (name: string) => {
    mkdirSync(dirname(join(directory, name)), { recursive: true })
    writeFileSync(join(directory, name), String(Math.random()))
  }
  /** Repeats the change, since nothing tells when the watch has started. */
  const noticed = (notice: string, act: () => unknown = () => {}) =>
    eventually(() => seen.includes(notice) || (act(), false))
  return { directory, git, seen, write, noticed }
})

const on = { KESTRUNE_EXPERIMENTAL_FILEWATCHER: "true" }

it.live("reports added, changed and deleted files, except for ignored ones", () =>
  Effect.gen(function* () {
    const ignored = ["node_modules/a.js", "章/main.log", "数据/raw.csv"]
    const settings = { "kestrune.json": JSON.stringify({ watcher: { ignore: ["数据"] } }) }
    const files = Object.fromEntries([...ignored, "章/一.tex", "章/build/a"].map((name) => [name, ""]))
    const { directory, seen, write, noticed } = yield* watched(on, { ...files, ...settings })
    yield* noticed("change 章/一.tex", () => write("章/一.tex"))
    for (const name of [...ignored, "章/二.tex", "章/build/a"]) write(name)
    rmSync(join(directory, "章/一.tex"))
    for (const notice of ["add 章/二.tex", "change 章/build/a", "unlink 章/一.tex"]) yield* noticed(notice)
    assert.isEmpty(seen.filter((notice) => ignored.some((name) => notice.endsWith(name))))
  })
)

it.live("watches the files of a folder that becomes a repository while it is open", () =>
  Effect.gen(function* () {
    const { git, write, noticed } = yield* watched(on, { "a.tex": "" }, {})
    git("init")
    yield* noticed("change a.tex", () => write("a.tex"))
  })
)

it.live("watches all folders of a tree that is moved in", () =>
  Effect.gen(function* () {
    const { directory, write, noticed } = yield* watched(on, { "a.tex": "" })
    yield* noticed("change a.tex", () => write("a.tex"))
    renameSync(folderWith({ "章/节/一.tex": "" }), join(directory, "旧稿"))
    yield* noticed("change 旧稿/章/节/一.tex", () => write("旧稿/章/节/一.tex"))
  })
)

it.live("continues to watch a folder that was renamed or deleted and exists again", () =>
  Effect.gen(function* () {
    const { directory, seen, write, noticed } = yield* watched(on, { "章/一.tex": "" })
    yield* noticed("change 章/一.tex", () => write("章/一.tex"))
    const away = `${directory} 旧`
    for (const [name, leave, comeBack] of [
      ["二.tex", () => renameSync(directory, away), () => renameSync(away, directory)],
      ["三.tex", () => rmSync(directory, { recursive: true }), () => mkdirSync(directory)]
    ] as const) {
      leave()
      yield* noticed("unlink ")
      comeBack()
      yield* noticed("add ")
      write(name)
      yield* noticed(`add ${name}`)
      seen.length = 0
    }
  })
)

it.live("reports every commit and change of the branch, and other changes only if that is enabled", () =>
  Effect.gen(function* () {
    const { git, seen, write, noticed } = yield* watched({})
    const commit = ["-c", "user.name=a", "-c", "user.email=a@test", "commit", "--allow-empty", "-m", "初稿"]
    for (const change of [["symbolic-ref", "HEAD", "refs/heads/一稿"], commit, commit]) {
      seen.length = 0
      write("a.tex")
      yield* noticed("change .git/HEAD", () => git(...change))
      assert.deepStrictEqual([...new Set(seen)], ["change .git/HEAD"])
    }
  })
)

it.live('leaves the branch alone when ".git" is ignored', () =>
  Effect.gen(function* () {
    const { git, seen, write, noticed } = yield* watched(on, {
      "a.tex": "",
      "kestrune.json": '{"watcher":{"ignore":[".git"]}}'
    })
    yield* noticed("change a.tex", () => write("a.tex"))
    git("symbolic-ref", "HEAD", "refs/heads/二稿")
    write("b.tex")
    yield* noticed("add b.tex")
    assert.notInclude(seen, "change .git/HEAD")
  })
)
