// Finds the palette's entries, and runs the chosen one.

import { type Accessor, createComputed, createMemo, createSignal, on, onCleanup, startTransition } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import { compareNames } from "#common/file-name/name-order.ts"
import {
  commandEntries,
  ENTRY_LIMIT,
  fileEntry,
  type PaletteEntry,
  sessionEntries
} from "#renderer/dialogs/palette/entries.ts"
import { commandPaletteOptions, useCommand } from "#renderer/platform/command/command.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { createSessionTabs } from "#renderer/state/panel/session-tabs.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * The most results asked of each search. Archived conversations are dropped after the answer, so
 * fewer may be shown.
 */
const LIMIT = 50
const SESSION_DELAY_MS = 100

export interface PaletteInput {
  onOpenFile: (path: string) => void
  /** With "files", only files are listed. */
  mode?: "files" | undefined
}

/**
 * Call this while a component is being set up, since it reads contexts and ties its searches to
 * that owner. `input.mode` is read once, so a later change of mode has no effect.
 */
export function createCommandPaletteModel(text: Accessor<string>, input: PaletteInput) {
  const command = useCommand()
  const file = useFile()
  const tabs = useTabs()
  const sidebar = useShellSidebar()
  const sdk = useServerSDK()
  const bundle = useServerBundle({ server: () => sdk().server })
  const filesOnly = input.mode === "files"
  const firstFiles = useFirstFiles(filesOnly)

  const findFiles = async (text: string, signal: AbortSignal) =>
    (await file.searchFiles(text, { limit: LIMIT, signal })).map(fileEntry)

  // Asks only for conversations without a parent. The opened projects stand before the server's
  // own, because `sessionEntries` expects them by priority.
  async function findSessions(search: string, signal: AbortSignal) {
    const { sdk, projects, sync } = bundle()
    const { data } = await sdk.api.session.list({ parentID: null, search, limit: LIMIT }, { signal })
    return sessionEntries(data, [...projects.list(), ...sync.data.project])
  }

  // Each kind is shown as soon as it is found: only the search for sessions is debounced.
  const commands = createMemo(() => (filesOnly ? [] : commandEntries(commandPaletteOptions(command.options), text())))
  // In the file picker the text is constantly empty, so no conversation is requested and this
  // search never counts as pending.
  const sessions = createSearch(filesOnly ? () => "" : text, findSessions, SESSION_DELAY_MS)
  const files = createSearch(text, findFiles)

  // Read in advance: when an entry runs, the page may be gone, and with it the context of its server.
  const server = ServerConnection.key(sdk().server)
  const projects = bundle().projects

  // A conversation without a project entry, as in a managed folder, skips the project steps and
  // only gets its tab.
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
    // The search holds no items for an empty text, so the files with tabs stand in for them.
    files: () => (text() ? files.items() : firstFiles()),
    /** Whether the entry was found for an earlier text. */
    isStale: ({ type }: PaletteEntry) => type !== "command" && (type === "file" ? files : sessions).pending(),
    pending: () => sessions.pending() || files.pending(),
    failed: () => sessions.failed() || files.failed(),
    run
  }
}

/** Returns the files with a tab, the active one first. `withRoot` adds those of the project's top folder. */
function useFirstFiles(withRoot: boolean) {
  const { tabs } = useSessionLayout()
  const { pathFromTab, tab: normalizeTab, tree } = useFile()
  const { activeFileTab, openedTabs } = createSessionTabs({ tabs, pathFromTab, normalizeTab })
  // Starts loading the top folder without waiting; `rootFiles` reads whatever the tree holds when
  // it is called.
  if (withRoot) void tree.list("")

  function rootFiles() {
    const files = tree.children("").filter(({ type }) => type === "file")
    return files.map(({ path }) => path).sort(compareNames)
  }

  const entries = createMemo(() => {
    // The active tab is also among the opened ones, and the set keeps its first place: with b
    // active and a, b open, the order is b, a. Tabs without a path are dropped.
    const recent = [activeFileTab() ?? "", ...openedTabs()].flatMap((tab) => pathFromTab(tab) || [])
    const paths = [...new Set(recent)].slice(0, ENTRY_LIMIT)
    // Up to six files with tabs are followed by up to six root files, so at most twelve. A root
    // file that already has a tab is listed once, but still uses one of the six root places.
    return [...new Set([...paths, ...(withRoot ? rootFiles().slice(0, ENTRY_LIMIT) : [])])].map(fileEntry)
  })
  return entries
}

type Find<Item> = (text: string, signal: AbortSignal) => Promise<readonly Item[]>

/** Searches for the current text, and drops late answers. The last results stay until the next ones arrive. */
function createSearch<Item>(text: Accessor<string>, find: Find<Item>, delayMs = 0) {
  // The text is stored with its results, so that `pending` can tell whether they belong to the
  // current text.
  const [answer, setAnswer] = createSignal({ text: "", items: [] as readonly Item[], failed: false })

  async function search(text: string, signal: AbortSignal) {
    if (delayMs) await sleep(delayMs, signal)
    // A text that was replaced during the delay ends here and never reaches the server.
    if (signal.aborted) return
    try {
      const items = await find(text, signal)
      if (!signal.aborted) setAnswer({ text, items, failed: false })
    } catch (error) {
      // Aborting makes a request fail too, which must not erase the results or show an error for
      // the newer text.
      if (signal.aborted) return
      console.warn("A search of the palette failed", error)
      setAnswer({ text, items: [], failed: true })
    }
  }

  // The cleanup runs before the next text is handled and when the owner is disposed, so at most
  // one request per search is still wanted. For "a" then "ab", the request for "a" is aborted
  // before the one for "ab" starts.
  createComputed(
    on(text, (text) => {
      // Answers an empty text at once, which removes old results and ends the pending state
      // without a request.
      if (!text) return void setAnswer({ text, items: [], failed: false })
      const request = new AbortController()
      onCleanup(() => request.abort())
      void search(text, request.signal)
    })
  )

  return { items: () => answer().items, failed: () => answer().failed, pending: () => answer().text !== text() }
}
