// Finds what others than the agent have written, or may have written, into the files of patches. Reverting the patches
// would lose it.

import { Effect, TextDiff } from "effect"
import { isBuildOutput } from "#common/file-name/build-output.ts"
import type { Change } from "#server/project/git/diff.ts"
import type { Git } from "#server/project/git/git.ts"
import type { Repository } from "#server/project/git/repository.ts"
import type { Patch } from "#server/project/snapshot/capture/patch.ts"
import type { Capture, Store } from "#server/project/snapshot/capture/store.ts"
import type { Author } from "#server/project/snapshot/revert/keep-version.ts"
import { namesIn, type Plan } from "#server/project/snapshot/revert/plan.ts"

interface Revert {
  readonly patches: readonly Patch[]
  readonly plan: Plan
  /** A normal snapshot of the current state. `present` also contains files that are too large or ignored by now. */
  readonly usual: Capture
  /**
   * Whether the snapshots after the patches contain all their files. Those taken after a step lack large and ignored
   * files.
   */
  readonly isWhole: boolean
}

/** What a file has contained. */
export interface ForeignVersion {
  readonly path: string
  /** Git's id of the content. */
  readonly id: string
  readonly size: number
  readonly author: Author
  /** The revert leaves the later text in the file, and offers this one. */
  readonly isOffered?: boolean
}

/** "tools" are the file tools of another conversation. They report what they write, so the rest can be told from it. */
export interface FoundVersion extends Omit<ForeignVersion, "author"> {
  readonly author: Author | "tools"
}

/** Who has written the version of a file at some point. */
interface FileState {
  readonly author: FoundVersion["author"] | "agent"
  /** Git's id of the agent's version that others have edited. */
  readonly base?: string | undefined
}

/**
 * Follows the files from patch to patch, and notes who has written the version that each step replaces. Returns the
 * foreign versions that are neither in the project after the revert nor empty.
 */
