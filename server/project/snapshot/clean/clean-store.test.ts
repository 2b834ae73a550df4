import { existsSync, mkdirSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { cleanStore, executeCleaning, planCleaning } from "#server/project/snapshot/clean/clean-store.ts"
import { cleanStores, linkBorrowed } from "#server/project/snapshot/clean/clean-up.ts"
import { findReferences } from "#server/project/snapshot/clean/references.ts"
import { Snapshot } from "#server/project/snapshot/snapshot.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { showFreeBytes } from "#test/free-space.ts"
import { instanceIn } from "#test/instance.ts"
import { newFolder, newRepository, sh, stateOf } from "#test/repository.ts"
import { withConfig } from "#test/with-config.ts"

const hourMs = 60 * 60 * 1000
const nobody = {
  files: new Map(),
  unfinished: new Set<string>(),
  additions: new Set<string>(),
  heldSince: Infinity,
  newestDatabaseMs: 0
}

/** Makes the store look as if it had last been used yesterday. */
function age(store: string) {
  const yesterday = new Date(Date.now() - 24 * hourMs)
  for (const name of readdirSync(store, { recursive: true, encoding: "utf8" })) {
    utimesSync(join(store, name), yesterday, yesterday)
  }
  rmSync(join(store, "captures"))
}

it.live.each(["loose", "packed"])("keeps %s objects that a step needs again while they are to be removed", (kind) => {
  const folder = newFolder("mkdir 章; echo 0 > 章/论文.tex; echo 0 > 笔记.md")
  const store = join(Path.data, "snapshot", Hash.fast(`${folder}\0.`))
  const change = Effect.fnUntraced(function* (text: number) {
    const snapshots = yield* Snapshot
    const before = yield* snapshots.track()
    assert.isDefined(before)
    sh(folder, `echo ${text} | tee 章/论文.tex > 笔记.md; head -c 100000 /dev/zero | tr '\\0' ${text} > 数据`)
    return (yield* snapshots.patch(before))?.patch
  })
  const work = Effect.gen(function* () {
    for (const text of [1, 2, 3]) yield* change(text)
    if (kind === "packed") yield* cleanStore(store, nobody, hourMs)
    age(store)
    yield* change(4)

    const first = stateOf(folder)
    const plan = yield* planCleaning(store, nobody, hourMs)
    const patches = [yield* change(1), yield* change(5), yield* change(2)].filter((patch) => patch !== undefined)
    // The server may end at any time.
    yield* Effect.timeoutOption(executeCleaning(plan), "30 millis")
    yield* executeCleaning(plan)
    yield* cleanStore(store, nobody, hourMs)

    const last = stateOf(folder)
    const snapshots = yield* Snapshot
    const { undo, kept } = yield* snapshots.revert(patches, () => Effect.void)
    assert.deepStrictEqual([kept, stateOf(folder)], [[], first])
    yield* snapshots.restore(undo)
    assert.deepStrictEqual(stateOf(folder), last)
  })
  return Effect.scopedWith((scope) =>
    Effect.provideService(work, InstanceRef, { ...instanceIn(folder, scope), worktree: "/" })
  ).pipe(withConfig(Snapshot.node, {}))
})

it.live.each([
  ["links", ""],
  ["copies", "mkdir .git/objects/pack/pack-1.pack"]
])("%s what a store of an earlier version has borrowed from a repository", ([, setup]) => {
  const folder = newRepository(`seq 999 | tee 论文.tex > 笔记.md; ${setup}`)
  const store = join(Path.data, "snapshot", Hash.fast(`${folder}\0.`))
  const work = Effect.gen(function* () {
    const snapshots = yield* Snapshot
    const first = stateOf(folder)
    const before = yield* snapshots.track()
    sh(store, `rm -r objects/*; mkdir objects/info; echo '${folder}/.git/objects' > objects/info/alternates`)
    sh(folder, "echo 1 > 论文.tex")
    const patch = (yield* snapshots.patch(before!))?.patch
    yield* linkBorrowed(Path.data)
    if (setup !== "") yield* cleanStore(store, nobody, hourMs)
    sh(folder, "rm -rf .git")
    yield* snapshots.revert([patch!], () => Effect.void)
    assert.deepStrictEqual(stateOf(folder), first)
  })
  return Effect.scopedWith((scope) => Effect.provideService(work, InstanceRef, instanceIn(folder, scope))).pipe(
    withConfig(Snapshot.node, {})
  )
})

it.live("keeps a pack of the project while it needs no space, and then only what is used of it", () => {
  const picture = "head -c 1000000 /dev/urandom > 图.pdf; git add -A; git commit -qm 1"
  const folder = newRepository(`${picture}; ${picture}; git gc -q`)
  const store = join(Path.data, "snapshot", Hash.fast(`${folder}\0.`))
  const packs = () => readdirSync(join(store, "objects/pack")).filter((name) => name.endsWith(".pack"))
  const work = Effect.gen(function* () {
    const { hash = "" } = (yield* (yield* Snapshot).track()) ?? {}
    const clean = cleanStore(store, { ...nobody, unfinished: new Set([hash]) }, 0)
    const linked = packs()
    yield* clean
    assert.deepStrictEqual(packs(), linked)
    sh(folder, "rm -rf .git")
    yield* clean
    assert.strictEqual(packs().length, 1)
    assert.isBelow(statSync(join(store, "objects/pack", packs()[0]!)).size, 1_100_000)
    assert.strictEqual(sh(store, `git cat-file blob ${hash}:图.pdf | md5sum`), sh(folder, "md5sum < 图.pdf"))
  })
  return Effect.scopedWith((scope) => Effect.provideService(work, InstanceRef, instanceIn(folder, scope))).pipe(
    withConfig(Snapshot.node, {})
  )
})

it.live("deletes the oldest large versions if the disk has become fuller", () => {
  const folder = newFolder("echo 0 > 论文.tex; head -c 3000000 /dev/urandom > 数据.bin")
  const store = join(Path.data, "snapshot", Hash.fast(`${folder}\0.`))
  const work = Effect.gen(function* () {
    const snapshots = yield* Snapshot
    const files = new Map<string, Set<string>>()
    for (const text of [1, 2, 3]) {
      const before = yield* snapshots.track()
      sh(folder, `echo ${text} > 论文.tex; head -c 3000000 /dev/urandom > 数据.bin`)
      const patch = (yield* snapshots.patch(before!))?.patch
      files.set(patch!.hash, new Set(patch!.files))
    }
    age(store)
    const sizes = sh(Path.data, "find snapshot undone -type f -links 1 -printf '%s ' 2> /dev/null || true").trim()
    const stored = sizes.split(" ").reduce((sum, size) => sum + Number(size), 0)
    // A quarter of the whole space is 4 MB less than what is stored.
    showFreeBytes(3 * stored - 16_000_000)
    yield* cleanStore(store, { ...nobody, files }, hourMs)
    const exists = (name: string) => sh(store, `git cat-file -e ${name} 2> /dev/null && echo yes || echo no`).trim()
    const states = [...files.keys()].map((hash) => ["论文.tex", "数据.bin"].map((name) => exists(`${hash}:${name}`)))
    assert.deepStrictEqual(states, [
      ["yes", "no"],
      ["yes", "no"],
      ["yes", "yes"]
    ])
  })
  return Effect.scopedWith((scope) => Effect.provideService(work, InstanceRef, instanceIn(folder, scope))).pipe(
    withConfig(Snapshot.node, {}),
    Effect.ensuring(Effect.sync(showFreeBytes))
  )
})

it.live("frees what nobody needs even if there is no space left to pack the rest", () => {
  const store = join(Path.data, "snapshot", Hash.fast("full disk"))
  mkdirSync(store, { recursive: true })
  sh(store, "git init -q --bare; git config core.worktree /; echo 0 > 论文.tex")
  const unused = sh(store, "git hash-object -w 论文.tex").trim()
  const file = join(store, "objects", unused.slice(0, 2), unused.slice(2))
  const current = sh(store, "echo 1 > 论文.tex; git hash-object -w 论文.tex").trim()
  sh(store, `git update-index --add --cacheinfo 100644,${current},论文.tex; git write-tree`)
  const yesterday = new Date(Date.now() - 24 * hourMs)
  utimesSync(file, yesterday, yesterday)
  rmSync(join(store, "objects/pack"), { recursive: true })
  writeFileSync(join(store, "objects/pack"), "")
  return Effect.gen(function* () {
    yield* Effect.flip(cleanStore(store, nobody, hourMs))
    assert.isFalse(existsSync(file))
  })
})

it.live("keeps what was added to a growing file while a program runs that may delete the file", () => {
  const store = newFolder("git init -q --bare; git config core.worktree /; git read-tree --empty")
  const [needed, unneeded] = ["1", "2"].map((name) => join(store, "objects/pack", `growing-${name}`)) as [
    string,
    string
  ]
  const yesterday = new Date(Date.now() - 24 * hourMs)
  for (const file of [needed, unneeded]) {
    writeFileSync(file, "")
    utimesSync(file, yesterday, yesterday)
  }
  const notes = newFolder()
  writeFileSync(join(notes, "1.json"), JSON.stringify({ growing: [["结果.csv", { additions: needed }]] }))
  return Effect.gen(function* () {
    yield* cleanStore(store, yield* Effect.promise(() => findReferences([], notes)), hourMs)
    assert.deepStrictEqual([needed, unneeded].map(existsSync), [true, false])
  })
})

it.live("reads the conversations again only after a pause, also if a store can't be cleaned", () => {
  const data = newFolder("mkdir -p data/kestrune")
  const folder = join(data, "data/kestrune")
  const borrowing = join(folder, "snapshot", Hash.fast("full disk"), "objects/info")
  mkdirSync(borrowing, { recursive: true })
  writeFileSync(join(borrowing, "alternates"), folder)
  return Effect.gen(function* () {
    yield* cleanStores(folder)
    writeFileSync(join(folder, "kestrune.db"), "can't be read")
    yield* cleanStores(folder)
    yield* Effect.flip(cleanStores(folder, 0))
  })
})

it.live.each([
  ["was moved with its folder", "signed-out/data/kestrune/kestrune.db", 0, true],
  ["was deleted long ago", "kestrune-beta.db", 31, true],
  ["is missing since yesterday", "kestrune-beta.db", 1, false],
  ["is on a disk that isn't connected", "disk/kestrune.db", 31, false]
] as const)("looks for a database that %s", ([, name, days, isCleaning]) => {
  const root = newFolder("mkdir -p data/kestrune/snapshot-databases")
  const data = join(root, "data/kestrune")
  const entry = join(data, "snapshot-databases/1")
  new DatabaseSync(join(data, "kestrune.db")).close()
  writeFileSync(entry, join(root, name))
  const time = new Date(Date.now() - days * 24 * hourMs)
  utimesSync(entry, time, time)
  const store = join(data, "snapshot", Hash.fast("store"))
  mkdirSync(store, { recursive: true })
  return Effect.map(Effect.exit(cleanStores(data)), ({ _tag }) => assert.strictEqual(_tag === "Success", isCleaning))
})
