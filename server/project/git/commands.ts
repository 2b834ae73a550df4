// Reads the branches and the uncommitted changes of a repository.

import { Context, Effect, Layer } from "effect"
import {
  type ChangeStatus,
  type LineCounts,
  onlyRealChanges,
  parseChanges,
  parseCounts,
  type PatchOptions,
  type PatchOutput,
  plainDiff,
  readPatch,
  retryWhileFilesVanish
} from "#server/project/git/diff.ts"
import { pathOf, splitNames } from "#server/project/git/name.ts"
import { readableFiles } from "#server/project/git/readable-files.ts"
import { type GitEffect, type GitError, type GitOptions, gitOutput, gitValue } from "#server/project/git/run.ts"
import { asNewFiles } from "#server/project/git/scratch-index.ts"
import { readUtf16, type Sides, type TextChange, utf16Changes } from "#server/project/git/utf16.ts"
import { isTemporary } from "#server/runtime/file/temporary-name.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface StatusItem {
  readonly file: string
  /** "??" for an untracked file. */
  readonly code: string
  readonly status: ChangeStatus
}

export interface DefaultBranch {
  readonly name: string
  /** Either `name`, or the remote's name, "/" and `name`. */
  readonly ref: string
}

/** A file or folder of a working tree. Its name, like all names in the results, is relative to the working tree. */
export interface Scope {
  readonly worktree: string
  readonly path: string
  /** Compares these files in place of `path`, as they are on the disk, whatever the index says about them. */
  readonly files?: readonly string[]
}

type Counts = ReadonlyMap<string, LineCounts>

export class GitCommands extends Context.Service<
  GitCommands,
  {
    /** Returns undefined if HEAD is detached. */
    readonly branch: (directory: string) => GitEffect<string | undefined>
    readonly defaultBranch: (directory: string) => GitEffect<DefaultBranch | undefined>
    readonly hasHead: (directory: string) => GitEffect<boolean>
    readonly mergeBase: (directory: string, ref: string) => GitEffect<string | undefined>
    /** Leaves out temporary files that the server is writing. */
    readonly status: (scope: Scope) => GitEffect<readonly StatusItem[]>
    /** Lists the tracked files that differ between a commit and the working tree. */
    readonly diff: (scope: Scope, ref: string) => GitEffect<readonly StatusItem[]>
    readonly stats: (scope: Scope, ref: string) => GitEffect<Counts>
    readonly patch: (scope: Scope, ref: string, options?: PatchOptions) => GitEffect<PatchOutput>
    /** Like `patchUntracked`, leaves out files that can't be read. */
    readonly statUntracked: (worktree: string, files: readonly string[]) => GitEffect<Counts>
    readonly patchUntracked: (
      worktree: string,
      files: readonly string[],
      options?: PatchOptions
    ) => GitEffect<PatchOutput>
    /** Returns the changes of UTF-16 texts, which the other operations treat as binary. */
    readonly utf16: (
      worktree: string,
      ref: string | undefined,
      files: readonly StatusItem[],
      options?: PatchOptions
    ) => GitEffect<ReadonlyMap<string, TextChange>>
  }
>()("@kestrune/GitCommands") {
  static readonly layer = Layer.sync(GitCommands, make)
  static readonly node = LayerNode.makeGlobalNode({ service: GitCommands, layer: GitCommands.layer })
}

