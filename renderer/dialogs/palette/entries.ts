// The entries of the palette.

import type { Session } from "#common/records/session.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { CommandOption } from "#renderer/platform/command/command.ts"
import { displayName } from "#renderer/state/project/avatar.ts"
import { isManagedFolder, projectForDirectory, projectForSession } from "#renderer/state/project/workspace.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"

export type PaletteEntry = CommandEntry | SessionEntry | FileEntry

export interface CommandEntry {
  type: "command"
  id: string
  option: CommandOption
}

export interface SessionEntry {
  type: "session"
  id: string
  sessionID: string
  title: string | undefined
  /** Undefined for a folder that the app has created for this conversation. */
  project: { worktree: string; name: string } | undefined
  updated: number
}

export interface FileEntry {
  type: "file"
  id: string
  path: string
}

type KnownProject = Omit<LocalProject, "expanded">

/** The number of entries of each kind while nothing is typed. */
export const ENTRY_LIMIT = 6

const COMMON_COMMANDS = ["review.toggle", "terminal.toggle", "model.choose", "project.select", "settings.open"]

/** Returns the common commands if nothing is typed, or else those whose name contains all words. */
export function commandEntries(options: readonly CommandOption[], text: string): CommandEntry[] {
  const shownOptions = text ? matchingCommands(options, text) : preferredCommands(options)
  return shownOptions.map((option) => ({ type: "command", id: `command:${option.id}`, option }))
}

/** Returns the entry that Enter runs before the user has moved to one: never a change that she didn't name. */
export const firstHighlight = (entries: readonly PaletteEntry[], text: string) =>
  entries.find((entry) => entry.type !== "command" || !entry.option.consequential || nameStartsWith(entry.option, text))

/** `projects` are sorted by priority: the opened ones before those that the server knows. */
export const sessionEntries = (sessions: readonly Session[], projects: readonly KnownProject[]) =>
  sessions.filter(({ time }) => !time.archived).map((session) => sessionEntry(session, projects))

export const fileEntry = (path: string): FileEntry => ({ type: "file", id: `file:${path}`, path })

export function getRelativeTime(time: number, t: Translator["t"], now = Date.now()) {
  const minutes = Math.floor((now - time) / 60_000)
  const hours = Math.floor(minutes / 60)
  if (minutes < 1) return t("common.time.justNow")
  if (hours < 1) return t("common.time.minutesAgo.short", { count: minutes })
  if (hours < 24) return t("common.time.hoursAgo.short", { count: hours })
  return t("common.time.daysAgo.short", { count: Math.floor(hours / 24) })
}

function preferredCommands(options: readonly CommandOption[]) {
  const common = COMMON_COMMANDS.flatMap((id) => options.find((option) => option.id === id) ?? [])
  return common.length > 0 ? common : options.slice(0, ENTRY_LIMIT)
}

function matchingCommands(options: readonly CommandOption[], text: string) {
  const words = text.toLowerCase().split(/\s+/)
  // The slash word finds a Chinese command without an input method.
  const nameOf = ({ title, slash = "" }: CommandOption) => `${title} ${slash}`.toLowerCase()
  return options
    .filter((option) => words.every((word) => nameOf(option).includes(word)))
    .sort((a, b) => Number(nameStartsWith(b, text)) - Number(nameStartsWith(a, text)))
}

/** Whether the text is the beginning of the command's name. */
function nameStartsWith({ title, slash }: CommandOption, text: string) {
  return [title, slash].some((name) => name?.toLowerCase().startsWith(text.toLowerCase()))
}

function sessionEntry(session: Session, projects: readonly KnownProject[]): SessionEntry {
  const { id, directory, projectID, title, time } = session
  // All folders outside a repository share the id "global", so it doesn't identify a project.
  const knownProject =
    projectID === "global" ? projectForDirectory(directory, projects) : projectForSession(session, projects)
  const worktree = knownProject?.worktree ?? directory
  const project = isManagedFolder(worktree) ? undefined : { worktree, name: displayName(knownProject ?? { worktree }) }
  return {
    type: "session",
    id: `session:${id}`,
    sessionID: id,
    title: sessionTitle(title),
    project,
    updated: time.updated
  }
}
