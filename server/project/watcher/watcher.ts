// Publishes events for files that change on disk, so that pages can update and a change of the branch is noticed.

import { watch } from "node:fs"
import { join } from "node:path"
import { Cause, Context, Effect, FiberSet, Latch, Layer, Schedule } from "effect"
import { Event } from "#common/records/event.ts"
import { ConfigV2, settingsOf } from "#server/config/location/config.ts"
import { Git } from "#server/project/git/git.ts"
import { ignoreList } from "#server/project/watcher/ignore.ts"
import { type Change, watchTree } from "#server/project/watcher/tree.ts"
import { errorMessage, rootCause } from "#server/runtime/error/text.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"

/** A commit changes the branch and not HEAD, but it locks HEAD meanwhile. */
const HEAD_FILES = new Set<string | null>(["HEAD", "HEAD.lock"])

/** This service has no operations: it watches as long as the services of its location live. */
export class FileWatcher extends Context.Service<FileWatcher, object>()("@kestrune/v2/FileWatcher") {
  static readonly layer = Layer.effect(FileWatcher, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: FileWatcher,
    layer: FileWatcher.layer,
    dependencies: [ConfigV2.node, EventV2Bridge.node, FSUtil.node, Git.node, Location.node]
  })
}

function* make() {
  const config = yield* ConfigV2
  const events = yield* EventV2Bridge
  const fs = yield* FSUtil
  const git = yield* Git
  const { vcs, ...location } = yield* Location
  const { directory } = location
  const builtAt = Date.now()
  const fork = yield* FiberSet.makeRuntime<never, unknown, never>()
  const report = (change: Change) => void fork(events.publish(Event.FileChanged, change, { location }))

  /** Waits until the folder becomes a repository, for instance through a command in a terminal. */
  const waitForRepository = Effect.scoped(
    Effect.gen(function* () {
      const repositoryCreated = Latch.makeUnsafe()
      yield* Effect.acquireRelease(
        Effect.try(() =>
          watch(directory, { persistent: false }, (_, name) => name === ".git" && repositoryCreated.openUnsafe())
        ),
        (watcher) => Effect.sync(() => watcher.close())
      )
      if (!(yield* fs.exists(join(directory, ".git")))) yield* repositoryCreated.await
      // The folder ".git" exists a moment before git can read it.
      const isReadable = Effect.map(git.repo.discover(directory), (found) => found !== undefined)
      yield* Effect.repeat(isReadable, { until: Boolean, schedule: Schedule.spaced("200 millis"), times: 20 })
      if (!(yield* isReadable)) yield* Effect.never
    })
  )

  /** Watches HEAD. Every open folder has this watch, so it uses Node's watcher and not the native package. */
  const watchHead = Effect.fnUntraced(function* (ignored: readonly string[]) {
    const gitDirectory = (yield* git.repo.discover(directory))?.gitDirectory
    if (gitDirectory === undefined) return
    const folder = yield* Effect.orElseSucceed(fs.realPath(gitDirectory), () => gitDirectory)
    if ([".git", gitDirectory, folder].some((name) => ignored.includes(name))) return

    const change = { file: join(folder, "HEAD"), event: "change" } as const
    // Git replaces HEAD by renaming, which would end a watch of the file itself.
    const watcher = yield* Effect.acquireRelease(
      Effect.try(() => watch(folder, { persistent: false }, (_, name) => HEAD_FILES.has(name) && report(change))),
      (watcher) => Effect.sync(() => watcher.close())
    )
    watcher.on("error", (error) => fork(logFailure(error)))
    // A change between the first read of the branch and the start of the watch must not be missed.
    if (vcs === undefined || (yield* fs.stat(change.file)).modifiedMs >= builtAt) report(change)
    yield* Effect.never
  }, Effect.scoped)

  const logFailure = (error: Error) =>
    Effect.logError("failed to subscribe", { directory, cause: errorMessage(rootCause(error)) })

  const start = Effect.gen(function* () {
    if (yield* Flag.KESTRUNE_EXPERIMENTAL_DISABLE_FILEWATCHER) return
    const ignored = settingsOf(yield* config.entries()).flatMap(({ watcher }) => watcher?.ignore ?? [])
    const watchesFiles = yield* Flag.KESTRUNE_EXPERIMENTAL_FILEWATCHER
    const watchRepository = Effect.gen(function* () {
      if (vcs === undefined) yield* waitForRepository
      if (watchesFiles) fork(Effect.catch(watchTree(directory, ignoreList(directory, ignored), report), logFailure))
      yield* watchHead(ignored)
    })
    fork(Effect.catch(watchRepository, logFailure))
  })
  yield* Effect.catchCause(start, (cause) =>
    Effect.logError("failed to init watcher service", { cause: Cause.pretty(cause) })
  )

  return FileWatcher.of({})
}
