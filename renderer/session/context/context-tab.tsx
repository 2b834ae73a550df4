// The tab of the side panel that shows the model's context: token counts, system prompt and raw messages.

import { createEffect, createMemo, createSignal, For, Index, on, onCleanup, Show } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import type { Message, Part } from "#common/records/message.ts"
import { Markdown } from "#renderer/content/markdown/markdown.tsx"
import { checksum } from "#renderer/kit/checksum.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Accordion, StickyAccordionHeader } from "#renderer/kit/panel/accordion.tsx"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { useFileComponent } from "#renderer/platform/file-component.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { estimateSessionContextBreakdown, messagesInContext } from "#renderer/session/context/breakdown.ts"
import { createSessionContextFormatter, useSessionContext } from "#renderer/session/context/metrics.ts"
import { FailureLine } from "#renderer/session/page/failure.tsx"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useSessionExport } from "#renderer/state/session/export.ts"
import { backOffMs } from "#renderer/sync/server/request.ts"
import { useSync } from "#renderer/sync/sync.ts"
import "./context-tab.css"

/**
 * Combines three sources: metrics for the figures, the synced messages and parts for the breakdown
 * and raw JSON, and a loader that fetches earlier pages while the tab is open. As pages arrive,
 * the message list grows and the sections below the figures follow.
 */
export function SessionContextTab() {
  const { params } = useSessionLayout()
  const sync = useSync()
  const { t, intl } = useLanguage()
  const { messages, metrics } = useSessionContext()
  const exportSession = useSessionExport()
  const scroll = useScrollMemory()
  const earlierMessages = useEarlierMessages()
  const format = createMemo(() => createSessionContextFormatter(intl()))
  // The newest user message that carries a system prompt decides. Later user messages without one
  // don't clear it.
  const systemPrompt = () =>
    messages()
      .filter((each) => each.role === "user")
      .findLast((each) => each.system)?.system

  // `on` reads the parts untracked, so that streaming text doesn't repeat the calculation.
  const inputTokens = createMemo(() => metrics()?.inputTokens)
  // metrics() returns a new object on each run, whereas inputTokens notifies only if the number
  // differs. The message count is a trigger too, so that a loaded page of earlier messages renews
  // the estimate.
  const breakdown = createMemo(
    on([inputTokens, systemPrompt, () => messages().length], ([input, systemPrompt]) => {
      // One reading of the parts serves both calls, so the summary cut-off and the byte counts
      // rest on the same data.
      const parts = sync().data.part
      return estimateSessionContextBreakdown({
        messages: messagesInContext(messages(), parts),
        parts,
        input,
        systemPrompt
      })
    })
  )

  // The first item of each pair completes a `context.stats.` text key, so a new figure needs a
  // text in each language. The pairs are new arrays on each call, which is why they are rendered
  // with Index: it keeps the rows by position and updates their contents.
  function figures() {
    const { number, percent, time } = format()
    const last = metrics()
    const session = sync().session.get(params.id ?? "")
    const tokens = last?.tokens
    return [
      ["provider", last?.providerLabel ?? "—"],
      ["model", last?.modelLabel ?? "—"],
      ["limit", number(last?.limit)],
      ["usage", percent(last?.usage)],
      ["totalTokens", number(last?.total)],
      ["inputTokens", number(tokens?.input)],
      ["outputTokens", number(tokens?.output)],
      ["reasoningTokens", number(tokens?.reasoning)],
      ["cacheTokens", `${number(tokens?.cache.read)} / ${number(tokens?.cache.write)}`],
      ["created", time(session?.time.created)],
      ["lastActivity", time(session?.time.updated)]
    ] as const
  }

  // The viewport and its scroll events feed the scroll memory. Raw messages report back through
  // onRendered, because their contents can change the height after the position was first
  // restored.
  return (
    <ScrollView style={{ height: "100%" }} viewportRef={scroll.attach} onScroll={scroll.handleScroll}>
      <div data-component="session-context-tab">
        <dl data-slot="context-figures">
          <Index each={figures()}>
            {(figure) => (
              <div>
                <dt>{t(`context.stats.${figure()[0]}`)}</dt>
                <dd>{figure()[1]}</dd>
              </div>
            )}
          </Index>
        </dl>
        <Show when={earlierMessages.areMissing()}>
          <Show
            when={earlierMessages.hasFailed()}
            fallback={<DelayedLoadingStatus>{t("session.messages.loadingEarlier")}</DelayedLoadingStatus>}
          >
            <FailureLine onRetry={earlierMessages.retry}>{t("context.incomplete")}</FailureLine>
          </Show>
        </Show>
        <Show when={breakdown().length > 0}>
          <section>
            <h3 data-slot="context-title">{t("context.breakdown.title")}</h3>
            <div data-slot="context-bar" aria-hidden="true">
              <For each={breakdown()}>
                {({ key, width }) => <span data-share={key} style={{ width: `${width}%` }} />}
              </For>
            </div>
            <div data-slot="context-legend">
              <For each={breakdown()}>
                {({ key, percent }) => (
                  <span data-share={key}>
                    {t(`context.breakdown.${key}`)} {format().percent(percent)}
                  </span>
                )}
              </For>
            </div>
            <p data-slot="context-note">{t("context.breakdown.note")}</p>
          </section>
        </Show>
        <Show when={systemPrompt()}>
          {(text) => (
            <section>
              <h3 data-slot="context-title">{t("context.systemPrompt.title")}</h3>
              <Markdown text={text()} />
            </section>
          )}
        </Show>
        <section>
          <div data-slot="context-title">
            <h3>{t("context.rawMessages.title")}</h3>
            <Button
              size="compact"
              variant="ghost"
              icon="download"
              onClick={() => params.id && exportSession(params.id)}
            >
              {t("context.export.session")}
            </Button>
          </div>
          <Accordion multiple>
            <For each={messages()}>
              {(message) => (
                <RawMessage
                  message={message}
                  getParts={(id) => sync().data.part[id] ?? []}
                  time={format().time}
                  onRendered={scroll.restoreScroll}
                />
              )}
            </For>
          </Accordion>
        </section>
      </div>
    </ScrollView>
  )
}

