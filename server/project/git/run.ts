// The one way in which git is started.

import { type ChildProcess, spawn } from "node:child_process"
import { Duration, Effect, Schema } from "effect"
import { commandEnvironment } from "#server/runtime/environment.ts"

/** Git could not be started, took too long, or has said that it failed. */
export class GitError extends Schema.TaggedError<GitError>()("GitError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect())
}) {}

export interface GitOptions {
  readonly cwd: string
  readonly stdin?: string | Uint8Array
  readonly environment?: NodeJS.ProcessEnv
  /** Settings for this run only, each as "key=value". */
  readonly config?: ReadonlyArray<string>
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

/** For commands that take patterns, or that run the user's hooks. */
export const withPatterns = { GIT_LITERAL_PATHSPECS: undefined }

/** An exit code other than 0 is a result, not a failure. */
export const runGit = (args: ReadonlyArray<string>, options: GitOptions): Effect.Effect<GitResult, GitError> =>
  Effect.acquireUseRelease(
    Effect.try({ try: () => start(args, options), catch: notStarted }),
    ({ result }) =>
      Effect.timeoutOrElse(Effect.tryPromise({ try: () => result, catch: notStarted }), {
        duration: options.timeout ?? "10 minutes",
        orElse: () => Effect.fail(new GitError({ message: `git ${args[0]} took too long in ${options.cwd}` }))
      }),
    // Whoever comes next must not meet a git that still holds its lock files.
    ({ child, result }) =>
      Effect.promise(async () => {
        stop(child, "SIGTERM")
        const force = setTimeout(stop, 1000, child, "SIGKILL")
        await result.catch(() => {})
        clearTimeout(force)
      })
  )

/** What git prints when it succeeds; else a failure with git's own message, or with `otherwise` when it gave none. */
export const gitOutput = (args: ReadonlyArray<string>, options: GitOptions, otherwise = `git ${args[0]} failed`) =>
  Effect.flatMap(runGit(args, options), (result) =>
    result.exitCode === 0
      ? Effect.succeed(result.stdout)
      : Effect.fail(new GitError({ message: gitMessage(result) || otherwise }))
  )

/** The single value that git prints; nothing when it has none to give. */
export const gitValue = (args: ReadonlyArray<string>, options: GitOptions) =>
  Effect.map(runGit(args, options), ({ exitCode, stdout }) => (exitCode === 0 && stdout.toString().trim()) || undefined)

export const gitMessage = ({ stderr, stdout }: GitResult) => stderr.trim() || stdout.toString().trim()

const start = (args: ReadonlyArray<string>, options: GitOptions) => {
  const { cwd, stdin, environment, config = [], maxOutputBytes = Infinity } = options
  const child = spawn("git", [...[...fixedConfig, ...config].flatMap((setting) => ["-c", setting]), ...args], {
    cwd,
    env: { ...commandEnvironment(), ...fixedEnvironment, ...environment },
    // Without a terminal ssh can't ask for a password either.
    detached: process.platform !== "win32",
    windowsHide: true
  })
  const result = new Promise<GitResult>((resolve, reject) => {
    const chunks: Array<Buffer> = []
    let size = 0
    let stderr = ""
    child.on("error", reject)
    // A git that ends early says why in its exit code.
    child.stdin.on("error", () => {}).end(stdin)
    child.stdout.on("data", (chunk: Buffer) => {
      if (size < maxOutputBytes) chunks.push(chunk)
      size += chunk.length
      if (size > maxOutputBytes) stop(child, "SIGTERM")
    })
    child.stderr.setEncoding("utf8").on("data", (text: string) => (stderr = (stderr + text).slice(-maxErrorLength)))
    // A shared ssh connection or a hook's child may keep the error output open. Lists are always read to their end.
    child.on("exit", () => setTimeout(() => child.stderr.destroy(), 250).unref())
    child.on("close", (code) => {
      const truncated = size > maxOutputBytes
      const stdout = Buffer.concat(chunks, Math.min(size, maxOutputBytes))
      resolve({ exitCode: truncated ? 0 : (code ?? 128), stdout, stderr, truncated })
    })
  })
  return { child, result }
}

const stop = (child: ChildProcess, signal: NodeJS.Signals) => {
  if (child.pid === undefined) return
  if (signal === "SIGKILL") child.stdout?.destroy()
  if (child.exitCode !== null || child.signalCode !== null) return
  try {
    process.kill(-child.pid, signal)
  } catch {
    child.kill(signal)
  }
}

const notStarted = (cause: unknown) =>
  new GitError({ message: `Cannot run git: ${cause instanceof Error ? cause.message : cause}`, cause })

const maxErrorLength = 16_000

const fixedConfig = ["core.quotepath=false", "color.ui=false", "core.fsmonitor=false", "diff.suppressBlankEmpty=false"]

const fixedEnvironment = {
  // Started from a git hook, the server would else see the hook's repository everywhere.
  GIT_DIR: undefined,
  GIT_WORK_TREE: undefined,
  GIT_COMMON_DIR: undefined,
  GIT_INDEX_FILE: undefined,
  GIT_OBJECT_DIRECTORY: undefined,
  GIT_ALTERNATE_OBJECT_DIRECTORIES: undefined,
  GIT_DIFF_OPTS: undefined,
  // A file called "a[1].tex" or "*" means itself.
  GIT_LITERAL_PATHSPECS: "1",
  GIT_GLOB_PATHSPECS: undefined,
  GIT_ICASE_PATHSPECS: undefined,
  GIT_TERMINAL_PROMPT: "0",
  GIT_OPTIONAL_LOCKS: "0",
  // Some of git's messages are read by code.
  LANGUAGE: "en"
}
