// The timeline of one session: a virtual list of its messages.

import {
  createMemo,
  createSignal,
  ErrorBoundary,
  For,
  type JSX,
  onCleanup,
  onMount,
  Show,
  splitProps,
  untrack
} from "solid-js"
import { callMessageOf } from "#common/tool/set-back-id.ts"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { sameItems } from "#renderer/kit/same-items.ts"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { createState, type State } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { ArtifactStage } from "#renderer/timeline/artifact/stage.tsx"
import { RowFailure } from "#renderer/timeline/failure/card.tsx"
import { TimelineHeader } from "#renderer/timeline/header/header.tsx"
import { announceAnswers } from "#renderer/timeline/list/announce-answer.ts"
import { listenToGestures } from "#renderer/timeline/list/gestures.ts"
import { createVirtualRows, type VirtualRows } from "#renderer/timeline/list/virtual.ts"
import type { MessageActions } from "#renderer/timeline/message/user.tsx"
import type { TimelineModel } from "#renderer/timeline/model/model.ts"
import { createTimelineProjection, type TimelineProjection } from "#renderer/timeline/model/projection.ts"
import type { RowKind } from "#renderer/timeline/model/timeline-row-model.ts"
import type { FileAccess } from "#renderer/timeline/part/props.ts"
import { showsFileEdit } from "#renderer/timeline/row/answer.tsx"
import { joinOverwritten } from "#renderer/timeline/row/join-overwritten.ts"
import type { RowScope } from "#renderer/timeline/row/props.ts"
import { SetBackFiles } from "#renderer/timeline/row/set-back.tsx"
import { TimelineRowView } from "#renderer/timeline/row/timeline-row.tsx"
import type { TimelineScroll } from "#renderer/timeline/scroll/timeline-scroll-controller.ts"
import "./timeline.css"

interface MessageTimelineProps extends FileAccess {
  /** Must not change. Use a keyed component to show another session. */
  sessionID: string
  /**
   * Read once when the component is created, like `scroll`, so passing another object later has no
   * effect.
   */
  model: TimelineModel
  scroll: TimelineScroll
  actions?: MessageActions | undefined
  /** Limits the width of the rows and centres them. */
  centered?: boolean | undefined
  /** Shown at the end of the header. */
  tools?: JSX.Element
  /** Which cards the user has opened or closed, by key. Given if it outlasts the timeline. */
  cardsOpen?: State<Record<string, boolean>> | undefined
}

/**
 * Turns the visible messages, the set-back entries and the status into a projection. The virtual
 * rows choose from its keys what to render, and each chosen key gets a row component. The heights
 * that these measure flow back into `rows`, which places the rows again and corrects the scroll
 * offset.
 */