/** Loads the whole conversation, page by page. */
function useEarlierMessages() {
  const { params } = useSessionLayout()
  const sync = useSync()
  const [hasFailed, setHasFailed] = createSignal(false)
  const [retries, setRetries] = createSignal(0)
  // True as long as the history has pages left. It controls both the notice in the tab and the
  // loading effect below.
  const areMissing = createMemo(() => sync().session.history.more(params.id ?? ""))

  // Requests one page at a time until none is left or the signal aborts. A failure doesn't end the
  // loop: it waits and asks for the same history again.
  async function loadAll(id: string, signal: AbortSignal) {
    const { history } = sync().session
    let failures = 0
    while (!signal.aborted && history.more(id)) {
      // A rejection is logged and turned into a value here. If it were thrown, it would end the
      // loop and go unhandled, because the caller doesn't await it.
      const isLoaded = await history.loadMore(id).then(() => true, logFailure("load the whole conversation"))
      // The session may have changed during the request. Without this check, the old loop could
      // set the failure notice of the new session.
      if (signal.aborted) return
      // Set before the pause, so the retry button is there while the loop waits. It stays until a
      // page loads or the effect restarts.
      setHasFailed(!isLoaded)
      // Any success starts the back-off afresh. The first failure passes 0 to backOffMs, the
      // second in a row passes 1, and so on.
      if (isLoaded) failures = 0
      else await sleep(backOffMs(failures++), signal)
    }
  }

  // Restarts loading when the session, the sync source, the missing state or the retry counter
  // changes. Cleanup runs before each restart and on disposal, so at most one loop is left
  // unaborted.
  createEffect(
    on([() => params.id, sync, areMissing, retries], ([id]) => {
      setHasFailed(false)
      if (!id || !areMissing()) return
      const closing = new AbortController()
      // Aborting also reaches the sleep of the old loop through its signal.
      onCleanup(() => closing.abort())
      void loadAll(id, closing.signal)
    })
  )

  // Retrying only raises a counter. The effect then aborts the waiting loop and starts another
  // with no failures counted, so the next request goes out without a pause.
  return { areMissing, hasFailed, retry: () => setRetries(retries() + 1) }
}

