// The sent prompts and shell commands of all sessions and windows.

import { runWithOwner } from "solid-js"
import { isRecord } from "#common/json.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { type Platform, usePlatform } from "#renderer/platform/platform.ts"
import { persisted, updateUnderLock } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"
import {
  cloneHistoryEntry,
  normalizePromptHistoryEntry,
  prependHistoryEntry
} from "#renderer/prompt/history/entries.ts"
import type { PromptHistoryEntry } from "#renderer/prompt/history/entries.ts"
import type { PromptMode } from "#renderer/prompt/state/parts.ts"

export type PromptHistory = ReturnType<typeof openHistory>

interface HistoryRecord {
  entries: readonly PromptHistoryEntry[]
}

const histories = new WeakMap<Platform, PromptHistory>()

/** Kept as long as the page lives, so that a new message box has the entries at once. */
export function createPersistedPromptInputHistory() {
  const platform = usePlatform()
  const history = histories.get(platform) ?? openHistory(platform)
  histories.set(platform, history)
  return history
}

function openHistory(platform: Platform) {
  const lists = { normal: openList("prompt-history", platform), shell: openList("prompt-history-shell", platform) }
  const changeAll = (change: (entries: readonly PromptHistoryEntry[]) => readonly PromptHistoryEntry[]) =>
    Promise.all(Object.values(lists).map((list) => list.change((record) => (record.entries = change(record.entries)))))

  return {
    /** Newest first. */
    entries: (mode: PromptMode) => lists[mode].entries(),
    add(entry: PromptHistoryEntry, mode: PromptMode) {
      const copy = cloneHistoryEntry(entry)
      return lists[mode].change((record) => (record.entries = prependHistoryEntry(record.entries, copy)))
    },
    /** Has to be called when a draft has become a conversation. */
    moveToSession: (draftID: string, sessionID: string) =>
      changeAll((entries) =>
        entries.map((entry) => (entry.typedIn === draftID ? { ...entry, typedIn: sessionID } : entry))
      ),
    /** Removes what was typed in a deleted conversation. */
    forget: (sessionID: string) => changeAll((entries) => entries.filter(({ typedIn }) => typedIn !== sessionID)),
    /** Returns a copy with loaded attachments. The lists contain only their ids. */
    async open(entry: PromptHistoryEntry) {
      const copy = cloneHistoryEntry(entry)
      await platform.draftStore.openBlobs(copy).catch(logFailure("read an attachment"))
      return copy
    },
    /** Loads entries that other windows have added. */
    refresh: () => Promise.all(Object.values(lists).map((list) => list.change(() => {})))
  }
}

function openList(key: string, platform: Platform) {
  const target = Persist.prompt({ ...Persist.global(key, [`${key}.v1`]), migrate, lazyBlobs: true })
  const empty: HistoryRecord = { entries: [] }
  const record = runWithOwner(null, () => persisted(target, empty, platform)[0])
  return {
    entries: () => record?.entries ?? [],
    change: (change: (record: HistoryRecord) => void) =>
      updateUnderLock(target, empty, change, platform).catch(logFailure("update the prompt history"))
  }
}

function migrate(stored: unknown): HistoryRecord {
  const entries = isRecord(stored) && Array.isArray(stored["entries"]) ? stored["entries"] : []
  return { entries: entries.flatMap((entry) => normalizePromptHistoryEntry(entry) ?? []) }
}
