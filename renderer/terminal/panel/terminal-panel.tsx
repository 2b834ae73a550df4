// Shows the workspace's terminals as tabs above the active one. Mounted only while the panel is open.

import "#renderer/kit/scroll/fade.css"
import "./terminal-panel.css"
import {
  createEffect,
  createMemo,
  createSignal,
  For,
  lazy,
  Match,
  on,
  onCleanup,
  onMount,
  Show,
  Switch
} from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import { keepSelectedInView } from "#renderer/kit/scroll/selected-tab.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import type { TerminalList } from "#renderer/terminal/list/terminal-list.ts"
import { terminalTabLabel } from "#renderer/terminal/list/title.ts"
import { TerminalTab } from "#renderer/terminal/panel/terminal-tab.tsx"
import { useTerminal } from "#renderer/terminal/terminal.ts"
import { TerminalFailure } from "#renderer/terminal/view/failure.tsx"
import { Terminal } from "#renderer/terminal/view/terminal.tsx"

const TabSorting = lazy(() => import("#renderer/kit/panel/tab-sorting.tsx"))

/**
 * Keys the panel on the list object: when `useTerminal` yields another list, the tabs and the view
 * of the old one are disposed and built again. Until the new list is ready, remembered labels
 * stand in as plain text.
 */
export default function TerminalPanel() {
  const panel = createTerminalPanel()
  const { t } = useLanguage()
  return (
    <section data-component="terminal-panel" aria-label={t("terminal.title")}>
      <Show when={panel.list()} keyed>
        {(list) => (
          <PanelTabs value={list.active() ?? ""} activationMode="manual">
            <header data-slot="terminal-head">
              <Show
                when={list.ready()}
                fallback={<For each={panel.rememberedLabels()}>{(label) => <span>{label}</span>}</For>}
              >
                <TabStrip list={list} />
              </Show>
              <CommandButton command="terminal.new" icon="plus" label={t("command.terminal.new")} />
              <CommandButton command="terminal.toggle" icon="close" label={t("terminal.hide")} />
            </header>
            <Body list={list} />
          </PanelTabs>
        )}
      </Show>
    </section>
  )
}

/**
 * Once the pointer has entered, the signal stays true, so the sorting remains mounted as long as
 * the strip does.
 */
function TabStrip(props: { list: TerminalList }) {
  // The drag library is large, so it is loaded when a pointer first enters the tabs.
  const [hasPointerEntered, setPointerEntered] = createSignal(false)
  // Assigned by `ref` while the JSX below is created, so `onMount` and later callbacks can read
  // it, but not this function's body.
  let strip!: HTMLDivElement
  // Relies on the `data-terminal` attribute that `TerminalTab` sets. The id is escaped, as a quote
  // in it would break the selector.
  const slotOf = (id: string) => strip.querySelector(`[data-terminal="${CSS.escape(id)}"]`) ?? undefined
  onMount(() => keepSelectedInView(strip, () => props.list.active() ?? ""))
  return (
    <>
      <PanelTabs.List ref={strip} data-fade-ends="" onPointerEnter={() => setPointerEntered(true)}>
        <For each={props.list.all()}>{(entry) => <TerminalTab list={props.list} entry={entry} />}</For>
      </PanelTabs.List>
      <Show when={hasPointerEntered()}>
        <TabSorting
          keys={props.list.all().map(({ id }) => id)}
          list={strip}
          slotOf={slotOf}
          onDrag={(dragged) => dragged === undefined && props.list.requestFocus()}
          onMove={props.list.move}
        />
      </Show>
    </>
  )
}

/**
 * The order of the matches is their priority: a terminal that exists hides the loading status and
 * an earlier start failure, and a slow retry hides the failure it follows.
 */
function Body(props: { list: TerminalList }) {
  const { t } = useLanguage()
  // An active id without an entry gives undefined, so no view is built for it. The memo yields the
  // id and not the entry, so a renamed terminal keeps its view: the keyed match sees the same
  // string.
  const shownID = createMemo(() => props.list.all().find(({ id }) => id === props.list.active())?.id)
  const takesLong = createDelayedPending(() => !props.list.ready() || props.list.isStarting())
  return (
    <Switch>
      <Match when={shownID()} keyed>
        {(id) => <Terminal list={props.list} id={id} />}
      </Match>
      <Match when={takesLong()}>
        <LoadingStatus>{t("terminal.loading")}</LoadingStatus>
      </Match>
      <Match when={props.list.startFailure()}>
        <TerminalFailure onRetry={() => void props.list.new({ focus: true })}>
          {t("terminal.startFailed", { reason: formatServerError(props.list.startFailure(), t) })}
        </TerminalFailure>
      </Match>
    </Switch>
  )
}

/**
 * Triggers the command by its id, so that a click runs the same handler as the key in the tooltip.
 */
function CommandButton(props: { command: string; icon: IconName; label: string }) {
  const command = useCommand()
  return (
    <TooltipKeybind placement="bottom" title={props.label} keybind={command.keybind(props.command)}>
      <IconButton
        variant="ghost-muted"
        icon={props.icon}
        aria-label={props.label}
        onClick={() => command.trigger(props.command)}
      />
    </TooltipKeybind>
  )
}

/** Labels of the tabs by workspace, shown while a list loads. */
const shownLabels = new Map<string, string[]>()

/** Starts a terminal if the opened panel has none, and closes the panel after the last one. */
function createTerminalPanel() {
  const list = useTerminal()
  const { view, workspaceKey } = useSessionLayout()
  const { t } = useLanguage()

  // A list that is still loading doesn't count as empty.
  const count = createMemo<number | undefined>((before) => (list().ready() ? list().all().length : before))
  // `on` tracks the count alone. After a failed start it is still 0, so the end of `isStarting`
  // doesn't set off another attempt.
  createEffect(
    on(count, (now, before) => {
      if (now !== 0) return
      // A count that goes from 1 to 0 closes the panel. From undefined to 0, the panel was opened
      // empty and starts a terminal, unless one is on its way: the `terminal.new` command calls
      // `new` before it opens the panel.
      if (before) view().terminal.close()
      else if (!list().isStarting()) void list().new()
    })
  )

  // Kept in the module's map, as the panel's own state is gone once it closes. A list that is
  // still loading writes nothing, so it can't replace the remembered labels.
  createEffect(() => {
    const { ready, all } = list()
    const labels = all().map((entry) => terminalTabLabel(entry, t))
    if (ready()) shownLabels.set(workspaceKey(), labels)
  })
  // Withdraws a focus request that is still pending when the panel goes away.
  onCleanup(() => list().cancelFocus())

  return { list, rememberedLabels: () => shownLabels.get(workspaceKey()) ?? [] }
}