/**
 * Stores the scroll position of the tab in the session's view and puts it back when the session
 * changes or contents finish rendering. Both directions go through animation frames, and restoring
 * gives way to storing.
 */
function useScrollMemory() {
  const { view, sessionKey } = useSessionLayout()
  let viewport: HTMLElement | undefined
  // Handles of the pending frames. Zero means none, as requestAnimationFrame never returns it.
  let [storeFrame, restoreFrame] = [0, 0]

  function handleScroll() {
    // Scroll events can come many times per frame. While a frame is pending, further events add
    // nothing, and the callback reads the position as it is by then.
    storeFrame ||= requestAnimationFrame(() => {
      storeFrame = 0
      if (viewport) view().setScroll("context", { x: viewport.scrollLeft, y: viewport.scrollTop })
    })
  }

  function restoreScroll() {
    // Several messages may render at once. Each call replaces the pending frame, so they lead to a
    // single scroll.
    cancelAnimationFrame(restoreFrame)
    restoreFrame = requestAnimationFrame(() => {
      // A session with no stored position starts at the top left.
      const { x = 0, y = 0 } = view().scroll("context") ?? {}
      // A pending store means that the user has just scrolled and the stored position is out of
      // date. Going back to it would undo that movement.
      if (!storeFrame) viewport?.scrollTo(x, y)
    })
  }

  // Runs on creation as well as on each change of session, since `on` isn't deferred.
  createEffect(on(sessionKey, restoreScroll))
  // Without this, a frame could still store or restore a position after the tab is gone.
  // Cancelling handle 0 has no effect.
  onCleanup(() => [storeFrame, restoreFrame].forEach(cancelAnimationFrame))
  return { attach: (element: HTMLElement) => (viewport = element), handleScroll, restoreScroll }
}

interface Props {
  message: Message
  /**
   * A function, so that the parts are looked up inside the memo that builds the JSON, which then
   * follows their changes.
   */
  getParts: (messageID: string) => readonly Part[]
  /**
   * Handed down to the file component. The tab uses it to restore its scroll position.
   */
  onRendered: () => void
}

/** A collapsible item with the stored JSON of a message. */
const RawMessage = (props: Props & { time: (ms: number) => string }) => (
  <Accordion.Item value={props.message.id}>
    <StickyAccordionHeader>
      <Accordion.Trigger>
        <b>{props.message.role}</b>
        <code>{props.message.id}</code>
        <time>{props.time(props.message.time.created)}</time>
        <Icon name="chevron-grabber-vertical" size="small" />
      </Accordion.Trigger>
    </StickyAccordionHeader>
    <Accordion.Content>
      <RawMessageContent message={props.message} getParts={props.getParts} onRendered={props.onRendered} />
    </Accordion.Content>
  </Accordion.Item>
)

/**
 * Shows the message and its parts as one indented JSON document in the file component supplied by
 * context.
 */
function RawMessageContent(props: Props) {
  const File = useFileComponent()
  const file = createMemo(() => {
    const { message } = props
    const contents = JSON.stringify({ message, parts: props.getParts(message.id) }, null, 2)
    // The key is derived from the contents, so a message that is still growing gets a new key with
    // each change. The message id stands in if there is no checksum.
    return { name: `${message.role}-${message.id}.json`, contents, cacheKey: checksum(contents) ?? message.id }
  })
  return <File mode="text" file={file()} onRendered={props.onRendered} />
}
