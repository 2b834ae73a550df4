// The terminals of one workspace: keeps the stored tabs in sync with the server's pseudo-terminals.

import { batch, createSignal } from "solid-js"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { persisted, updateUnderLock } from "#renderer/platform/storage/persisted.ts"
import type { DirectorySDK } from "#renderer/sync/sdk.ts"
import { formatServerError, serverErrorBody } from "#renderer/sync/server/error.ts"
import { createFocusRequests } from "#renderer/terminal/list/focus.ts"
import {
  nextTitleNumber,
  type TerminalEntry,
  type TerminalState,
  terminalTarget,
  trimTerminal
} from "#renderer/terminal/list/record.ts"
import { createScreens } from "#renderer/terminal/list/screens.ts"
import { defaultTitle, titleNumber } from "#renderer/terminal/list/title.ts"

export type TerminalList = ReturnType<typeof createWorkspaceTerminalSession>

export const isMissingTerminal = (error: unknown) => serverErrorBody(error)?._tag === "PtyNotFoundError"

/** Lives as long as the reactive owner. None of its functions reject. */
export function createWorkspaceTerminalSession(sdk: DirectorySDK, legacySessionID?: string) {
  const { t } = useLanguage()
  const platform = usePlatform()
  const target = terminalTarget(sdk.scope, sdk.directory, legacySessionID ? [legacySessionID] : [])
  const [state, update, ready] = persisted<TerminalState>(target, { all: [] })
  const { reserveFocus, ...focus } = createFocusRequests()
  const screens = createScreens()
  const [starting, setStarting] = createSignal(0)
  const [startFailure, setStartFailure] = createSignal<unknown>()
  /** Terminals that were started here and never connected. The queries of their programs are still unanswered. */
  const unseen = new Set<string>()
  /** Terminals that replaced a missing one and never connected. They aren't replaced again, which could loop forever. */
  const replacements = new Set<string>()
  const startingNumbers = new Set<number>()
  /** Terminals that were closed while the server was unreachable. Their programs still run. */
  const pendingRemovals = new Set<string>()
  const location = { directory: sdk.directory }
  const find = (id: string) => state.all.find((entry) => entry.id === id)

  sdk.event.on("pty.exited", ({ properties }) => dropEnded(properties.id))
  void ready.promise.then(removeAllEnded)

  async function create(options: { focus?: boolean } = {}) {
    const settleFocus = options.focus ? reserveFocus() : undefined
    setStarting((count) => count + 1)
    await ready.promise
    // Another window may have started terminals that this one doesn't list yet.
    const listed = await sdk.api.pty.list({ location }).catch(logFailure("list the terminals"))
    const takenNumbers = (listed?.data ?? []).flatMap(({ title }) => titleNumber(title) ?? [])
    const number = nextTitleNumber(state.all, [...startingNumbers, ...takenNumbers])
    startingNumbers.add(number)
    const started = await start(defaultTitle(number), "Failed to create terminal")
    startingNumbers.delete(number)
    // An empty panel shows the error itself.
    if (!started && state.all.length > 0) showError("terminal.startFailed", startFailure())
    batch(() => {
      setStarting((count) => count - 1)
      settleFocus?.(started?.id)
      if (!started) return
      update((draft) => {
        draft.all.push({ ...started, titleNumber: number })
        draft.active = started.id
      })
    })
  }

  /** Replaces a terminal that the server no longer knows with a new shell, under the same title and number. */
  async function clone(id: string) {
    const entry = find(id)
    const started = entry && (await start(entry.title, "Failed to clone terminal"))
    if (!started) return
    replacements.add(started.id)
    const replace = (draft: TerminalState) => {
      draft.all = draft.all.map((each) => (each.id === id ? { ...started, titleNumber: each.titleNumber } : each))
      if (draft.active === id) draft.active = started.id
    }
    // After a restart of the server, all windows miss the same terminals. The lock makes them share one replacement.
    await updateUnderLock(target, { all: [] }, replace, platform)
    if (!find(started.id)) return removeOnServer(started.id)
    screens.forget(id)
  }

  async function start(title: string, failure: string) {
    setStartFailure(undefined)
    try {
      const { data } = await sdk.api.pty.create({ location, title })
      unseen.add(data.id)
      return { id: data.id, title: data.title || title }
    } catch (error) {
      console.error(failure, error)
      setStartFailure(() => error)
      return undefined
    }
  }

  async function rename(id: string, title: string) {
    const before = find(id)?.title ?? ""
    updateEntry(id, (entry) => (entry.title = title))
    try {
      await sdk.api.pty.update({ location, ptyID: id, title })
    } catch (error) {
      console.error("Failed to update terminal", error)
      showError("terminal.renameFailed", error)
      if (find(id)?.title === title) updateEntry(id, (entry) => (entry.title = before))
    }
  }

  const showError = (text: "terminal.startFailed" | "terminal.renameFailed", error: unknown) =>
    showToast({ variant: "error", description: t(text, { reason: formatServerError(error, t) }) })

  /** `nextActive` returns the index of the tab to activate, from the index of the removed one. */
  function remove(id: string, nextActive: (index: number) => number) {
    screens.forget(id)
    update((draft) => {
      const index = draft.all.findIndex((entry) => entry.id === id)
      if (index < 0) return
      draft.all.splice(index, 1)
      if (draft.active === id) draft.active = draft.all[nextActive(index)]?.id
    })
    return removeOnServer(id)
  }

  /** Removes an ended terminal, which the server keeps until then. */
  function dropEnded(id: string) {
    if (find(id)) void remove(id, () => 0)
  }

  /** Removes terminals that ended or were closed while the page and the server were disconnected. */
  async function removeAllEnded() {
    for (const id of pendingRemovals) void removeOnServer(id)
    if (state.all.length === 0) return
    const listed = await sdk.api.pty.list({ location }).catch(logFailure("list the terminals"))
    for (const { id, status } of listed?.data ?? []) if (status === "exited") dropEnded(id)
  }

  async function removeOnServer(id: string) {
    pendingRemovals.delete(id)
    await sdk.api.pty.remove({ location, ptyID: id }).catch((error) => {
      if (isMissingTerminal(error)) return
      console.error("Failed to close terminal", error)
      pendingRemovals.add(id)
    })
  }

  const updateEntry = (id: string, apply: (entry: TerminalEntry) => void) =>
    update((draft) => draft.all.filter((entry) => entry.id === id).forEach(apply))

  function activateNeighbour(by: number) {
    const index = state.all.findIndex((entry) => entry.id === state.active)
    if (index >= 0) update((draft) => (draft.active = adjacentItem(draft.all, index, by)?.id))
  }

  /** Returns a view's initial state, and the functions with which it reports changes. */
  function attach(id: string) {
    const { saved, save } = screens.registerView(id)
    return {
      saved: saved ?? { ...find(id) },
      isUnseen: unseen.has(id),
      save,
      onConnected() {
        unseen.delete(id)
        replacements.delete(id)
        screens.removeScreen(id)
        updateEntry(id, trimTerminal)
      },
      recover: async () => (replacements.has(id) ? undefined : clone(id))
    }
  }

  return {
    ...focus,
    ready,
    all: () => state.all,
    active: () => state.active,
    isStarting: () => starting() > 0,
    /** The error of the latest terminal that did not start. */
    startFailure,
    new: create,
    clone,
    rename,
    removeAllEnded,
    attach,
    open: (id: string) => update((draft) => (draft.active = id)),
    next: () => activateNeighbour(1),
    previous: () => activateNeighbour(-1),
    close: (id: string) => remove(id, (index) => Math.max(index - 1, 0)),
    move: (id: string, to: number) =>
      update((draft) => {
        const from = draft.all.findIndex((entry) => entry.id === id)
        if (from >= 0) draft.all.splice(to, 0, ...draft.all.splice(from, 1))
      })
  }
}
