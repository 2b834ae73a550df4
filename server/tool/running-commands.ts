// Keeps files as they were when a command was judged. If the user isn't asked about it, edits that could change what it
// runs wait until it has ended, also those of subagents and other conversations.
//
// Nothing can wait in a circle: an edit waits before it begins, and a command only for edits that have begun.

import { basename } from "node:path"
import { Effect, Option } from "effect"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { commandOfRule } from "#common/safety/command-rule.ts"
import { normalizeFileNames } from "#common/safety/protected-file.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import type { FileCall } from "#server/history/known-files.ts"
import { contains } from "#server/runtime/file/path.ts"
import { isDocument, mayRun, runsDocumentsIn } from "#server/tool/changed-program.ts"
import { nameInFolder } from "#server/tool/external-directory.ts"
import { isUsedByPrograms } from "#server/tool/file/used-by-programs.ts"
import type { ToolContext } from "#server/tool/tool.ts"
import { ToolWatch } from "#server/tool/watch.ts"

interface Judgement {
  /** Whether the line runs only harmless commands. */
  readonly isHarmless: boolean
  /** The other commands that no rule of the user allows: she is asked about them, or has said "always". */
  readonly commands: readonly string[]
  /** Whether these run what a document says. */
  readonly runsDocuments: boolean
  /** The names of files that could hold settings of git. */
  readonly settingsNames: readonly string[]
}

interface Command {
  readonly messageID: string
  /** The root of the project. */
  readonly directory: string
  readonly line: string
  /** Undefined while the line is being judged. */
  judgement?: Judgement
  /** The user was asked, and so only the later edits of the same answer wait. */
  isAsked: boolean
  /** It hasn't begun, because it waits for others. */
  isWaiting: boolean
}

interface Edit {
  readonly messageID: string
  readonly directory: string
  /** The real paths of the files. */
  readonly places: readonly string[]
}

const commands = new Set<Command>()
/** The edits that have begun. */
const edits = new Set<Edit>()

const waiting = new Set<() => void>()
const wakeAll = () => waiting.forEach((check) => check())

/** Waits until the condition holds. It is checked whenever a command or an edit has ended. */
const waitUntil = (condition: () => boolean) =>
  Effect.callback<void>((resume) => {
    const check = () => {
      if (!waiting.has(check) || !condition()) return
      waiting.delete(check)
      resume(Effect.void)
    }
    waiting.add(check)
    check()
    return Effect.sync(() => waiting.delete(check))
  })

/** What the tool reports of its command line. */
export interface CommandWatch {
  readonly setJudgement: (judgement: Judgement) => void
  /** Call it before programs of the line write their output into files: other commands might run these. */
  readonly waitForOthers: (edit: Edit, note: CommandNote) => Effect.Effect<void>
}

/** `work` judges a command line and calls `setJudgement`, asks the user if necessary, and runs the line. */
export const watchCommand = <A, E, R>(
  { messageID }: Pick<FileCall, "messageID">,
  { directory, line }: Pick<Command, "directory" | "line">,
  work: (watch: CommandWatch) => Effect.Effect<A, E, R>
) =>
  Effect.gen(function* () {
    const command: Command = { messageID, directory, line, isAsked: false, isWaiting: false }
    const update = (change: Partial<Command>) => {
      Object.assign(command, change)
      wakeAll()
    }
    const toolWatch = yield* ToolWatch
    const pauseDuring: ToolWatch["pauseDuring"] = (ask) => {
      update({ isAsked: true })
      return toolWatch.pauseDuring(ask)
    }
    const waitForOthers: CommandWatch["waitForOthers"] = (edit, note) => {
      // Two that wait for each other would never begin.
      const findOther = () => findObstacle(edit, (other) => other !== command && !other.isWaiting)
      const begin = () => {
        command.isWaiting = findOther() !== undefined
        return !command.isWaiting
      }
      update({ isWaiting: true })
      return Effect.andThen(waitUntilFree(findOther, note), waitUntil(begin))
    }
    const areEditsEnded = () => ![...edits].some((edit) => isNear(command, edit))
    const judgeAndRun = waitUntil(areEditsEnded).pipe(
      Effect.andThen(work({ setJudgement: (judgement) => update({ judgement }), waitForOthers })),
      Effect.provideService(ToolWatch, { ...toolWatch, pauseDuring })
    )
    return yield* Effect.acquireUseRelease(
      Effect.sync(() => commands.add(command)),
      () => judgeAndRun,
      () =>
        Effect.sync(() => {
          commands.delete(command)
          wakeAll()
        })
    )
  })

