// The tool that runs a command line in the user's shell.

import { lstat } from "node:fs/promises"
import { platform } from "node:os"
import { dirname } from "node:path"
import { Effect, Schema, Semaphore } from "effect"
import { Config } from "#server/config/config.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { shellCommand } from "#server/project/shell/command.ts"
import { Shell } from "#server/project/shell/shell.ts"
import { FSUtil, isDirectory } from "#server/runtime/file/file-util.ts"
import { isOnOtherHost } from "#server/runtime/file/path.ts"
import { currentInstance, projectRoot } from "#server/runtime/instance/instance.ts"
import { AppProcess, sleepInSteps } from "#server/runtime/process/child-process.ts"
import { agentEnvironment } from "#server/runtime/process/environment.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { untilAborted } from "#server/runtime/signal.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { noteChangedFiles, notingRun } from "#server/tool/changed-program.ts"
import { define } from "#server/tool/define.ts"
import { absolutePath } from "#server/tool/external-directory.ts"
import { isEditAllowed } from "#server/tool/file/rules.ts"
import {
  betweenCommands,
  type CommandWatch,
  judge,
  noteOnCard,
  waitForCommands,
  watchCommand
} from "#server/tool/running-commands.ts"
import { ask, collect } from "#server/tool/shell/analysis.ts"
import { renderDescription } from "#server/tool/shell/description.ts"
import { judgedEnvironment, scanGit } from "#server/tool/shell/git.ts"
import { nativePath } from "#server/tool/shell/native-path.ts"
import { collectOutput, type FinishedOutput } from "#server/tool/shell/output.ts"
import { runCommand } from "#server/tool/shell/run.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import { Truncate } from "#server/tool/truncate.ts"
import { ToolWatch } from "#server/tool/watch.ts"

export const parameterSchema = Schema.Struct({
  command: Schema.String.annotate({ description: "The command to execute" }),
  timeout: Schema.optionalKey(
    Schema.Int.check(Schema.isGreaterThan(0)).annotate({ description: "Optional timeout in milliseconds" })
  ),
  workdir: Schema.optionalKey(
    Schema.String.annotate({
      description:
        "The working directory to run the command in. Defaults to the current directory. Use this instead of 'cd' commands."
    })
  )
})

interface ShellRunInput {
  readonly command: string
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  readonly timeoutMs: number
  readonly canWrite: boolean
}

