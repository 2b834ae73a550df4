// The docks that list queued follow-up messages and reverted messages.

import { createEffect, createMemo, createSignal, Index, type JSX, on, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { DockTray } from "#renderer/kit/panel/dock-shell.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { DockItem, FollowupDock, RevertDock } from "#renderer/session/composer/region-controller.ts"
import { onFirstClick } from "#renderer/session/dock/dock-frame.tsx"
import { FoldHeader } from "#renderer/session/dock/fold.tsx"
import "./messages.css"

/**
 * Starts expanded, unlike the dock for reverted messages. While collapsed, the header shows the
 * text of the first queued item as a preview, or nothing if the queue is empty.
 */
export function SessionFollowupDock(props: FollowupDock) {
  const { t, plural } = useLanguage()
  const [collapsed, setCollapsed] = createSignal(false)
  // The buttons of all rows are disabled while one message is being sent. Send and edit also
  // ignore the second click of a double click: when the first row leaves the list, its button
  // belongs to the message that was second, which would otherwise be sent or edited too.
  return (
    <DockTray attach="bottom" data-component="session-followup-dock">
      <FoldHeader
        label={t(collapsed() ? "session.followupDock.expand" : "session.followupDock.collapse")}
        collapsed={collapsed()}
        onToggle={() => setCollapsed(!collapsed())}
      >
        <Icon name="queued" />
        {plural("session.followupDock.summary", props.items.length)}
        <Show when={props.paused}>
          <span data-slot="dock-note">{t("session.followupDock.paused")}</span>
        </Show>
        <span data-slot="dock-preview">{collapsed() && props.items[0]?.text}</span>
      </FoldHeader>
      <Show when={!collapsed()}>
        <Items items={props.items}>
          {(item) => (
            <>
              <Show when={props.failed === item().id}>
                <span data-slot="dock-failure">{t("session.followupDock.failed")}</span>
              </Show>
              <Button size="compact" disabled={props.sending} onClick={onFirstClick(() => props.onSend(item().id))}>
                {t("session.followupDock.sendNow")}
              </Button>
              <Button
                size="compact"
                variant="ghost"
                disabled={props.sending}
                onClick={onFirstClick(() => props.onEdit(item().id))}
              >
                {t("session.followupDock.edit")}
              </Button>
            </>
          )}
        </Items>
      </Show>
    </DockTray>
  )
}

/**
 * The warning stands outside the collapsible list, so it stays visible even if the user collapses
 * the dock.
 */
export function SessionRevertDock(props: RevertDock) {
  const { t, plural } = useLanguage()
  // Just the initial value: the effect below also runs once at the start and expands the dock if a
  // warning is already set.
  const [collapsed, setCollapsed] = createSignal(true)
  // Stands for the list by its length and first ID, so a new array with the same key doesn't undo
  // what the user has toggled. When the first of three messages leaves, "3 a" becomes "2 b" and
  // the effect runs again: it collapses the dock without a warning and expands it with one.
  const listKey = createMemo(() => `${props.items.length} ${props.items[0]?.id}`)
  // A memo, so that the dock isn't collapsed again when the same warning is set once more.
  const warning = createMemo(() => props.warning)
  // Expands the dock if there is a warning, whose text refers to the list.
  createEffect(on([listKey, warning], ([, warning]) => setCollapsed(!warning)))
  // Restoring is blocked both by the parent's `disabled` and while another restore is running.
  return (
    <DockTray data-component="session-revert-dock">
      <FoldHeader
        label={t(collapsed() ? "session.revertDock.expand" : "session.revertDock.collapse")}
        collapsed={collapsed()}
        onToggle={() => setCollapsed(!collapsed())}
      >
        <Icon name="reset" />
        <div data-slot="dock-summary">
          {plural("session.revertDock.summary", props.items.length)}
          <span data-slot="dock-preview">{collapsed() && props.items[0]?.text}</span>
          <span data-slot="dock-note">{t("session.revertDock.final")}</span>
        </div>
      </FoldHeader>
      <Show when={props.warning}>
        <div data-slot="dock-warning" role="alert">
          <Icon name="warning" />
          <b>{t("session.revert.warning")}</b>
          <p>{props.warning}</p>
        </div>
      </Show>
      <Show when={!collapsed()}>
        <Items items={props.items}>
          {(item) => (
            <Button
              size="compact"
              disabled={props.disabled || props.restoring}
              onClick={() => props.onRestore(item().id)}
            >
              {t("session.revertDock.restore")}
            </Button>
          )}
        </Items>
      </Show>
    </DockTray>
  )
}

/**
 * `Index` ties a row to its position and not to its message. When the list shifts, the row's
 * elements stay and `item` returns the new message, so the children get the accessor and must call
 * it at the time of the click. A value read once would keep the ID of the earlier message.
 */
const Items = (props: { items: readonly DockItem[]; children: (item: () => DockItem) => JSX.Element }) => (
  <ul data-slot="dock-items">
    <Index each={props.items}>
      {(item) => (
        <li>
          <span data-slot="dock-item-text" title={item().text}>
            {item().text}
          </span>
          {props.children(item)}
        </li>
      )}
    </Index>
  </ul>
)