/** Returns the line of a command that the edit has to wait for. */
const findObstacle = (edit: Edit, mayBe: (command: Command) => boolean = () => true) =>
  [...commands].find((command) => mayBe(command) && mayMatter(command, edit))?.line

const noticeDelayMs = 1000

/** If it takes long, the user is told. */
const waitUntilFree = Effect.fnUntraced(function* (findLine: () => string | undefined, note: CommandNote) {
  const isFree = waitUntil(() => findLine() === undefined)
  if (Option.isSome(yield* Effect.timeoutOption(isFree, noticeDelayMs))) return
  yield* note(findLine())
  yield* isFree
  yield* note(undefined)
})

/** Waits for the commands that an edit could matter to. */
export const waitForCommands = (edit: Edit, note: CommandNote) => waitUntilFree(() => findObstacle(edit), note)

/** Takes the line of the command that a call waits for, or undefined if it no longer waits. */
export type CommandNote = (line: string | undefined) => Effect.Effect<void>

/** Shows the command on the card of the call. */
export const noteOnCard =
  ({ metadata }: Pick<ToolContext, "metadata">): CommandNote =>
  (line) =>
    metadata({ metadata: line === undefined ? {} : { waitsFor: line } })

/** Makes an edit while no command runs that it could matter to. */
export const betweenCommands =
  (edit: Edit) =>
  <A, E, R>(work: Effect.Effect<A, E, R>) => {
    const begin = () => {
      if (findObstacle(edit) !== undefined) return false
      edits.add(edit)
      return true
    }
    const end = () => {
      edits.delete(edit)
      wakeAll()
    }
    return Effect.ensuring(Effect.andThen(waitUntil(begin), work), Effect.sync(end))
  }

/** Whether the command could find the files at all. */
const isNear = ({ directory }: Command, edit: Edit) =>
  contains(directory, edit.directory) ||
  contains(edit.directory, directory) ||
  edit.places.some((place) => contains(directory, place) || isUsedByPrograms(place))

function mayMatter(command: Command, edit: Edit) {
  const { judgement, isAsked, messageID, directory } = command
  if (!isNear(command, edit)) return false
  if (judgement === undefined) return true
  const { isHarmless, commands, runsDocuments, settingsNames } = judgement
  const isSettingsName = (place: string) =>
    settingsNames.some((name) => normalizeFileNames(name) === normalizeFileNames(basename(place)))
  if (edit.places.some(isSettingsName)) return true
  if (isAsked && messageID !== edit.messageID) return false
  const names = edit.places.map((place) => nameInFolder(directory, place))
  return names.some(
    (name) =>
      (isHarmless && isUsedByPrograms(name)) ||
      (runsDocuments && isDocument(name)) ||
      commands.some((one) => mayRun(one, name))
  )
}

/** Says what a line would run, from the analysis of its commands and of git's settings. */
export const judge = Effect.fnUntraced(function* (
  {
    patterns,
    canWrite,
    visited
  }: { readonly patterns: readonly string[]; readonly canWrite: boolean; readonly visited: readonly string[] },
  { settingsNames }: Pick<Judgement, "settingsNames">,
  { rules, root }: { readonly rules: PermissionRuleset; readonly root: string }
): Effect.fn.Return<Judgement> {
  const commands = patterns.filter((pattern) => evaluate("bash", pattern, rules).action !== "allow").map(commandOfRule)
  const found = yield* Effect.promise(() => Promise.all(commands.map((one) => runsDocumentsIn(one, visited, root))))
  // It would wait for itself if it changed such a file.
  const onlyEdits = canWrite && patterns.length === 0
  return {
    isHarmless: !canWrite,
    commands,
    runsDocuments: found.includes(true),
    settingsNames: onlyEdits ? [] : settingsNames
  }
})
