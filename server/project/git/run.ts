// Runs git. Every git process of the server is started here.

import { existsSync } from "node:fs"
import { constants } from "node:os"
import { join } from "node:path"
import { finished } from "node:stream/promises"
import { Duration, Effect, Schema } from "effect"
import { noLocalRemotes, onlyNamedRepositories } from "#common/git/git-programs.ts"
import { isGitPlaceholder } from "#common/node/apple-git.ts"
import { remove } from "#common/node/file-in-use.ts"
import { findEndlessFile } from "#server/project/endless-file.ts"
import { programsFor, programsIn, restrictions } from "#server/project/git/programs.ts"
import type { AskGit } from "#server/project/git/settings.ts"
import { contains } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { commandEnvironment, safeModulesEnvironment } from "#server/runtime/process/environment.ts"
import { startProgram } from "#server/runtime/process/starter.ts"
import { signalGroup } from "#server/runtime/process/tree.ts"

/** Git could not be started, timed out, or reported a failure. */
export class GitError extends Schema.TaggedError<GitError>()("GitError", {
  message: Schema.String,
  /** The file for which git has refused all others, if it is known. */
  file: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export type GitEffect<A> = Effect.Effect<A, GitError>

export interface GitOptions {
  readonly cwd: string
  readonly stdin?: string | Uint8Array
  readonly environment?: NodeJS.ProcessEnv
  /** Settings for this run only, each as "key=value". */
  readonly config?: readonly string[]
  /** Git is stopped once it has printed more. */
  readonly maxOutputBytes?: number | undefined
  readonly timeout?: Duration.Input
}

export interface GitResult {
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: string
  readonly truncated: boolean
}

/** Environment for commands that take patterns as paths, or that run the user's hooks. */
export const patternEnvironment = { GIT_LITERAL_PATHSPECS: undefined }

/** An exit code other than 0 is a result, not a failure. */
export const runGit = (args: readonly string[], options: GitOptions): Effect.Effect<GitResult, GitError> =>
  Effect.flatMap(restrict(args, options), (restricted) => {
    const run = runWithin(options.timeout ?? "10 minutes", args, restricted)
    const index = process.platform === "win32" ? ownIndex(options) : undefined
    return index === undefined ? run : retryWhileIndexInUse(run, `${index}.lock`)
  })

/** The index that git uses, if it is one of the server's and not that of the user's repository. */
function ownIndex({ environment = {} }: GitOptions) {
  const { GIT_DIR, GIT_INDEX_FILE = GIT_DIR && join(GIT_DIR, "index") } = environment
  const isOwn = GIT_INDEX_FILE && [Path.data, Path.tmp].some((folder) => contains(folder, GIT_INDEX_FILE))
  return isOwn ? GIT_INDEX_FILE : undefined
}

/**
 * Git gives a new index its name only when it is complete. Windows refuses that while a virus scanner reads the file, and
 * opens no index that another git process is just renaming. Then git fails at once and may leave its lock, which it also
 * does after some successes.
 */
const retryWhileIndexInUse = Effect.fnUntraced(function* (run: GitEffect<GitResult>, lock: string) {
  for (let end = Infinity; ;) {
    const result = yield* run
    if (/^warning: unable to unlink .+\.lock'/m.test(result.stderr)) {
      yield* Effect.promise(() => remove(lock).catch(() => {}))
    }
    const isRefused = result.exitCode !== 0 && refusals.test(result.stderr)
    if (!isRefused || performance.now() > end) return result
    end = Math.min(end, performance.now() + indexInUseLimitMs)
  }
})

const refusals = /unable to write new index file|index file open failed: Permission denied/i

/** Enough for several attempts, because the scanner reads the file of each. */
const indexInUseLimitMs = 5000

/** Stops git with its children at the end of the time, or if it reads a file that has no end. */
const runWithin = (duration: Duration.Input, args: readonly string[], options: GitOptions) =>
  runUnrestricted(args, options).pipe(
    Effect.raceFirst(
      Effect.flatMap(findEndlessFile(options.cwd, "1 second"), (path) =>
        Effect.fail(new GitError({ message: `Git cannot read ${path}: it is a pipe, a device or too large` }))
      )
    ),
    Effect.timeoutOrElse({
      duration,
      orElse: () => Effect.fail(new GitError({ message: `git ${args[0]} took too long in ${options.cwd}` }))
    })
  )

/** A repository may be untrusted, so only the user's own git settings may start programs in it. */
const restrict = Effect.fnUntraced(function* ([action]: readonly string[], options: GitOptions) {
  const gitDirectory = options.environment?.["GIT_DIR"]
  // The server has created the storage repositories itself.
  if (gitDirectory !== undefined && contains(Path.data, gitDirectory)) return options
  const restricted = yield* Effect.mapError(restrictions(options.cwd, askGit), toStartError(options))
  if (restricted === undefined) return options
  const config = [...(options.config ?? []), ...restricted.config]
  if (restricted.isTrusted) return { ...options, config }
  // In a partial clone, any command may fetch missing objects from an address that the repository chooses.
  const remoteProtocols = config.includes(noLocalRemotes) ? "http:https:ssh" : "http:https:ssh:file"
  const protocols = action === "fetch" || action === "submodule" ? remoteProtocols : ""
  return {
    ...options,
    config,
    environment: { GIT_ALLOW_PROTOCOL: protocols, ...options.environment }
  }
})

const askGit: AskGit = (args, cwd, environment = {}) =>
  Effect.map(runWithin("1 minute", args, { cwd, environment }), ({ exitCode, stdout }) =>
    exitCode === 0 ? stdout : undefined
  )

/** Lists what the repository of a folder would run or fetch if the user agreed to it. */
export const programsInRepository = (folder: string) => programsIn(folder, askGit)

/** Finds out what the git commands of a shell would run. See `programsFor`. */
export const programsForShell = (
  folders: readonly string[],
  commands: readonly (string | undefined)[],
  losesSettings = false
) => programsFor(folders, commands, askGit, losesSettings)

const runUnrestricted = (args: readonly string[], options: GitOptions): Effect.Effect<GitResult, GitError> =>
  Effect.acquireUseRelease(
    Effect.tryPromise({ try: () => startGit(args, options), catch: toStartError(options) }),
    ({ result }) => Effect.tryPromise({ try: () => result, catch: toStartError(options) }),
    // The next git process would fail if this one still held its lock files.
    ({ stop, result }) =>
      Effect.promise(async () => {
        stop("SIGTERM")
        const force = setTimeout(stop, 1000, "SIGKILL")
        await result.catch(() => {})
        clearTimeout(force)
      })
  )

/** Returns git's output, or fails with git's own message; `otherwise` is the message if git printed none. */
export const gitOutput = (args: readonly string[], options: GitOptions, otherwise = `git ${args[0]} failed`) =>
  Effect.flatMap(runGit(args, options), (result) =>
    result.exitCode === 0
      ? Effect.succeed(result.stdout)
      : Effect.fail(new GitError({ message: gitMessage(result) || otherwise }))
  )

/** Returns the single value that git prints, or undefined if there is none or git failed. */
export const gitValue = (args: readonly string[], options: GitOptions) =>
  Effect.map(runGit(args, options), ({ exitCode, stdout }) => (exitCode === 0 && stdout.toString().trim()) || undefined)

export const gitMessage = ({ stderr, stdout }: GitResult) => stderr.trim() || stdout.toString().trim()

/** Git maps files to memory, and the system ends it if a program shortens one of them meanwhile. */
export const busError = "Bus error"
const busErrorCode = 128 + constants.signals.SIGBUS

/** A program may shorten a file and fill it again, all the time. Any git process that compares it can fail. */
export const retryAfterBusError = <A, E extends Error, R>(work: Effect.Effect<A, E, R>) =>
  Effect.retry(work, { times: 10, while: ({ message }) => message === busError })

async function startGit(args: readonly string[], options: GitOptions) {
  const { cwd, stdin, environment, config = [], maxOutputBytes = Infinity } = options
  const env: NodeJS.ProcessEnv = { ...commandEnvironment(), ...fixedEnvironment, ...environment }
  if (isGitPlaceholder(env["PATH"])) throw new Error("it is not installed")
  const child = await startProgram({
    command: "git",
    args: [...[...fixedConfig, ...config].flatMap((setting) => ["-c", setting]), ...args],
    cwd,
    env,
    input: stdin
  })
  let isRunning = true
  const stop = (signal: NodeJS.Signals) => {
    if (signal === "SIGKILL") child.stdout.destroy()
    if (isRunning) signalGroup(child.pid, signal)
  }

  const chunks: Buffer[] = []
  let size = 0
  let stderr = ""
  child.stdout.on("data", (chunk: Buffer) => {
    if (size < maxOutputBytes) chunks.push(chunk)
    size += chunk.length
    if (size > maxOutputBytes) stop("SIGTERM")
  })
  child.stderr.setEncoding("utf8").on("data", (text: string) => (stderr = (stderr + text).slice(-maxErrorLength)))
  const exited = child.exited.then((code) => {
    isRunning = false
    // A shared ssh connection or a child of a hook may keep stderr open after git has ended. Stdout is always read to
    // its end.
    setTimeout(() => child.stderr.destroy(), 250).unref()
    return code
  })
  const ended = Promise.all([exited, finished(child.stdout), finished(child.stderr).catch(() => {})])
  const result = ended.then(([code]): GitResult => {
    const truncated = size > maxOutputBytes
    return {
      exitCode: truncated ? 0 : code,
      stdout: Buffer.concat(chunks, Math.min(size, maxOutputBytes)),
      stderr: code === busErrorCode ? busError : stderr,
      truncated
    }
  })
  return { stop, result }
}

const toStartError =
  ({ cwd }: GitOptions) =>
  (cause: unknown) => {
    const reason = `Cannot run git: ${cause instanceof Error ? cause.message : cause}`
    // If the working directory is missing, the system reports that git itself was not found.
    return new GitError({ message: existsSync(cwd) ? reason : `No such folder: ${cwd}`, cause })
  }

const maxErrorLength = 16_000

// Without core.longpaths, git on Windows refuses paths of more than 260 characters.
const fixedConfig = [
  onlyNamedRepositories,
  "core.longpaths=true",
  "core.quotepath=false",
  "color.ui=false",
  "core.fsmonitor=false",
  "diff.suppressBlankEmpty=false"
]

const fixedEnvironment = {
  ...safeModulesEnvironment,
  // A server that was started from a git hook inherits variables that point to the hook's repository.
  GIT_DIR: undefined,
  GIT_WORK_TREE: undefined,
  GIT_COMMON_DIR: undefined,
  GIT_INDEX_FILE: undefined,
  GIT_OBJECT_DIRECTORY: undefined,
  GIT_ALTERNATE_OBJECT_DIRECTORIES: undefined,
  GIT_DIFF_OPTS: undefined,
  // Paths are taken literally, so that files named "a[1].tex" or "*" match only themselves.
  GIT_LITERAL_PATHSPECS: "1",
  GIT_GLOB_PATHSPECS: undefined,
  GIT_ICASE_PATHSPECS: undefined,
  GIT_TERMINAL_PROMPT: "0",
  GIT_OPTIONAL_LOCKS: "0",
  // Code in this folder matches some of git's messages.
  LANGUAGE: "en"
}
