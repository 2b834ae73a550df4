// When the open panel starts a terminal, and when it closes by itself.

import { createEffect, createMemo, on, onCleanup } from "solid-js"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { terminalTabLabel } from "#renderer/terminal/list/title.ts"
import { useTerminal } from "#renderer/terminal/terminal.ts"

/** By workspace. They stand in for the tabs while a list loads. */
const shownLabels = new Map<string, string[]>()

export function createTerminalPanel() {
  const [list, { view, workspaceKey }, { t }] = [useTerminal(), useSessionLayout(), useLanguage()]

  // A list that is still loading is not an empty one.
  const count = createMemo<number | undefined>((before) => (list().ready() ? list().all().length : before))
  createEffect(
    on(count, (now, before) => {
      if (now !== 0) return
      if (before) view().terminal.close()
      else if (!list().isStarting()) void list().new()
    })
  )

  createEffect(() => {
    const { ready, all } = list()
    const labels = all().map((entry) => terminalTabLabel(entry, t))
    if (ready()) shownLabels.set(workspaceKey(), labels)
  })
  onCleanup(() => list().cancelFocus())

  return { list, rememberedLabels: () => shownLabels.get(workspaceKey()) ?? [] }
}
