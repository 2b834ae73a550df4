import { useParams } from "@solidjs/router"
import { createEffect, createMemo, on } from "solid-js"
import { samePath } from "#common/path-key.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { useConversationPlace } from "#renderer/session/route/classic/redirects.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { legacyNewSessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { tabKey, type WindowTab } from "#renderer/state/tabs/window-tab.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/**
 * Opens the unfinished draft of a directory instead of an empty prompt, because the classic design has no tab for
 * drafts.
 */
export function ResumeBegunDraft() {
  const [params, query, goTo] = [useParams<{ id?: string }>(), useQueryText(), useConversationPlace()]
  const [sdk, server, tabs, prompt] = [useSDK(), useServer(), useTabs(), usePrompt()]
  const isNew = () => !params.id && !query("draftId") && !query("prompt")
  const arrivedAt = createMemo(() => isNew() && tabs.ready() && prompt.ready() && sdk().directory)

  const isBegunIn = (directory: string, tab: WindowTab) =>
    tab.type === "draft" &&
    tab.server === server.key() &&
    samePath(tab.directory, directory) &&
    Boolean(tabs.info[tabKey(tab)]?.title)

  // Checks only on arrival, so that the user can empty the prompt.
  createEffect(
    on(arrivedAt, (directory) => {
      const draft = directory && !prompt.dirty() && tabs.store.findLast((tab) => isBegunIn(directory, tab))
      if (draft && draft.type === "draft") goTo(draft.server, legacyNewSessionHref(draft.directory, draft.draftID))
    })
  )
  return null
}
