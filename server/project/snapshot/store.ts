// The snapshots of one open folder: a storage repository, its lock, and the capture of the folder's state.

import { existsSync, mkdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { Context, Effect } from "effect"
import { Git } from "#server/project/git/git.ts"
import { splitNames } from "#server/project/git/name.ts"
import { type Repository, scopeOf } from "#server/project/git/repository.ts"
import { gitOutput } from "#server/project/git/run.ts"
import { type Fingerprint, isSame, takeFingerprint } from "#server/project/snapshot/fingerprint.ts"
import { dropFormerStates } from "#server/project/snapshot/former-states.ts"
import { type LeftOut, listLeftOut, stampsOf } from "#server/project/snapshot/left-out.ts"
import { type Modes, updateModes } from "#server/project/snapshot/modes.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"

/** The state of a folder at one moment. */
export interface Capture {
  /** The tree that holds its files. */
  readonly hash: string
  readonly modes: Modes
  readonly leftOut: LeftOut
  /** The files that were left out for their size, each with a stamp that changes with it. */
  readonly large: ReadonlyMap<string, string>
  readonly time: number
}

/** Enough for a thesis with its pictures. Tests have smaller files. */
export const MaxSnapshotFileBytes = Context.Reference("@kestrune/MaxSnapshotFileBytes", {
  defaultValue: () => 100 * 1024 ** 2
})
/** More than this is no paper but somebody's photo archive, and would fill the disk a second time. */
const maximumUntrackedBytes = 2 * 1024 ** 3
const maximumFormerBytes = 2 * 1024 ** 3

export type Store = Effect.Success<typeof makeStore>

export const makeStore = Effect.gen(function* () {
  const { repo, storage } = yield* Git
  const { directory, worktree: root } = yield* currentInstance
  const worktree = root === "/" ? directory : root
  const scope = scopeOf(worktree, directory)
  // Not named after the project, whose identifier changes with its first commit and with every new remote.
  const gitDirectory = join(Path.data, "snapshot", Hash.fast(`${worktree}\0${scope}`))
  const repository: Repository = { worktree, gitDirectory, commonDirectory: gitDirectory }
  const index = join(gitDirectory, "index")
  const findProject = yield* Effect.cached(
    root === "/" ? Effect.undefined : Effect.uninterruptible(repo.discover(root))
  )
  /** The large files of the last capture, each with a stamp that changes with it. */
  let slow: ReadonlyMap<string, string> = new Map()
  let last: { readonly capture: Capture; readonly fingerprint: Fingerprint | undefined } | undefined

  /** A server that was killed holds up the next one for a few seconds only. */
  const locked = <A, E>(work: Effect.Effect<A, E>) =>
    Flock.withLock(`snapshot:${gitDirectory}`, work, { staleMs: 6000, maxDelayMs: 250 })

  const fingerprint = () =>
    takeFingerprint(directory, (path) => last?.capture.leftOut.unknown.has(path.slice(worktree.length + 1)) ?? false)

  const unlessKnown = <E>(look: Effect.Effect<Capture, E>) =>
    Effect.suspend(() =>
      last?.fingerprint !== undefined && isSame(last.fingerprint, fingerprint())
        ? Effect.succeed({ ...last.capture, time: Date.now() })
        : look
    )

  /** A changed file of many megabytes. To keep it takes up to a second, in which a tool would have to wait. */
  const isSlow = Effect.map(
    Effect.suspend(() => stampsOf(worktree, [...slow.keys()])),
    (stamps) => [...stamps].some(([name, stamp]) => slow.get(name) !== stamp)
  )

  /** Needs the lock. The named files are kept however large or ignored they are. */
  const scan = Effect.fnUntraced(function* (including: readonly string[]) {
    const time = Date.now()
    // Taken first, so that a change during the scan shows in the next one.
    const before = fingerprint()
    const project = yield* findProject
    if (!existsSync(gitDirectory)) {
      yield* storage.create({ worktree, gitDirectory, seed: project })
      yield* Effect.logInfo("initialized", { git: gitDirectory })
    }
    const state = yield* Effect.catchIf(stage(project, including), isDamage, ({ message }) =>
      Effect.logWarning("rebuilding the snapshot index", { git: gitDirectory, error: message }).pipe(
        Effect.andThen(Effect.try(() => rmSync(index, { force: true }))),
        Effect.andThen(stage(project, including))
      )
    )
    yield* Effect.logInfo("tracking", { hash: state.hash, cwd: directory, git: gitDirectory })
    last = { capture: { ...state, time }, fingerprint: before }
    return last.capture
  })

  /** Takes the lock itself, where there is anything to do. Whoever had it before may have scanned the same state. */
  const capture = unlessKnown(locked(unlessKnown(Effect.suspend(() => scan([])))))

  const stage = Effect.fnUntraced(function* (project: Repository | undefined, including: readonly string[]) {
    yield* Effect.try(() => {
      // Whoever made it is dead, since we hold the lock.
      rmSync(`${index}.lock`, { force: true })
      // Backups drop empty folders, and without this one git knows no repository.
      mkdirSync(join(gitDirectory, "refs"), { recursive: true })
    })
    const tracked = project === undefined || existsSync(index) ? [] : yield* trackedBy(project)
    let modes: Modes = new Map()
    const { skipped, large: staged } = yield* storage.refresh({
      repository,
      scope,
      ignores: project ?? repository,
      maximumUntrackedFileBytes: yield* MaxSnapshotFileBytes,
      maximumUntrackedBytes,
      including: [...tracked, ...including],
      beforeStaging: (names) => Effect.tryPromise(async () => void (modes = await updateModes(repository, names)))
    })
    const [hash, leftOut, large] = yield* Effect.all(
      [storage.writeTree(repository), listLeftOut(repository, scope), stampsOf(worktree, skipped)],
      { concurrency: "unbounded" }
    )
    slow = yield* stampsOf(worktree, [...new Set([...slow.keys(), ...staged])])
    return { hash, modes, leftOut, large }
  })

  const trackedBy = (project: Repository) =>
    gitOutput(["ls-files", "-z", "--", scope], { cwd: project.worktree }).pipe(
      Effect.map(splitNames),
      Effect.catch(({ message }) => Effect.as(Effect.logWarning("tracked files not listed", { error: message }), []))
    )

  const makeRoom = dropFormerStates(repository, locked, maximumFormerBytes)

  return { repository, directory, locked, capture, scan, isSlow, makeRoom }
})

/** The index is only a cache: it may be torn, or name objects that the project's repository has pruned since. */
const isDamage = ({ message }: Error) => /invalid object|index file|bad signature|error building trees/.test(message)
