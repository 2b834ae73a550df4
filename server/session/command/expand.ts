// Fills in the template of a slash command: its arguments, and the output of its shell commands.

import { Effect } from "effect"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { generateID } from "#common/identifier.ts"
import type { CommandInfo } from "#common/records/command.ts"
import { NamedError } from "#common/records/named-error.ts"
import { Config } from "#server/config/config.ts"
import { splitShell } from "#server/config/markdown/template.ts"
import { redact } from "#server/history/redact.ts"
import { shellCommand } from "#server/project/shell/command.ts"
import { Shell } from "#server/project/shell/shell.ts"
import { BackgroundJob } from "#server/runtime/background-job.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { commandEnvironment, readableGitEnvironment } from "#server/runtime/process/environment.ts"
import { placeholder, type Value, valuesFor } from "#server/session/command/arguments.ts"
import { shellLine } from "#server/session/command/shell-line.ts"
import { mentionsIn } from "#server/session/request/mention.ts"
import { collect } from "#server/tool/shell/analysis.ts"
import { scanGit, withGitSettings } from "#server/tool/shell/git.ts"
import type { ToolAsk } from "#server/tool/tool.ts"

const limits = { maxOutputBytes: 1024 * 1024, maxErrorBytes: 0, timeout: "2 minutes" } as const

interface Expansion {
  readonly sessionID: string
  readonly source: CommandInfo["source"]
  /** The command comes from a project whose settings the user hasn't trusted. */
  readonly isUntrusted?: boolean
  /** Asks the user for permission in the session. */
  readonly ask: (request: ToolAsk) => Effect.Effect<void, Error>
  readonly template: string
  /** The template already contains the arguments. */
  readonly isFilled?: boolean
  readonly typed: string
}

export const makeExpand = Effect.gen(function* () {
  const config = yield* Config
  const jobs = yield* BackgroundJob
  const processes = yield* AppProcess

  /** Returns the text, and those of its "@" mentions that the user or the command's author wrote. */
  const expand = Effect.fnUntraced(function* (expansion: Expansion) {
    const { source, isUntrusted = false, isFilled = false, template, typed } = expansion
    const valueOf = valuesFor(template, typed)
    // Templates of MCP servers and skills aren't trusted: they run no shell commands, and get only files that the agent
    // could read.
    const isOwn = source === "command"
    // In the text of an MCP server, "$5" is a price.
    const hasPlaceholders = source !== "mcp" && template.search(placeholder) >= 0
    const fill = (text: string) => (hasPlaceholders ? text.replace(placeholder, (name) => valueOf(name).text) : text)
    const pieces = yield* Effect.forEach(
      isOwn ? splitShell(template) : [{ text: template, command: undefined }],
      ({ text, command }) =>
        command === undefined
          ? Effect.succeed({ text: fill(text), isOutput: false })
          : Effect.map(outputOf(command, valueOf, expansion), (output) => ({ text: output, isOutput: true })),
      { concurrency: "unbounded" }
    )
    const writtenTexts = pieces.filter(({ isOutput }) => !isOutput).map(({ text }) => text)
    const appended = !hasPlaceholders && !isFilled && typed.trim() !== "" ? `\n\n${typed}` : ""
    return {
      text: (pieces.map(({ text }) => text).join("") + appended).trim(),
      // The command of a stranger's folder gets only files that the agent could read, too.
      trustedMentions: mentionsIn(isOwn && !isUntrusted ? [...writtenTexts, typed].join("\n") : typed)
    }
  })

  /** Runs the command as a job of the session, so that stopping the session stops it. */
  const outputOf = Effect.fnUntraced(function* (
    command: string,
    valueOf: (name: string) => Value,
    { sessionID, ask }: Expansion
  ) {
    const instance = yield* currentInstance
    const cwd = instance.directory
    const preferredShell = Shell.preferred((yield* config.get()).shell)
    // Cmd.exe would parse the values of variables as commands.
    const shell = Shell.toKind(preferredShell) === "cmd" ? Shell.preferred("powershell") : preferredShell
    const { line, environment } = shellLine(command, valueOf, Shell.ps(shell))
    const env = { ...readableGitEnvironment, ...commandEnvironment(), ...environment }
    const work = Effect.gen(function* () {
      const git = yield* scanGit(cwd, yield* Effect.promise(() => collect(line, { cwd, env, instance, shell })))
      if (git.programs.length > 0) {
        const metadata = { command, programs: git.programs }
        yield* ask({ permission: "bash", patterns: git.patterns, always: git.patterns, metadata })
      }
      const process = shellCommand(shell, line, { cwd, env: withGitSettings(env, git.config) })
      const { stdout, stdoutTruncated } = yield* processes.run(process, limits)
      return decodeAnyEncoding(stdout) + (stdoutTruncated ? "\n...output truncated..." : "")
    })
    const id = generateID("job")
    yield* jobs.start({ id, background: false, metadata: { sessionId: sessionID } }, work)
    const end = yield* Effect.onInterrupt(jobs.wait(id), () => jobs.cancel(id))
    if (end.status === "cancelled") return yield* Effect.fail(stoppedError())
    if (end.status === "completed") return end.text
    yield* Effect.logWarning("a command of a template did not run to its end", { reason: redact(end.text) })
    // Without this note, the model would think that the command printed nothing.
    return `(no output: \`${command}\` did not run to its end)`
  })

  return expand
})

const stoppedError = () => new NamedError.Unknown({ message: "The command was stopped before it was sent." })