export function MessageTimeline(props: MessageTimelineProps) {
  const [, files] = splitProps(props, ["sessionID", "model", "scroll", "actions", "centered", "tools", "cardsOpen"])
  const sync = useSync()
  const { general } = useSettings()
  const { t } = useLanguage()
  // oxlint-disable-next-line solid/reactivity -- both live as long as the page
  const { model, scroll } = { model: props.model, scroll: props.scroll }
  const status = () => sync().data.session_status[props.sessionID]
  // Reduced to the type, so that a status whose other fields change doesn't rerun what depends on
  // the type alone. A session without a status counts as idle.
  const statusType = createMemo(() => status()?.type ?? "idle")
  const data = createMemo(() => {
    const { part, part_text_accum_delta } = sync().data
    return { part, part_text_accum_delta }
  })
  function shownSetBack() {
    // Those before the first loaded message come with the history.
    const start = model.history.hasMore() ? model.userMessages()[0]?.time.created : undefined
    const shownMessages = new Set(model.visibleMessages().map(({ id }) => id))
    // Suppose that more history can be loaded and the first loaded user message was created at
    // 500. An entry from 400 is left out, and one from 600 stays unless the message of its call is
    // visible. Once all history is loaded, the start falls back to 0 and the entry from 400 can
    // pass too.
    return (sync().data.set_back[props.sessionID] ?? []).filter(
      // What a command has overwritten is on its card, unless its turn was taken back.
      ({ id, time }) => time > (start ?? 0) && !shownMessages.has(callMessageOf(id) ?? "")
    )
  }
  // The filter builds a new array on each run. Comparing the items keeps an unchanged result from
  // rerunning the projection.
  const setBack = createMemo(shownSetBack, [], { equals: sameItems })
  const setBackByUndo = createMemo(() => joinOverwritten(setBack()))
  const projection = createTimelineProjection({
    messages: model.visibleMessages,
    data,
    setBack: setBackByUndo,
    status: statusType,
    showReasoningSummaries: general.showReasoningSummaries,
    inlineComments: general.newLayoutDesigns
  })
  announceAnswers({ projection, status: statusType })
  const rows = createVirtualRows({
    keys: projection.keys,
    // Used only until a row has been measured. A key for which the projection has no row gets the
    // 96 of `AssistantPart`.
    estimateSize: (key) => estimatedSizes[projection.rowByKey().get(key)?.kind ?? "AssistantPart"],
    autoScroll: scroll.autoScroll,
    onResize: scroll.scheduleScrollState
  })
  // Without a state from outside, the opened and closed cards are forgotten together with this
  // timeline.
  const [cardsOpen, updateCardsOpen] = untrack(() => props.cardsOpen) ?? createState<Record<string, boolean>>({})
  // One object serves all rows. Its getter and functions read the current values when called, so
  // it needn't be replaced when props change.
  const scope: RowScope = {
    get sessionID() {
      return props.sessionID
    },
    files,
    status,
    actions: () => props.actions,
    isOpen: (key) => cardsOpen[key],
    setOpen: (key, open) => updateCardsOpen((draft) => (draft[key] = open))
  }

  let container!: HTMLDivElement
  // Needs `container`, so the ref of the inner element must have run before. The scroll controller
  // is attached first, because `rows.mount` positions the rows at once and may already scroll to
  // the bottom through `scroll.autoScroll`.
  function connectElements(root: HTMLElement) {
    // The prefix must match the keys of the projection. For a key that the list doesn't know,
    // `rows.reveal` does nothing.
    const reveal = (userMessageID: string) => rows.reveal(`user-message:${userMessageID}`)
    onCleanup(scroll.attach({ root, content: container, reveal }))
    listenToGestures(root, container, scroll)
    rows.mount(root, container)
  }

  function handleScroll() {
    scroll.autoScroll.handleScroll()
    scroll.scheduleScrollState()
  }

  // `For` tells its items apart by value, and the keys are strings. Although each update replaces
  // the whole map of positions, a row that stays in it keeps its component and its DOM, and only
  // its top, height and index change.
  return (
    <div data-component="message-timeline" data-centered={flag(props.centered)}>
      <ArtifactStage>
        <ScrollView aria-label={t("session.messages.label")} viewportRef={connectElements} onScroll={handleScroll}>
          <div>
            <TimelineHeader sessionID={props.sessionID} tools={props.tools} />
            <div ref={container} data-slot="timeline-rows">
              <For each={[...rows.positions().keys()]}>
                {(key) => <VirtualTimelineRow key={key} rows={rows} projection={projection} scope={scope} />}
              </For>
            </div>
          </div>
        </ScrollView>
      </ArtifactStage>
      <HistoryNotice history={scroll.history} />
      <Show when={scroll.scroll.jump}>
        <div data-slot="timeline-jump">
          <Tooltip value={t("session.messages.jumpToLatest")} placement="top">
            <IconButton
              icon="arrow-down-to-line"
              size="large"
              aria-label={t("session.messages.jumpToLatest")}
              onClick={scroll.resumeScroll}
            />
          </Tooltip>
        </div>
      </Show>
    </div>
  )
}

