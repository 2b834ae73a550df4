// A prompt state that survives a restart, and the tab that keeps it in memory.

import { createEffect, untrack } from "solid-js"
import { snapshot } from "#renderer/kit/state.ts"
import { type Platform, usePlatform } from "#renderer/platform/platform.ts"
import { ServerScope } from "#renderer/platform/scope.ts"
import { isContentUrl } from "#renderer/platform/storage/draft-store.ts"
import { type Persisted, persisted, type Ready } from "#renderer/platform/storage/persisted.ts"
import { sessionPromptTarget } from "#renderer/platform/storage/target.ts"
import { contextName } from "#renderer/prompt/state/items.ts"
import { isImage, promptName } from "#renderer/prompt/state/parts.ts"
import {
  createPromptStateValue,
  type PromptRecord,
  type PromptState,
  promptStore
} from "#renderer/prompt/state/prompt-state.ts"
import { repairPromptRecord } from "#renderer/prompt/state/repair.ts"
import { legacyKey } from "#renderer/state/layout/session/prune.ts"
import type { Tabs } from "#renderer/state/tabs/tabs.ts"
import type { DraftTab, WindowTab } from "#renderer/state/tabs/window-tab.ts"

/** `dir` is the directory's slug. */
export type PromptScope = { draftID: string } | { dir: string; id?: string | undefined }

export interface PromptSession extends PromptState {
  ready: Ready
  capture: () => PromptSession
}

export function createPromptSession(tabs: Tabs, server: ServerScope, scope: PromptScope): PromptSession {
  const platform = usePlatform()
  const [record, update, ready] = openRecord(tabs, server, scope, platform)

  // A write before the stored prompt has loaded replaces it. Typing may do that, but choosing a model may not.
  const updateAfterLoad: typeof update = (change) =>
    untrack(ready) ? update(change) : void ready.promise.then(() => update(change))

  // An image that was restored from a sent message is not in the blob store yet.
  const moved = new Set<string>()
  createEffect(() => {
    for (const { id, blob } of record.prompt.filter(isImage)) {
      if (isContentUrl(blob.id) && !moved.has(id)) void moveToBlobStore(id, blob.id)
    }
  })

  async function moveToBlobStore(id: string, address: string) {
    moved.add(id)
    try {
      const blob = await platform.draftStore.putAddress(address)
      update(({ prompt }) => Object.assign(prompt.find((part) => isImage(part) && part.id === id) ?? {}, { blob }))
      moved.delete(id)
    } catch (error) {
      console.warn("A restored attachment stays in its prompt", error)
    }
  }

  const session: PromptSession = {
    ...createPromptStateValue([record, update], updateAfterLoad),
    ready,
    capture: () => session
  }
  return session
}

export const tabPrompt = (tabs: Tabs, tab: WindowTab, server: ServerScope, scope: PromptScope) =>
  tabs.state(tab, "prompt", () => createPromptSession(tabs, server, scope))

export const hasPromptContent = (prompt: PromptSession) => prompt.dirty() || prompt.context.items().length > 0

/** Opens a draft that takes over the prompt of a directory, where earlier versions of the classic design stored it. */
export async function movePromptToDraft(
  tabs: Tabs,
  prompt: PromptSession,
  place: Pick<DraftTab, "server" | "directory">,
  scope: ServerScope
) {
  // Replaces the history entry. Otherwise "back" would return to a page that opens another draft.
  const draft = await tabs.newDraft(place, undefined, undefined, { replace: true })
  await movePrompt(prompt, tabPrompt(tabs, draft, scope, draft))
}

/** Copies the prompt before it clears the old one, so that a crash in between doesn't lose the text. */
export async function movePrompt(from: PromptSession, to: PromptSession, beforeMove?: () => void) {
  await Promise.all([from.ready.promise, to.ready.promise])
  if (to.dirty() || !hasPromptContent(from)) return
  beforeMove?.()
  to.update((record) => Object.assign(record, snapshot(from.record)))
  from.update((record) => Object.assign(record, promptStore()))
}

/** A session has a tab even if the window doesn't list it. */
export function selectPromptTab(tabs: readonly WindowTab[], scope: PromptScope, server: string): WindowTab | undefined {
  if ("draftID" in scope) return tabs.find((tab) => tab.type === "draft" && tab.draftID === scope.draftID)
  return scope.id ? { type: "session", server, sessionId: scope.id } : undefined
}

function openRecord(tabs: Tabs, server: ServerScope, scope: PromptScope, platform: Platform): Persisted<PromptRecord> {
  if ("draftID" in scope) {
    const text = ({ prompt, context }: Readonly<PromptRecord>) => promptName(prompt) || contextName(context.items)
    const renew = (record: PromptRecord) => (record.mode = "normal")
    return tabs.draftPrompt(scope.draftID, { initial: promptStore, text, renew, migrate: repairPromptRecord })
  }
  const legacy = server === ServerScope.local ? [legacyKey(scope.dir, "prompt", scope.id, "v2")] : undefined
  const target = sessionPromptTarget(server, scope.dir, scope.id, legacy)
  return persisted({ ...target, migrate: repairPromptRecord }, promptStore(), platform)
}