export const ShellTool = define(
  "bash",
  Effect.gen(function* () {
    const config = yield* Config
    const flags = yield* RuntimeFlags
    const fs = yield* FSUtil
    const plugin = yield* Plugin
    const processes = yield* AppProcess
    const truncate = yield* Truncate

    const shell = Shell.acceptable((yield* config.get()).shell)
    const limits = yield* truncate.limits()
    const defaultTimeoutMs = flags.bashDefaultTimeoutMs ?? 120_000
    yield* Effect.logInfo("shell tool using shell", { shell })

    const shellEnv = Effect.fn("ShellTool.shellEnv")(function* ({ sessionID, callID }: ToolContext, cwd: string) {
      const { env } = yield* plugin.trigger("shell.env", { cwd, sessionID, callID }, { env: {} })
      return { ...agentEnvironment(), ...env }
    })

    const run = Effect.fn("ShellTool.run")(function* (input: ShellRunInput, context: ToolContext) {
      const { command, cwd, env, timeoutMs, canWrite } = input
      const output = collectOutput(limits)
      const showOutput = Effect.suspend(() => context.metadata({ metadata: { output: output.preview() } }))
      yield* showOutput

      const childCommand = shellCommand(shell, command, { cwd, env })
      const outcome = yield* runCommand(processes, childCommand, {
        canWrite,
        onOutput: (text) => Effect.andThen(output.add(text), showOutput),
        stopWhen: Effect.raceFirst(
          Effect.as(untilAborted(context.abort), "User aborted the command"),
          Effect.as(sleepInSteps(timeoutMs + 100, 1000), timeoutMessage(timeoutMs))
        )
      })
      return resultOf(command, outcome, yield* output.finish)
    })

    // Commands of one reply are analysed in turn, so that the user is asked about the first one first.
    const oneAtATime = Semaphore.makeUnsafe(1)
    const scanCommand = Effect.fnUntraced(function* (
      { command, workdir = "" }: typeof parameterSchema.Type,
      context: ToolContext
    ) {
      const instance = yield* currentInstance
      const cwd = absolutePath(instance.directory, yield* Effect.promise(() => nativePath(shell, workdir)))
      if (!isOnOtherHost(instance.directory, cwd) && !(yield* fs.isDir(cwd)))
        return yield* new ToolCallError({ reason: "noFolder", message: `There is no folder ${cwd}` })
      const { canRevert } = yield* ToolWatch
      const run = Effect.runPromiseWith(yield* Effect.context())
      const changes = {
        isAllowed: (path: string) => run(isEditAllowed(context, path)),
        canRevert: (path: string) => run(canRevert(path))
      }
      const env = yield* shellEnv(context, cwd)
      const place = { cwd, env, instance, shell, rules: context.rules, changes }
      return { cwd, scan: yield* Effect.promise(() => collect(command, place)) }
    }, oneAtATime.withPermit)

    return {
      description: renderDescription(Shell.name(shell), platform(), limits, defaultTimeoutMs),
      parameters: parameterSchema,
      lingerMs: 4000,
      announcesChanges: true,
      execute: Effect.fnUntraced(function* (args: typeof parameterSchema.Type, context: ToolContext) {
        const { command, timeout = defaultTimeoutMs } = args
        const instance = yield* currentInstance
        const { directory } = instance
        const root = projectRoot(instance)
        const judgeAndRun = Effect.fnUntraced(function* ({ setJudgement, waitForOthers }: CommandWatch) {
          const { cwd, scan } = yield* scanCommand(args, context)
          const git = yield* scanGit(directory, scan)
          setJudgement(yield* judge(scan, git, { rules: context.rules, root }))
          yield* ask(context, command, scan, git)
          const env = judgedEnvironment(scan, git)
          const { canWrite, edits } = scan
          const running = run({ command, cwd, env, timeoutMs: timeout, canWrite }, context)
          if (!canWrite) return yield* running
          const edit = { messageID: context.messageID, directory, places: edits }
          const noteEdits = Effect.promise(async () => noteChangedFiles(directory, await withoutFolders(edits)))
          // While it writes a file, and afterwards, the file isn't the one that the user has approved to run.
          const work = Effect.ensuring(Effect.andThen(noteEdits, running), noteEdits)
          const isEdit = edits.length > 0 && scan.patterns.length === 0
          if (edits.length > 0) yield* (isEdit ? waitForCommands : waitForOthers)(edit, noteOnCard(context))
          return yield* notingRun(directory, command)(work).pipe(isEdit ? betweenCommands(edit) : (command) => command)
        })
        return yield* watchCommand(context, { directory: root, line: command }, judgeAndRun)
      })
    }
  })
)

/** The files may be missing before or after the command, but their folders aren't: of "mv a b", "b/a" is no file. */
async function withoutFolders(paths: readonly string[]) {
  const [found, folders] = await Promise.all([
    Promise.all(paths.map((path) => lstat(path).catch(() => undefined))),
    Promise.all(paths.map((path) => isDirectory(dirname(path))))
  ])
  return paths.filter((_, index) => found[index]?.isFile() ?? folders[index])
}

/** `outcome` is the exit code, or the reason if the command was stopped. */
function resultOf(command: string, outcome: number | string, { text, outputPath, notice, preview }: FinishedOutput) {
  // Programs usually print their errors. Without any output, the model would take a failure for success.
  const isSilentFailure = typeof outcome === "number" && outcome !== 0 && text.trim() === ""
  const note = isSilentFailure ? `The command ended with exit code ${outcome}.` : outcome
  const output = [
    ...notice,
    text || "(no output)",
    ...(typeof note === "string" ? [`<shell_metadata>\n${note}\n</shell_metadata>`] : [])
  ].join("\n\n")
  const exit = typeof outcome === "string" ? null : outcome
  const file = outputPath !== undefined && { outputPath }
  return {
    title: command,
    output,
    metadata: { output: preview || output, exit, truncated: outputPath !== undefined, ...file }
  }
}

const timeoutMessage = (timeoutMs: number) =>
  `shell tool terminated command after exceeding timeout ${timeoutMs} ms. If this command is expected to take longer and is not waiting for interactive input, retry with a larger timeout value in milliseconds.`