/** The assumed height of a row until it has been rendered once. */
const estimatedSizes: Record<RowKind, number> = {
  TurnGap: 24,
  CommentStrip: 56,
  UserMessage: 76,
  TurnDivider: 44,
  AssistantPart: 96,
  Thinking: 32,
  DiffSummary: 96,
  Error: 96,
  Retry: 96
}

/**
 * A row at its position in the list. The outer box has the height that the list knows, the inner one the real height.
 */
function VirtualTimelineRow(props: {
  key: string
  rows: VirtualRows
  projection: TimelineProjection
  scope: RowScope
}) {
  const position = createMemo(() => props.rows.positions().get(props.key))
  // A key can lead to a row, to set-back files or to both. Each is looked up and shown on its own
  // condition.
  const row = createMemo(() => props.projection.rowByKey().get(props.key))
  const turn = createMemo(() => props.projection.turn(row()?.userMessageID ?? ""))
  const { general } = useSettings()

  // Diffs are rendered later than their row, so the row keeps its former height until then.
  const [reservedHeight, setReservedHeight] = createSignal(
    untrack(() => {
      // Heights outlive the component, so a row that is scrolled back into view still knows its
      // last one. With 480 measured and a diff to show, it starts at `480px`, while a first
      // rendering reserves nothing.
      const known = position()
      const first = row()
      const rowTurn = turn()
      const wasTall = known?.isMeasured && known.size > estimatedSizes.AssistantPart
      const showsDiff = first && rowTurn && showsFileEdit(first, rowTurn, props.scope, general.editToolPartsExpanded())
      return wasTall && showsDiff ? `${known.size}px` : undefined
    })
  )

  let content!: HTMLDivElement
  onMount(() => props.rows.measure(content))
  // Clears the reserved height before measuring. In the other order, a diff shorter than before
  // could never shrink its row.
  function handleSizeChange() {
    setReservedHeight(undefined)
    props.rows.measure(content)
  }

  // `data-index` belongs on the inner box, because the virtualizer reads it from the element that
  // is measured. The key on the outer box is how a text selection finds its rows. The error
  // boundary lies inside both, so a failing row keeps its place, is measured with its failure card
  // and leaves its neighbours alone.
  return (
    <div data-timeline-key={props.key} style={{ top: `${position()?.top}px`, height: `${position()?.size}px` }}>
      <div ref={content} data-index={position()?.index} style={{ "min-height": reservedHeight() }}>
        <ErrorBoundary fallback={(error, reset) => <RowFailure error={error} onRetry={reset} />}>
          <Show when={turn()}>
            {(turn) => (
              <Show when={row()}>
                {(row) => (
                  <TimelineRowView row={row()} turn={turn()} scope={props.scope} onSizeChange={handleSizeChange} />
                )}
              </Show>
            )}
          </Show>
          <Show when={props.projection.setBackByKey().get(props.key)}>
            {(setBack) => <SetBackFiles setBack={setBack()} scope={props.scope} />}
          </Show>
        </ErrorBoundary>
      </div>
    </div>
  )
}

/** Floats above the rows, which would move if it took up space. */
function HistoryNotice(props: Pick<TimelineScroll, "history">) {
  const { t } = useLanguage()
  // Only loading goes through the delay. A failure shows at once and takes precedence over the
  // loading text. The button merely clears the failure and starts no loading itself.
  const isSlow = createDelayedPending(() => props.history.loading())
  return (
    <Show when={isSlow() || props.history.failed()}>
      <div data-slot="timeline-history">
        <Show
          when={props.history.failed()}
          fallback={<LoadingStatus>{t("session.messages.loadingEarlier")}</LoadingStatus>}
        >
          <span role="alert">{t("session.messages.loadEarlierFailed")}</span>
          <Button size="compact" variant="ghost-accent" onClick={() => props.history.forgetFailure()}>
            {t("common.retry")}
          </Button>
        </Show>
      </div>
    </Show>
  )
}
