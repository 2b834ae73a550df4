// The state of an open folder in git: its branch, changed files and patches.

import { resolve } from "node:path"
import { Context, Effect, Layer, Schema, Semaphore } from "effect"
import { compareNames } from "#common/file-name/name-order.ts"
import { isRecord } from "#common/json.ts"
import { Event } from "#common/records/event.ts"
import type { VcsFileDiff, VcsFileStatus, VcsMode } from "#common/records/vcs.ts"
import { GitCommands, type Scope, type StatusItem } from "#server/project/git/commands.ts"
import { emptyPatch, type LineCounts, patchesByFile } from "#server/project/git/diff.ts"
import { Git } from "#server/project/git/git.ts"
import { tryLstat } from "#server/project/git/name.ts"
import { type PatchError, scopeOf } from "#server/project/git/repository.ts"
import type { GitEffect } from "#server/project/git/run.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { contains } from "#server/runtime/file/path.ts"
import { currentInstance, InstanceRef, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { currentLocation, LocationServiceMap } from "#server/runtime/location.ts"

export class VcsPatchApplyError extends Schema.TaggedError<VcsPatchApplyError>()("VcsPatchApplyError", {
  message: Schema.String,
  reason: Schema.Literals(["non-git", "not-clean"])
}) {}

interface DiffOptions {
  /** Number of lines around each change. By default, the patch contains the whole file. */
  readonly context?: number
  /** Restricts the result to one file or folder. Its path is relative to the working tree. */
  readonly path?: string
}

/** File paths are relative to the working tree. Outside of git, all lists are empty. */
export class Vcs extends Context.Service<
  Vcs,
  {
    /** Starts watching the branch in the background. */
    readonly init: () => Effect.Effect<void>
    readonly branch: () => GitEffect<string | undefined>
    readonly defaultBranch: () => GitEffect<string | undefined>
    readonly status: () => GitEffect<readonly VcsFileStatus[]>
    /** Lists all changed files. If a file exceeds the size limits, its patch has no hunks. */
    readonly diff: (mode: VcsMode, options?: DiffOptions) => GitEffect<readonly VcsFileDiff[]>
    /** Returns all uncommitted changes as one patch, which `apply` accepts, or undefined outside of git. */
    readonly diffRaw: () => Effect.Effect<string | undefined, PatchError>
    /** With `skipApplied`, files that have their new content already don't make the patch fail. */
    readonly apply: (input: {
      readonly patch: string
      readonly skipApplied?: boolean
    }) => Effect.Effect<{ readonly applied: true }, VcsPatchApplyError>
  }
>()("@kestrune/Vcs") {
  static readonly layer = Layer.effect(Vcs, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Vcs,
    layer: Vcs.layer,
    dependencies: [EventV2Bridge.node, Git.node, GitCommands.node, LocationServiceMap.node]
  })
}

const PATCH_CONTEXT_LINES = 1_000_000
const MAX_PATCH_BYTES = 5_000_000
const MAX_TOTAL_PATCH_BYTES = 10_000_000
/**
 * These files are passed as arguments of a command. If there are more, the user has probably removed them from the
 * index on purpose.
 */
const MAX_UNLISTED = 200