function make() {
  return GitCommands.of({
    branch: (cwd) =>
      Effect.map(gitValue(["symbolic-ref", "--quiet", "HEAD"], { cwd }), (ref) => ref?.replace(/^refs\/heads\//, "")),
    defaultBranch,
    hasHead: (cwd) => Effect.map(gitValue(["rev-parse", "--quiet", "--verify", "HEAD^{commit}"], { cwd }), Boolean),
    mergeBase: (cwd, ref) => gitValue(["merge-base", "--end-of-options", "HEAD", ref], { cwd }),
    status: ({ worktree, path }) =>
      gitOutput(["status", "--porcelain=v1", "--untracked-files=all", "--no-renames", "-z", "--", path], {
        cwd: worktree
      }).pipe(
        Effect.map((output) =>
          splitNames(output)
            .map(statusItem)
            .filter(({ file }) => !isTemporary(file))
        )
      ),
    diff: (scope, ref) =>
      runInScope(scope, (paths, gitOptions) =>
        gitOutput([...plainDiff, "--raw", "-z", ref, "--", ...paths], {
          ...gitOptions,
          config: [...(gitOptions.config ?? []), ...onlyRealChanges]
        })
      ).pipe(
        Effect.map((output) =>
          parseChanges(output).map(({ path: file, status }) => ({ file, code: status[0]!.toUpperCase(), status }))
        )
      ),
    stats: (scope, ref) => runInScope(scope, (paths, gitOptions) => countLines([ref, "--", ...paths], gitOptions)),
    patch: (scope, ref, options) =>
      runInScope(scope, (paths, gitOptions) => readPatch([ref, "--", ...paths], withoutHuge(gitOptions), options)),
    statUntracked: (worktree, files) =>
      files.length === 0
        ? Effect.succeed(new Map())
        : Effect.scoped(
            Effect.flatMap(readableAsNew(worktree, files), ({ compared, gitOptions }) =>
              countLines(compared, gitOptions)
            )
          ),
    patchUntracked: (worktree, files, options) =>
      files.length === 0
        ? Effect.succeed({ bytes: Buffer.alloc(0), truncated: false })
        : Effect.scoped(
            Effect.flatMap(readableAsNew(worktree, files), ({ compared, gitOptions }) =>
              readPatch(compared, withoutHuge(gitOptions), options)
            )
          ),
    utf16: Effect.fnUntraced(function* (worktree, ref, files, options) {
      // Unlimited concurrency could exhaust the file descriptors of the server when there are thousands of new
      // pictures.
      const read = (item: StatusItem) => Effect.promise(() => sidesOf(worktree, ref, item))
      const sides = yield* Effect.forEach(files, read, { concurrency: 8 })
      return yield* utf16Changes(
        sides.filter(({ before, after }) => before !== undefined || after !== undefined),
        { cwd: worktree },
        options
      )
    })
  })
}

const readableAsNew = (worktree: string, files: readonly string[]) =>
  Effect.flatMap(readableFiles(worktree, new Set(files)), (readable) => asNewFiles(worktree, [...readable.keys()]))

const runInScope = <A>(
  { worktree, path, files }: Scope,
  operation: (paths: readonly string[], gitOptions: GitOptions) => GitEffect<A>
): GitEffect<A> =>
  files === undefined
    ? operation([path], { cwd: worktree })
    : Effect.scoped(Effect.flatMap(asNewFiles(worktree, files), ({ gitOptions }) => operation(files, gitOptions)))

/** Returns the default branch of a remote, preferably "origin", or else a local branch with one of the usual names. */
const defaultBranch = Effect.fnUntraced(function* (cwd: string): Effect.fn.Return<DefaultBranch | undefined, GitError> {
  const format = "--format=%(refname) %(symref)"
  const [refs = "", configured] = yield* Effect.all(
    [
      gitValue(["for-each-ref", format, "refs/heads", "refs/remotes/*/HEAD"], { cwd }),
      gitValue(["config", "init.defaultBranch"], { cwd })
    ],
    { concurrency: 2 }
  )
  const heads = [...refs.matchAll(/^refs\/remotes\/(\S+)\/HEAD refs\/remotes\/\1\/(\S+)$/gm)]
  const [, remote, head] = heads.find(([, remote]) => remote === "origin") ?? heads[0] ?? []
  if (head !== undefined) return { name: head, ref: `${remote}/${head}` }
  const local = new Set(refs.split("\n").map((line) => line.trim()))
  const name = [configured, "main", "master"].find((candidate) => candidate && local.has(`refs/heads/${candidate}`))
  return name === undefined ? undefined : { name, ref: name }
})

function statusItem(line: string): StatusItem {
  const code = line.slice(0, 2)
  const isAdded = code === "??" || (code.includes("A") && !/[DU]/.test(code))
  const isDeleted = code.includes("D") && !code.includes("U")
  return { file: line.slice(3), code, status: isAdded ? "added" : isDeleted ? "deleted" : "modified" }
}

function countLines(compared: readonly string[], gitOptions: GitOptions) {
  const output = gitOutput([...plainDiff, "--numstat", "-z", ...compared], withoutHuge(gitOptions))
  return Effect.map(retryWhileFilesVanish(output), parseCounts)
}

/** Makes git treat files above 64 MB as binary, so that it doesn't read gigabytes of data to compare lines. */
const withoutHuge = (gitOptions: GitOptions): GitOptions => ({
  ...gitOptions,
  config: [...(gitOptions.config ?? []), "core.bigFileThreshold=64m"]
})

async function sidesOf(worktree: string, ref: string | undefined, { file, status }: StatusItem): Promise<Sides> {
  const after = status === "deleted" ? undefined : await readUtf16(pathOf(worktree, file))
  const isCommitted = ref !== undefined && status !== "added" && (status === "deleted" || after !== undefined)
  return { path: file, before: isCommitted ? `${ref}:${file}` : undefined, after }
}
