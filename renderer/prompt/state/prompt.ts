// The prompt of the session or draft that the page shows, and access to all others.

import { useParams, useSearchParams } from "@solidjs/router"
import { createMemo, createRoot, getOwner, onCleanup } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import type { Ready } from "#renderer/platform/storage/persisted.ts"
import type { Prompt } from "#renderer/prompt/state/parts.ts"
import {
  createPromptSession,
  type PromptScope,
  type PromptSession,
  selectPromptTab,
  tabPrompt
} from "#renderer/prompt/state/prompt-session.ts"
import { createScopedCache } from "#renderer/state/scoped-cache.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Limits only the prompts in the cache below; those that belong to a tab don't count.
 */
const MAX_PROMPT_SESSIONS = 20

/**
 * The members taken from PromptSession follow the page. A scope makes a call reach another prompt
 * instead, and the result of capture stays with the same prompt even if the page moves on, which
 * suits work that ends later.
 */
interface PromptContext extends PromptSession {
  capture: (scope?: PromptScope) => PromptSession
  set: (prompt: Prompt, cursor?: number, scope?: PromptScope) => void
  reset: (scope?: PromptScope) => void
}

export const { provider: PromptProvider, use: usePrompt } = createSimpleContext({
  name: "Prompt",
  init: createPrompt,
  gate: false
})

/** Returns the id of the draft that the page shows. */
export function useDraftID() {
  // A repeated parameter arrives as an array, so it counts as no draft, as does an empty one.
  const [search] = useSearchParams()
  return () => (typeof search["draftId"] === "string" && search["draftId"]) || undefined
}

function createPrompt(): PromptContext {
  const sdk = useSDK()
  const params = useParams<{ id?: string }>()
  const draftID = useDraftID()
  const load = usePromptSessions()
  // A draft in the address wins over the session in the route. With neither, the scope has only
  // the directory, and its id is undefined.
  const current = createMemo(() => {
    const draft = draftID()
    return load(draft ? { draftID: draft } : { dir: base64Encode(sdk().directory), id: params.id })
  })
  const capture = (scope?: PromptScope) => (scope ? load(scope) : current())
  // oxlint-disable-next-line solid/reactivity -- the accessor is handed on, not read
  const ready = Object.defineProperty(() => current().ready(), "promise", {
    // A getter, because the promise has to be that of the prompt shown at the time of reading. A
    // plain property would keep the first prompt's promise after a change of session.
    get: () => current().ready.promise
  }) as Ready

  return {
    ready,
    capture,
    // Also a getter, so that the record isn't fixed when the context is created.
    get record() {
      return current().record
    },
    update: (change) => current().update(change),
    current: () => current().current(),
    cursor: () => current().cursor(),
    dirty: () => current().dirty(),
    mode: () => current().mode(),
    setMode: (mode) => current().setMode(mode),
    set: (prompt, cursor, scope) => capture(scope).set(prompt, cursor),
    reset: (scope) => capture(scope).reset(),
    model: { current: () => current().model.current(), set: (model) => current().model.set(model) },
    context: {
      items: () => current().context.items(),
      add: (item) => current().context.add(item),
      remove: (key) => current().context.remove(key),
      removeComment: (path, id) => current().context.removeComment(path, id),
      updateComment: (path, id, patch) => current().context.updateComment(path, id, patch),
      replaceComments: (items) => current().context.replaceComments(items)
    }
  }
}

/** A prompt is kept with its tab. Of prompts without a tab, the most recently used ones stay in memory. */
function usePromptSessions() {
  const server = useServerSDK()
  const tabs = useTabs()
  const settings = useSettings()
  // Entries are created later, possibly where no owner is active, so the owner is kept here to
  // give them access to the contexts. Each has its own root, so it outlives the computation that
  // first asked for it.
  const owner = getOwner()
  const cache = createScopedCache(
    (key) =>
      createRoot(
        (dispose) => ({ session: createPromptSession(tabs, server().scope, JSON.parse(key)[1]), dispose }),
        owner
      ),
    { maxEntries: MAX_PROMPT_SESSIONS, dispose: (entry) => entry.dispose() }
  )
  // Roots aren't disposed along with the owner they were given, so the cache has to be cleared
  // explicitly.
  onCleanup(cache.clear)

  return (scope: PromptScope) => {
    // This is false without the new layout, and then even a prompt with an open tab comes from the
    // cache.
    const tab =
      settings.general.newLayoutDesigns() && selectPromptTab(tabs.store, scope, ServerConnection.key(server().server))
    if (tab) return tabPrompt(tabs, tab, server().scope, scope)
    // The list of names fixes their order and leaves out all others, so { id, dir } and { dir, id
    // } share an entry. A new field of the scope must be added to it, or prompts that differ only
    // there would be mixed up.
    return cache.get(JSON.stringify([server().scope, scope], ["draftID", "dir", "id"])).session
  }
}
