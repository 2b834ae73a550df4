// A command's template, made into the text of a prompt.

import { Effect } from "effect"
import { type CommandInfo } from "#common/command.ts"
import { generateID } from "#common/identifier.ts"
import { NamedError } from "#common/named-error.ts"
import { Config } from "#server/config/config.ts"
import { shell as shellSpans } from "#server/config/markdown/template.ts"
import { redact } from "#server/history/redact.ts"
import { shellCommand } from "#server/project/shell/command.ts"
import { Shell } from "#server/project/shell/shell.ts"
import { BackgroundJob } from "#server/runtime/background-job.ts"
import { readableText } from "#server/runtime/file/encoding.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { AppProcess } from "#server/runtime/process/child-process.ts"
import { commandEnvironment, readableGit } from "#server/runtime/process/environment.ts"
import { placeholder, type Value, valuesFor } from "#server/session/command/arguments.ts"
import { shellLine } from "#server/session/command/shell-line.ts"
import { mentionsIn } from "#server/session/request/mention.ts"

const limits = { maxOutputBytes: 1024 * 1024, maxErrorBytes: 0, timeout: "2 minutes" } as const

interface Expansion {
  readonly sessionID: string
  readonly source: CommandInfo["source"]
  readonly template: string
  readonly typed: string
}

export const makeExpand = Effect.gen(function* () {
  const config = yield* Config
  const jobs = yield* BackgroundJob
  const processes = yield* AppProcess

  /** Gives the text, and the "@" names in it that the user or the command's author wrote. */
  const expand = Effect.fnUntraced(function* ({ sessionID, source, template, typed }: Expansion) {
    const valueOf = valuesFor(template, typed)
    // Prompts of servers and skills come from elsewhere: they run nothing, and open no file that the agent couldn't.
    const isOwn = source === "command"
    const { texts, commands } = isOwn ? takeApart(template) : { texts: [template], commands: [] }
    const filled = texts.map((text) => text.replace(placeholder, (name) => valueOf(name).text))
    const outputs = yield* Effect.forEach(commands, (command) => outputOf(command, valueOf, sessionID), {
      concurrency: "unbounded"
    })
    const appended = template.search(placeholder) < 0 && typed.trim() !== "" ? `\n\n${typed}` : ""
    return {
      text: (filled.map((text, index) => text + (outputs[index] ?? "")).join("") + appended).trim(),
      trustedMentions: mentionsIn([...(isOwn ? filled : []), typed].join("\n"))
    }
  })

  /** Runs as a job of the session, so that stopping the session stops it. */
  const outputOf = Effect.fnUntraced(function* (command: string, valueOf: (name: string) => Value, sessionID: string) {
    const { directory: cwd } = yield* currentInstance
    const chosen = Shell.preferred((yield* config.get()).shell)
    // Cmd.exe would read what stands in a variable as commands.
    const shell = Shell.toKind(chosen) === "cmd" ? Shell.preferred("powershell") : chosen
    const { line, environment } = shellLine(command, valueOf, Shell.ps(shell))
    const env = { ...readableGit, ...commandEnvironment(), ...environment }
    const work = Effect.map(
      processes.run(shellCommand(shell, line, { cwd, env }), limits),
      ({ stdout, stdoutTruncated }) => readableText(stdout) + (stdoutTruncated ? "\n...output truncated..." : "")
    )
    const id = generateID("job")
    yield* jobs.start({ id, background: false, metadata: { sessionId: sessionID } }, work)
    const end = yield* Effect.onInterrupt(jobs.wait(id), () => jobs.cancel(id))
    if (end.status === "cancelled") return yield* Effect.fail(stopped())
    if (end.status === "completed") return end.text
    yield* Effect.logWarning("a command of a template did not run to its end", { reason: redact(end.text) })
    // Without a word, the model would take the missing output for an empty one.
    return `(no output: \`${command}\` did not run to its end)`
  })

  return expand
})

/** The shell commands as the author wrote them, and the texts around them. */
const takeApart = (template: string) => {
  const spans = shellSpans(template)
  const starts = [0, ...spans.map(({ index, 0: whole }) => index + whole.length)]
  return {
    texts: starts.map((start, index) => template.slice(start, spans[index]?.index)),
    commands: spans.map(([, command = ""]) => command)
  }
}

const stopped = () => new NamedError.Unknown({ message: "The command was stopped before it was sent." })
