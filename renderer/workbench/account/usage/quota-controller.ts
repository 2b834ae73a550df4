/*
 * Joins the account's balance with the context use of the conversation being composed. The
 * messages and the session's own count come from the sync store, the limit from the selected
 * model, and memos turn both into percentages as either changes. Compaction isn't done here: it is
 * triggered as a registered command.
 */
import { useParams } from "@solidjs/router"
import { createMemo, createSignal } from "solid-js"
import { useCommand } from "#renderer/platform/command/command.ts"
import type { PromptController } from "#renderer/prompt/editor/use-controller.ts"
import { conversationLimit } from "#renderer/session/context/metrics.ts"
import { readConversation } from "#renderer/sync/session/data.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { calculateContextUsage, usedTokens } from "#renderer/workbench/account/usage/figures.ts"
import { useAccountUsage } from "#renderer/workbench/account/usage/usage.ts"

export type Quota = ReturnType<typeof createQuota>

const COMPACT = "session.compact"

export function createQuota(composer: () => PromptController) {
  const usage = useAccountUsage()
  const sync = useSync()
  const params = useParams()
  const command = useCommand()
  const [isOpen, setOpen] = createSignal(false)
  const used = createMemo(() => {
    // The composer's session comes before the id in the route. With neither there is no
    // conversation yet, and the use is 0.
    const id = composer().session.id ?? params["id"]
    return id ? usedTokens(readConversation(sync().data, id).messages, sync().session.get(id)?.tokens) : 0
  })
  const limit = createMemo(() => conversationLimit(composer().model.selection.current()))
  // With an unknown limit there is no ring, because a guess could promise room that doesn't exist.
  const context = createMemo(() => {
    const tokens = limit()
    return tokens === undefined ? undefined : calculateContextUsage(used(), tokens)
  })

  return {
    usage,
    used,
    limit,
    context,
    isOpen,
    setOpen(open: boolean) {
      setOpen(open)
      if (open) usage.refresh()
    },
    // False as well if no such command is registered.
    canCompact: () => command.options.some((option) => option.id === COMPACT && !option.disabled),
    compact() {
      setOpen(false)
      command.trigger(COMPACT)
    }
  }
}
