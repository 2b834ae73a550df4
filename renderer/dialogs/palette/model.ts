// Where the palette's entries come from, and what choosing one does.

import { type Accessor, createMemo, startTransition } from "solid-js"
import { compareNames } from "#common/name-order.ts"
import {
  commandEntries,
  ENTRY_LIMIT,
  fileEntry,
  type PaletteEntry,
  sessionEntries
} from "#renderer/dialogs/palette/entries.ts"
import { createSearch } from "#renderer/dialogs/palette/search.ts"
import { commandPaletteOptions, useCommand } from "#renderer/platform/command/command.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { createSessionTabs } from "#renderer/state/panel/session-tabs.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { normalizeSessionInfo } from "#renderer/sync/read/normalize.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/server-choice.ts"

const LIMIT = 50
const SESSION_DELAY_MS = 100

export interface PaletteInput {
  onOpenFile: (path: string) => void
  /** With "files" it lists nothing else. */
  mode?: "files" | undefined
}

export function createCommandPaletteModel(text: Accessor<string>, input: PaletteInput) {
  const [command, file, tabs, sidebar, sdk] = [useCommand(), useFile(), useTabs(), useShellSidebar(), useServerSDK()]
  const bundle = useServerBundle({ server: () => sdk().server })
  const filesOnly = input.mode === "files"
  const firstFiles = useFirstFiles(filesOnly)

  const findFiles = async (text: string, signal: AbortSignal) =>
    (await file.searchFiles(text, { limit: LIMIT, signal })).map(fileEntry)

  async function findSessions(search: string, signal: AbortSignal) {
    const { sdk, projects, sync } = bundle()
    const { data } = await sdk.api.session.list({ parentID: null, search, limit: LIMIT }, { signal })
    return sessionEntries(data.map(normalizeSessionInfo), [...projects.list(), ...sync.data.project])
  }

  // Each kind shows as soon as it is found: files don't wait for the pause that sessions take.
  const commands = createMemo(() => (filesOnly ? [] : commandEntries(commandPaletteOptions(command.options), text())))
  const sessions = createSearch(filesOnly ? () => "" : text, findSessions, SESSION_DELAY_MS)
  const files = createSearch(text, findFiles)

  // The page may have gone by the time an entry runs, and with it what follows its server.
  const [server, projects] = [ServerConnection.key(sdk().server), bundle().projects]

  function run(entry: PaletteEntry) {
    if (entry.type === "command") return command.trigger(entry.option.id, "palette")
    if (entry.type === "file") return input.onOpenFile(entry.path)
    if (entry.project) {
      projects.open(entry.project.worktree)
      projects.touch(entry.project.worktree)
    }
    sidebar?.showConversation({ sessionID: entry.sessionID })
    void startTransition(() => tabs.select(tabs.addSessionTab({ server, sessionId: entry.sessionID })))
  }

  return {
    commands,
    sessions: sessions.items,
    files: () => (text() ? files.items() : firstFiles()),
    /** The entry was found for an earlier text. */
    isStale: ({ type }: PaletteEntry) => type !== "command" && (type === "file" ? files : sessions).pending(),
    pending: () => sessions.pending() || files.pending(),
    failed: () => sessions.failed() || files.failed(),
    run
  }
}

/** Those that have a tab beside the conversation, the shown one first; `withRoot` adds those of the project's folder. */
function useFirstFiles(withRoot: boolean) {
  const [{ tabs }, { pathFromTab, tab: normalizeTab, tree }] = [useSessionLayout(), useFile()]
  const { activeFileTab, openedTabs } = createSessionTabs({ tabs, pathFromTab, normalizeTab })
  if (withRoot) void tree.list("")

  function rootFiles() {
    const files = tree.children("").filter(({ type }) => type === "file")
    return files.map(({ path }) => path).sort(compareNames)
  }

  const entries = createMemo(() => {
    const recent = [activeFileTab() ?? "", ...openedTabs()].flatMap((tab) => pathFromTab(tab) || [])
    const paths = [...new Set(recent)].slice(0, ENTRY_LIMIT)
    return [...new Set([...paths, ...(withRoot ? rootFiles().slice(0, ENTRY_LIMIT) : [])])].map(fileEntry)
  })
  return entries
}