export const findForeignVersions = Effect.fnUntraced(function* (
  storage: Git["Service"]["storage"],
  store: Store,
  present: Capture,
  { patches, plan, usual, isWhole }: Revert
) {
  const { repository } = store
  const changedNames = new Set(plan.changes.map(({ path }) => path))
  const states = new Map<string, FileState>()
  const replaced = new Map<string, Omit<FoundVersion, "size"> & FileState>()
  const agentVersions = new Set<string>()

  const changesBetween = (from: string, to: string) =>
    (from === to ? Effect.succeed([]) : storage.changes({ repository, from, to })).pipe(
      Effect.map((changes) => changes.filter(({ before, after }) => before.id !== after.id)),
      // If a snapshot can't be read, others may have changed all files.
      Effect.orElseSucceed((): readonly Change[] => plan.changes.map((change) => ({ ...change, before: change.after })))
    )
  const noteReplaced = ({ path, before: { mode, id } }: Pick<Change, "path" | "before">) => {
    const { author = "agent", base } = states.get(path) ?? {}
    const key = `${id}:${path}`
    if (author === "anybody" && agentVersions.has(key)) return
    if (author === "agent" || !mode.startsWith("100") || replaced.get(key)?.author === "others") return
    replaced.set(key, { path, id, author, base })
  }
  /** Nobody knows whether a patch has changed a file that it lists, and that others have changed since. */
  const noteUncertain = Effect.fnUntraced(function* (
    hash: string,
    names: readonly string[],
    changes: readonly Change[]
  ) {
    const changed = new Set(changes.map(({ path }) => path))
    const uncertain = names.filter((path) => !changed.has(path) && states.get(path)?.author !== "agent")
    if (uncertain.length === 0) return
    const objectOf = (path: string) => `${hash}:${path}`
    const found = yield* storage.findBlobs(repository, uncertain.map(objectOf))
    for (const path of uncertain) {
      const id = found.get(objectOf(path))?.id
      if (id !== undefined) noteReplaced({ path, before: { mode: "100644", id } })
    }
  })
  const noteEdits = (changes: readonly Change[], editorOf = (_path: string): FoundVersion["author"] => "others") => {
    for (const { path, before } of changes) {
      const state = states.get(path)
      const isBuildFile =
        isBuildOutput(path, (other) => changedNames.has(other)) ||
        (path.endsWith(".pdf") && changedNames.has(path.replace(/pdf$/, "aux")))
      if (state === undefined || state.author === "others") continue
      states.set(path, {
        author: isBuildFile ? "anybody" : editorOf(path),
        base: state.author === "agent" ? before.id : undefined
      })
    }
  }

  const periodOf = ({ time }: Patch) => `${time?.start} ${time?.end}`
  const periods = Map.groupBy(patches, periodOf)
  const editedInPeriod = (patch: Patch) =>
    new Set(periods.get(periodOf(patch))!.flatMap(({ own = [] }) => namesIn(store, own)))

  let last: string | undefined
  let lastNames = new Set<string>()
  for (const [index, patch] of patches.entries()) {
    const { hash, after, files, own = [], time } = patch
    const patchedNames = new Set(namesIn(store, files))
    const ownNames = new Set(namesIn(store, own))
    const previous = patches[index - 1]
    const isSamePeriod = time !== undefined && previous !== undefined && periodOf(previous) === periodOf(patch)
    const editedNames = isSamePeriod ? editedInPeriod(patch) : new Set()
    const namesBefore = lastNames
    const simultaneous = patches.slice(0, index).filter((earlier) => isSimultaneous(earlier, patch))
    const editorOf = (path: string) => {
      // Between two parts of a command's changes are the edits of other conversations, unless its own turn has edited the
      // file meanwhile.
      if (isSamePeriod)
        return namesBefore.has(path) && patchedNames.has(path) && !editedNames.has(path) ? "tools" : "others"
      // Between the steps of two subagents, the files seem to change back.
      return simultaneous.length > 0 ? "anybody" : "others"
    }
    noteEdits(yield* changesBetween(last ?? hash, hash), editorOf)
    lastNames = patchedNames
    const end = after ?? patches[index + 1]?.hash ?? present.hash
    for (const name of patchedNames) if (!states.has(name)) states.set(name, { author: "agent" })
    const changes = Map.groupBy(yield* changesBetween(hash, end), ({ path }) => patchedNames.has(path))
    noteEdits(changes.get(false) ?? [], editorOf)
    const ownChanges = changes.get(true) ?? []
    const sharedNames = [...patchedNames].filter((name) => !ownNames.has(name))
    yield* noteUncertain(hash, sharedNames, ownChanges)
    const isLatest = simultaneous.every((earlier) => endOf(earlier) <= endOf(patch))
    for (const change of ownChanges) {
      const { path, after } = change
      noteReplaced(change)
      // A program in the background, or the user meanwhile, may have changed the file again.
      const isChangedLater = !isLatest && states.get(path)?.author !== "agent"
      states.set(path, { author: ownNames.has(path) && !isChangedLater ? "agent" : "anybody" })
      if (ownNames.has(path)) agentVersions.add(`${after.id}:${path}`)
    }
    if (isLatest) last = end
  }
  const later = yield* changesBetween(last ?? present.hash, present.hash)
  if (isWhole) noteEdits(later)
  else {
    noteEdits(later.filter(({ status }) => status === "modified"))
    // Detects files that the patches have deleted and somebody has created again.
    const usualChanges = yield* changesBetween(last ?? usual.hash, usual.hash)
    noteEdits(usualChanges.filter(({ status }) => status === "added"))
    // The file may also have become too large for that snapshot, and not through one of the patches.
    const largeNames = new Set(patches.flatMap(({ large = [] }) => namesIn(store, large)))
    noteEdits(plan.changes.filter(({ path }) => usual.large.has(path) && !largeNames.has(path)))
  }
  for (const change of plan.changes) if (change.before.id !== change.after.id) noteReplaced(change)

  // A file that was only renamed gets its old name back. But a text that others have edited keeps their edits, so it won't
  // have the content of an earlier copy.
  const editedNames = new Set([...replaced.values()].flatMap(({ path, author }) => (author === "anybody" ? [] : path)))
  const changesByContent = Map.groupBy(plan.changes, ({ after }) => after.id)
  const isRestored = ({ path, id }: Pick<FoundVersion, "path" | "id">) =>
    changesByContent.get(id)?.some((change) => change.path === path || !editedNames.has(change.path)) === true
  const versions = [...replaced.values()].filter((version) => !isRestored(version))
  // The revert leaves a file that already has the wanted content. Git takes long to find a name in a large folder.
  const presentNames = new Map(
    versions.flatMap(({ path }) => (changedNames.has(path) ? [] : [[path, `${present.hash}:${path}`]]))
  )
  const found = yield* storage.findBlobs(repository, [...versions.map(({ id }) => id), ...presentNames.values()])
  const lost = versions.flatMap((version) => {
    const { path, id } = version
    const size = found.get(id)?.size ?? 0
    const staysThere = found.get(presentNames.get(path) ?? "")?.id === id
    return size === 0 || staysThere ? [] : { ...version, size }
  })
  return yield* withoutRepetitions(storage, repository, lost)
})