function* make() {
  const { change, repo } = yield* Git
  const git = yield* GitCommands
  const currentBranch = yield* perInstance(followBranch)

  /**
   * Returns the tracked files that differ from the commit, and the untracked ones. Before the first commit, every file
   * is untracked.
   */
  const changesSince = Effect.fnUntraced(function* (scope: Scope, ref: string | undefined) {
    const [tracked, counts, status] = yield* Effect.all(
      [
        ref === undefined ? Effect.succeed([]) : git.diff(scope, ref),
        ref === undefined ? Effect.succeed(new Map<string, LineCounts>()) : git.stats(scope, ref),
        git.status(scope)
      ],
      { concurrency: "unbounded" }
    )
    const listed = new Set(tracked.map(({ file }) => file))
    const untracked = status.filter(({ file, code }) => ref === undefined || (code === "??" && !listed.has(file)))
    const newFiles = untracked.map(({ file }) => file)
    const allCounts = new Map([...counts, ...(yield* git.statUntracked(scope.worktree, newFiles))])
    const changes = { tracked, untracked, newFiles, status, counts: allCounts, unlisted: undefined }
    if (ref === undefined) return changes

    // Git reports a file as deleted if it is only missing in the index, for instance after a rename by the agent was
    // undone.
    const unlistedFiles = new Set(status.flatMap(({ file, code }) => (code === "??" && listed.has(file) ? file : [])))
    if (unlistedFiles.size === 0 || unlistedFiles.size > MAX_UNLISTED) return changes
    const unlisted: Scope = { ...scope, files: [...unlistedFiles] }
    const unlistedChanges = yield* git.diff(unlisted, ref)
    const withUnlistedChanges = (items: readonly StatusItem[]) => [
      ...items.filter(({ file }) => !unlistedFiles.has(file)),
      ...unlistedChanges
    ]
    const correctedCounts = new Map([...allCounts, ...(yield* git.stats(unlisted, ref))])
    return {
      ...changes,
      tracked: withUnlistedChanges(tracked),
      status: withUnlistedChanges(status),
      counts: correctedCounts,
      unlisted
    }
  })

  const head = ({ worktree }: Scope) => Effect.map(git.hasHead(worktree), (exists) => (exists ? "HEAD" : undefined))

  const forkPoint = Effect.fnUntraced(function* ({ worktree }: Scope) {
    const [current, root] = yield* Effect.all([git.branch(worktree), git.defaultBranch(worktree)], { concurrency: 2 })
    return root === undefined || root.name === current ? undefined : yield* git.mergeBase(worktree, root.ref)
  })

  const diff = Effect.fn("Vcs.diff")(function* (mode: VcsMode, options: DiffOptions = {}) {
    const scope = yield* currentScope(options.path)
    if (scope === undefined) return []
    const ref = yield* mode === "git" ? head(scope) : forkPoint(scope)
    if (mode === "branch" && ref === undefined) return []

    const context = Math.min(options.context ?? Infinity, PATCH_CONTEXT_LINES)
    const limits = { context, maxOutputBytes: MAX_TOTAL_PATCH_BYTES }
    const [{ tracked, untracked, newFiles, counts, unlisted }, trackedPatch] = yield* Effect.all(
      [changesSince(scope, ref), ref === undefined ? Effect.undefined : git.patch(scope, ref, limits)],
      { concurrency: 2 }
    )
    // One large data file must not use up the size limit for all files after it.
    const shownFiles = yield* Effect.filter(newFiles, (file) => isShown(scope, file, counts.get(file)), {
      concurrency: 8
    })
    const unlistedPatch = unlisted && ref !== undefined ? yield* git.patch(unlisted, ref, limits) : undefined
    const batches = [yield* git.patchUntracked(scope.worktree, shownFiles, limits), trackedPatch, unlistedPatch]
    const patches = new Map(batches.flatMap((batch) => (batch ? [...patchesByFile(batch)] : [])))
    const changed = [...tracked, ...untracked]
    const binaries = changed.filter(({ file }) => counts.get(file)?.isBinary)
    const utf16Diffs = yield* git.utf16(scope.worktree, ref, binaries, limits)
    let total = 0
    return withCounts(changed, new Map<string, Counted>([...counts, ...utf16Diffs])).map((item) => {
      const patch = utf16Diffs.get(item.file)?.patch ?? patches.get(item.file)
      total += Buffer.byteLength(patch ?? "")
      return { ...item, patch: patch === undefined || total > MAX_TOTAL_PATCH_BYTES ? emptyPatch(item.file) : patch }
    })
  })

  /**
   * Returns the open folder or a path in it, or undefined outside of git. The repository may have been created after
   * the instance was opened.
   */
  const currentScope = Effect.fnUntraced(function* (path?: string) {
    const { directory, project, ...instance } = yield* currentInstance
    const worktree = project.vcs === "git" ? instance.worktree : (yield* repo.discover(directory))?.worktree
    if (worktree === undefined || worktree === "/") return undefined
    const target = path === undefined ? directory : resolve(worktree, path)
    return contains(directory, target) ? ({ worktree, path: scopeOf(worktree, target) } satisfies Scope) : undefined
  })

  return Vcs.of({
    init: Effect.fn("Vcs.init")(function* () {
      const { project, scope } = yield* currentInstance
      // The delay keeps this from slowing down the first turn. A request for the branch starts the watch earlier.
      const watching = project.vcs === "git" ? Effect.flatten(currentBranch) : currentBranch
      const follow = Effect.ignoreCause(watching, { log: "Warn" })
      yield* Effect.forkIn(Effect.delay(follow, "1 second"), scope)
    }),
    branch: Effect.fn("Vcs.branch")(function* () {
      return (yield* currentScope()) && (yield* Effect.flatten(currentBranch))
    }),
    defaultBranch: Effect.fn("Vcs.defaultBranch")(function* () {
      const scope = yield* currentScope()
      if (scope === undefined) return undefined
      const { name } = (yield* git.defaultBranch(scope.worktree)) ?? {}
      // Falls back to the current branch, so that undefined means that there is no commit yet.
      return name ?? ((yield* git.hasHead(scope.worktree)) ? yield* git.branch(scope.worktree) : undefined)
    }),
    status: Effect.fn("Vcs.status")(function* () {
      const scope = yield* currentScope()
      if (scope === undefined) return []
      const { status, counts } = yield* changesSince(scope, yield* head(scope))
      return withCounts(status, counts)
    }),
    diff,
    diffRaw: Effect.fn("Vcs.diffRaw")(function* () {
      const { directory } = yield* currentInstance
      // The folder may have lost its repository since it was opened.
      const repository = (yield* repo.discover(directory)) && (yield* currentScope())
      return repository && (yield* change.capture({ repository, path: directory }))
    }),
    apply: Effect.fn("Vcs.apply")(function* ({ patch: changes, ...options }) {
      const { directory } = yield* currentInstance
      const repository = yield* currentScope()
      if (repository === undefined) {
        const message = "Patch can't be applied because the project is not git-based"
        return yield* new VcsPatchApplyError({ message, reason: "non-git" })
      }
      yield* change.apply({ repository, path: directory, changes, ...options }).pipe(
        Effect.tapError(({ message }) => Effect.logInfo("patch not applied", { error: message })),
        Effect.mapError(() => new VcsPatchApplyError({ message: "Patch can't be applied", reason: "not-clean" }))
      )
      return { applied: true } as const
    })
  })
}

