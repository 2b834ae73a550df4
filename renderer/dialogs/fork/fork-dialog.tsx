// Starts a new conversation from one of the user's earlier messages.

import { createSignal, onCleanup, Show } from "solid-js"
import type { Part } from "#common/message.ts"
import type { Session } from "#common/session.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { type ForkPoint, forkPoints } from "#renderer/dialogs/fork/points.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Dialog } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { LoaderV2 } from "#renderer/kit/display/loader.tsx"
import { findByKey } from "#renderer/kit/list/list-controller.ts"
import { List } from "#renderer/kit/list/list.tsx"
import { snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { normalizeSessionInfo } from "#renderer/sync/read/normalize.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import "./fork-dialog.css"

interface ForkProps {
  sessionID: string
  /** The new session ends before the chosen message, whose parts these are. */
  onForked: (session: Session, parts: readonly Part[]) => void
}

export function DialogFork(props: ForkProps) {
  const [sdk, sync, dialog, report, { t, intl }] = [
    useSDK(),
    useSync(),
    useDialog(),
    useRequestFailure(),
    useLanguage()
  ]
  const [forking, setForking] = createSignal<string>()
  const history = () => sync().session.history
  let isOpen = true
  onCleanup(() => (isOpen = false))

  function points() {
    const { data, session } = sync()
    return forkPoints(data.message[props.sessionID] ?? [], data.part, session.get(props.sessionID)?.revert?.messageID)
  }

  async function fork({ id: messageID }: ForkPoint) {
    if (forking()) return
    const parts = snapshot(sync().data.part[messageID] ?? [])
    setForking(messageID)
    try {
      const session = normalizeSessionInfo(await sdk().api.session.fork({ sessionID: props.sessionID, messageID }))
      if (!isOpen) return
      sync().session.remember(session)
      // At once: a dialog that is still closing would keep the focus from the new session's editor.
      dialog.clear()
      props.onForked(session, parts)
    } catch (error) {
      report(error)
      setForking(undefined)
    }
  }

  // A paper is discussed for weeks: the time of day alone would not tell two messages apart.
  function timeOf({ created }: ForkPoint) {
    const isToday = new Date(created).toDateString() === new Date().toDateString()
    return new Date(created).toLocaleString(intl(), { timeStyle: "short", ...(!isToday && { dateStyle: "short" }) })
  }

  // A list that has changed goes back to its top, so the first of the new rows takes the focus.
  async function loadEarlier({ currentTarget }: { currentTarget: Element }) {
    const [list, known] = [currentTarget.closest('[data-component="list"]'), points().length]
    await history().loadMore(props.sessionID).catch(report)
    const first = points()[known] ?? points().at(-1)
    if (list && first) findByKey(list, first.id)?.focus()
  }

  const Earlier = () => (
    <Button size="compact" variant="ghost-accent" disabled={history().loading(props.sessionID)} onClick={loadEarlier}>
      {t("dialog.fork.earlier")}
    </Button>
  )

  return (
    <Dialog class="qv-fork-dialog" title={t("command.session.fork")} description={t("dialog.fork.description")}>
      <List
        search={{ placeholder: t("common.search.placeholder"), autofocus: true }}
        emptyMessage={points().length === 0 && t("dialog.fork.empty")}
        items={points()}
        key={({ id }) => id}
        filterKeys={["text"]}
        add={history().more(props.sessionID) ? { render: Earlier } : undefined}
        onSelect={fork}
      >
        {(point) => (
          <>
            <span data-slot="fork-text">{point.text}</span>
            <Show when={forking() === point.id} fallback={<time>{timeOf(point)}</time>}>
              <LoaderV2 width={14} height={14} />
            </Show>
          </>
        )}
      </List>
    </Dialog>
  )
}