const endOf = ({ time }: Patch) => time?.end ?? 0

/** The times of other patches can't be compared: the clock may have been put back between two turns. */
const isSimultaneous = ({ time: one }: Patch, { time: other }: Patch) =>
  one !== undefined && other !== undefined && one.start < other.end && other.start < one.end

/** Larger files are rarely texts. */
const maxTextBytes = 1_000_000
/** Texts that differ more are compared roughly, which may keep a version that isn't needed. */
const maxEdits = 2000

/**
 * Leaves out the user's earlier versions of a text if everything that was added in them is in a later one too. Lines that
 * repeat, such as the codes of a table, count only together with those around them.
 */
const withoutRepetitions = Effect.fnUntraced(function* (
  storage: Git["Service"]["storage"],
  repository: Repository,
  versions: readonly (FoundVersion & FileState)[]
): Effect.fn.Return<readonly FoundVersion[], Error> {
  const texts = versions.filter(({ author, size }) => author === "others" && size <= maxTextBytes)
  const versionsByPath = Map.groupBy(texts, ({ path }) => path)
  const severalVersions = texts.filter(({ path }) => versionsByPath.get(path)!.length > 1)
  const ids = new Set(severalVersions.flatMap(({ id, base = id }) => [id, base]))
  const contents = yield* storage.readBlobs(repository, [...ids])
  const textOf = (id = "") => contents.get(id)?.toString("latin1") ?? ""
  const laterTexts = new Map<string, string[]>()
  const needless = new Set<FoundVersion>()
  for (const version of severalVersions.toReversed()) {
    const { path, id, base } = version
    const text = textOf(id)
    const later = laterTexts.get(path) ?? []
    const additions = addedBlocks(textOf(base), text)
    if (later.some((other) => additions.every((block) => occursOnce(block, other)))) needless.add(version)
    else laterTexts.set(path, [...later, text])
  }
  return versions.filter((version) => !needless.has(version))
})

const addedBlocks = (before: string, after: string) =>
  TextDiff.diff(before.split("\n"), after.split("\n"), { maxEdits })
    .filter(({ _tag }) => _tag === "Insert")
    .map(({ items }) => items.join("\n"))
    .filter((block) => block.trim() !== "")

/** Whether these whole lines are in the text at exactly one place. */
function occursOnce(block: string, text: string) {
  const lines = `\n${text}\n`
  const first = lines.indexOf(`\n${block}\n`)
  return first >= 0 && lines.indexOf(`\n${block}\n`, first + 1) < 0
}
