// The tool that runs a command line in the user's shell.

import { platform } from "node:os"
import { Effect, Schedule, Schema, Semaphore } from "effect"
import { ConfigV2, latest } from "#server/config/location/config.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import { shellCommand } from "#server/project/shell/command.ts"
import { Shell } from "#server/project/shell/shell.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { isOnOtherHost } from "#server/runtime/file/path.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { AppProcess, sleepInSteps } from "#server/runtime/process/child-process.ts"
import { agentEnvironment } from "#server/runtime/process/environment.ts"
import { RuntimeFlags } from "#server/runtime/runtime-flags.ts"
import { notingRun } from "#server/tool/changed-program.ts"
import { absolutePath } from "#server/tool/external-directory.ts"
import { type CommandWatch, judge, watchCommand } from "#server/tool/running-commands.ts"
import { ask, collect } from "#server/tool/shell/analysis.ts"
import { renderDescription } from "#server/tool/shell/description.ts"
import { judgedEnvironment, scanGit } from "#server/tool/shell/git.ts"
import { nativePath } from "#server/tool/shell/native-path.ts"
import { collectOutput } from "#server/tool/shell/output.ts"
import { runCommand } from "#server/tool/shell/run.ts"
import { parameterSchema } from "#server/tool/shell/shell.ts"
import { askWith, callOf, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { ToolOutputStore } from "#server/tool/v2/output-store.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { passRefusalToModel } from "#server/tool/v2/permission/refusal.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { type ToolContextV2, ToolV2 } from "#server/tool/v2/tool.ts"

const ShellRunOutput = Schema.Struct({
  /** The output, or only its end if it is long. */
  output: Schema.String,
  /** Absent if the command was stopped. */
  exit: Schema.optionalKey(Schema.Int),
  /** Whether the time limit stopped the command. */
  timeout: Schema.Boolean,
  warnings: Schema.optionalKey(Schema.Array(Schema.String))
})

interface ShellRunInput {
  readonly command: string
  readonly cwd: string
  readonly timeoutMs: number
  readonly canWrite: boolean
  readonly env: NodeJS.ProcessEnv
}

/** How many characters of the output are shown while the command runs. */
const shownLength = 2048

export const shellTool = LayerNode.makeLocationNode({
  name: "tool/shell",
  layer: toolLayer("shell", Effect.gen(make)),
  dependencies: [
    AppProcess.node,
    ConfigV2.node,
    FSUtil.node,
    Location.node,
    PermissionV2.node,
    RuntimeFlags.node,
    ToolOutputStore.node,
    ToolsV2.node
  ]
})

function* make() {
  const config = yield* ConfigV2
  const flags = yield* RuntimeFlags
  const fs = yield* FSUtil
  const { directory } = yield* Location
  const permission = yield* PermissionV2
  const processes = yield* AppProcess
  const store = yield* ToolOutputStore

  const shell = Shell.acceptable(latest(yield* config.entries(), "shell"))
  const { maxLines, maxBytes } = yield* store.limits()
  /** Leaves room for the summary and its warnings after the output. */
  const limits = { maxLines: Math.max(maxLines - 10, 1), maxBytes: Math.max(maxBytes - 1024, 1024) }
  const defaultTimeoutMs = flags.bashDefaultTimeoutMs ?? 120_000

  const run = Effect.fn("ShellTool.run")(function* (
    { command, cwd, env, timeoutMs, canWrite }: ShellRunInput,
    { progress = () => Effect.void }: ToolContextV2
  ) {
    const output = collectOutput(limits)
    let lastShown = ""
    const showOutput = Effect.suspend(() => {
      const text = output.preview().slice(-shownLength).toWellFormed()
      if (text === lastShown) return Effect.void
      lastShown = text
      return progress({ output: text })
    })
    yield* Effect.forkScoped(Effect.schedule(showOutput, Schedule.spaced("1 second")))
    const childCommand = shellCommand(shell, command, { cwd, env })
    const outcome = yield* runCommand(processes, childCommand, {
      canWrite,
      onOutput: output.add,
      stopWhen: Effect.as(sleepInSteps(timeoutMs + 100, 1000), "timeout")
    })
    const { text, notice } = yield* output.finish
    return {
      output: text,
      timeout: typeof outcome === "string",
      ...(typeof outcome === "number" && { exit: outcome }),
      ...(notice.length > 0 && { warnings: [notice.join(" ")] })
    }
  }, Effect.scoped)

  // Commands of one reply are analysed in turn, so that the user is asked about the first one first.
  const oneAtATime = Semaphore.makeUnsafe(1)
  const scanCommand = Effect.fnUntraced(function* (command: string, workdir: string, context: ToolContextV2) {
    const cwd = absolutePath(directory, yield* Effect.promise(() => nativePath(shell, workdir)))
    if (!isOnOtherHost(directory, cwd) && !(yield* fs.isDir(cwd)))
      return yield* new ToolFailure({ message: `There is no folder ${cwd}` })
    const rules = yield* permission.rules(context)
    const place = { cwd, env: agentEnvironment(), instance: { directory, worktree: directory }, shell, rules }
    return { cwd, rules, scan: yield* Effect.promise(() => collect(command, place)) }
  }, oneAtATime.withPermit)

  return ToolV2.make({
    description: renderDescription(Shell.name(shell), platform(), limits, defaultTimeoutMs),
    permission: "bash",
    input: parameterSchema,
    output: ShellRunOutput,
    toModelOutput: ({ output }) => [
      { type: "text", text: [output.output.trimEnd() || "(no output)", modelOutput(output)].join("\n\n") }
    ],
    execute: ({ command, timeout = defaultTimeoutMs, workdir = "" }, context) => {
      const judgeAndRun = Effect.fnUntraced(function* ({ setJudgement }: CommandWatch) {
        const { cwd, rules, scan } = yield* scanCommand(command, workdir, context)
        const git = yield* scanGit(directory, scan)
        setJudgement(yield* judge(scan, git, { rules, root: directory }))
        yield* ask({ ask: askWith(context, permission) }, command, scan, git)
        const { canWrite } = scan
        const env = judgedEnvironment(scan, git)
        const work = run({ command, cwd, env, timeoutMs: timeout, canWrite }, context)
        return yield* canWrite ? notingRun(directory, command)(work) : work
      })
      return watchCommand(callOf(context), { directory, line: command }, judgeAndRun).pipe(
        passRefusalToModel,
        withFailureMessage(`Unable to run ${command}`)
      )
    }
  })
}

/** The summary for the model after the output of a command. */
const modelOutput = ({ exit, timeout, warnings = [] }: typeof ShellRunOutput.Type) =>
  [
    ...(warnings.length > 0 ? ["Warnings:", ...warnings.map((warning) => `- ${warning}`), ""] : []),
    timeout ? "Command timed out before completion." : `Command exited with code ${exit}.`
  ].join("\n")
