// Starts a new conversation from one of the user's earlier messages.

import "./fork-dialog.css"
import { createSignal, onCleanup, Show } from "solid-js"
import { typedText } from "#common/phrases/interjection.ts"
import type { Message, Part } from "#common/records/message.ts"
import type { Session } from "#common/records/session.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Dialog } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { findByKey } from "#renderer/kit/list/list-controller.ts"
import { List } from "#renderer/kit/list/list.tsx"
import { snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

interface ForkProps {
  sessionID: string
  /** Called with the parts of the chosen message, before which the new session ends. */
  onForked: (session: Session, parts: readonly Part[]) => void
}

export function DialogFork(props: ForkProps) {
  const sdk = useSDK()
  const sync = useSync()
  const dialog = useDialog()
  const report = useRequestFailure()
  const { t, intl } = useLanguage()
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
    setForking(messageID)
    try {
      const parts = snapshot(await history().partsWithFiles(props.sessionID, messageID))
      const session = await sdk().api.session.fork({ sessionID: props.sessionID, messageID })
      if (!isOpen) return
      sync().session.remember(session)
      // Closed at once, as a fading dialog would keep the focus from the new session's editor.
      dialog.clear()
      props.onForked(session, parts)
    } catch (error) {
      report(error)
      setForking(undefined)
    }
  }

  // A conversation may last for weeks, so the time of day alone doesn't identify a message.
  function timeOf({ created }: ForkPoint) {
    const isToday = new Date(created).toDateString() === new Date().toDateString()
    return new Date(created).toLocaleString(intl(), { timeStyle: "short", ...(!isToday && { dateStyle: "short" }) })
  }

  // A changed list scrolls back to its top, so the first of the new rows is focused.
  async function loadEarlier({ currentTarget }: { currentTarget: Element }) {
    const list = currentTarget.closest('[data-component="list"]')
    const previousCount = points().length
    await history().loadMore(props.sessionID).catch(report)
    const firstNew = points()[previousCount] ?? points().at(-1)
    if (list && firstNew) findByKey(list, firstNew.id)?.focus()
  }

  const EarlierButton = () => (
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
        add={history().more(props.sessionID) ? { render: EarlierButton } : undefined}
        onSelect={fork}
      >
        {(point) => (
          <>
            <span data-slot="fork-text">{point.text}</span>
            <Show when={forking() === point.id} fallback={<time>{timeOf(point)}</time>}>
              <Loader width={14} height={14} />
            </Show>
          </>
        )}
      </List>
    </Dialog>
  )
}

interface ForkPoint {
  /** Id of the message. */
  id: string
  text: string
  created: number
}

const MAX_TEXT_LENGTH = 200

/** Returns the messages that the user has written and not reverted, the latest first. */
function forkPoints(
  messages: readonly Message[],
  parts: Readonly<Record<string, readonly Part[] | undefined>>,
  revertedFrom: string | undefined
): ForkPoint[] {
  const end = messages.findIndex(({ id }) => id === revertedFrom)
  return messages
    .slice(0, end < 0 ? undefined : end)
    .flatMap(({ id, role, time }) => {
      const text = role === "user" ? typedText(parts[id] ?? []) : undefined
      return text === undefined ? [] : { id, text: oneLine(text), created: time.created }
    })
    .reverse()
}

const oneLine = (text: string) => text.replace(/\r?\n/g, " ").slice(0, MAX_TEXT_LENGTH).toWellFormed()