/**
 * Returns an effect that reads the branch, and publishes an event if the branch or the existence of a first commit has
 * changed. It always asks git, since file watching may be disabled.
 */
const followBranch = Effect.gen(function* () {
  const events = yield* EventV2Bridge
  const git = yield* GitCommands
  const instance = yield* currentInstance
  const oneAtATime = Semaphore.makeUnsafe(1)
  let known: { readonly branch?: string } | undefined = instance.project.vcs === "git" ? undefined : {}
  let hasCommit = false

  const read = Effect.gen(function* () {
    const branch = yield* git.branch(instance.directory)
    const hadCommit = hasCommit
    hasCommit ||= yield* git.hasHead(instance.directory)
    const hasChanged = known !== undefined && (known.branch !== branch || hadCommit !== hasCommit)
    known = branch === undefined ? {} : { branch }
    if (hasChanged) yield* events.publish(Event.BranchUpdated, known)
    return branch
  }).pipe(oneAtATime.withPermit, Effect.provideService(InstanceRef, instance))

  const listening = events.listen(({ type, data, location }) => {
    const isHere = type === Event.FileChanged.type && location?.directory === instance.directory
    if (!isHere || !isRecord(data) || !String(data["file"]).endsWith("HEAD")) return Effect.void
    return Effect.asVoid(Effect.forkIn(Effect.ignore(read, { log: "Warn" }), instance.scope))
  })
  yield* Effect.acquireRelease(listening, (stop) => stop)
  // The watcher of HEAD belongs to the location's services, which are closed when nobody uses them.
  yield* (yield* LocationServiceMap).get(yield* currentLocation)
  return read
}).pipe(Effect.withSpan("Vcs.state"))

const isShown = ({ worktree }: Scope, file: string, counts: LineCounts | undefined) =>
  Effect.promise(async () => {
    const found = await tryLstat(worktree, file)
    return found !== undefined && (counts?.isBinary === true || found.size <= MAX_PATCH_BYTES)
  })

type Counted = Pick<LineCounts, "additions" | "deletions">

/** Returns each file once, with its line counts. */
const withCounts = (items: readonly StatusItem[], counts: ReadonlyMap<string, Counted>) =>
  Array.from(
    Map.groupBy(items, ({ file }) => file),
    ([file, [item]]): VcsFileStatus => {
      const { additions = 0, deletions = 0 } = counts.get(file) ?? {}
      return { file, additions, deletions, status: item!.status }
    }
  ).sort((one, other) => compareNames(one.file, other.file))
