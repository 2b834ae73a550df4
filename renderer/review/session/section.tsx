// One file of the list: its head, which folds it, and under that its changes.

import { createSignal, onCleanup, onMount, type ParentProps, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { FileIcon } from "#renderer/kit/icon/file/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { Accordion, StickyAccordionHeader } from "#renderer/kit/panel/accordion.tsx"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"
import { DiffChanges } from "#renderer/review/diff/changes.tsx"
import type { DiffRecord } from "#renderer/review/diff/record.ts"
import { mediaKindFromPath } from "#renderer/review/file/media/source.ts"

/** A longer change would bury the files below it, so it waits until it is asked for. */
const LARGE_CHANGE_LINES = 1000
/**
 * In CSS pixels, to estimate the height of changes that have not been made yet.
 */
const LINE_HEIGHT = 24
const MAX_PLACEHOLDER_LINES = 40

/**
 * A media file may have no counted lines and still has something to show. Where this is false the
 * head cannot be unfolded, and the list leaves the file out of its unfolded ones.
 */
export const hasChangesToShow = (change: DiffRecord) => lineCount(change) > 0 || isMedia(change.file)

/**
 * The children pass two gates before they are made: a large change has to be asked for, and then
 * the place has to come near the visible part. Solid reads props.children only when the inner Show
 * needs it, so a folded or distant file costs little.
 */
export function ReviewSection(props: ParentProps<{ change: DiffRecord; onViewFile: () => void }>) {
  const { t } = useI18n()
  // Never set back, and held here rather than in the content, so a large change that was asked for
  // once is not held back again in this section.
  const [isWanted, want] = createSignal(false)
  // Exactly 1000 lines are still shown directly; 1001 are not.
  const isLarge = () => lineCount(props.change) > LARGE_CHANGE_LINES
  return (
    <Accordion.Item value={props.change.file} data-path={props.change.file}>
      <StickyAccordionHeader>
        <Accordion.Trigger disabled={!hasChangesToShow(props.change)} title={props.change.file}>
          <FileIcon node={{ path: props.change.file, type: "file" }} />
          <span data-slot="session-review-path">
            <bdi dir="ltr">{getDirectory(props.change.file)}</bdi>
            <b>{getFilename(props.change.file)}</b>
          </span>
          <Summary change={props.change} />
          <Show when={hasChangesToShow(props.change)}>
            <Icon name="chevron-down" size="small" />
          </Show>
        </Accordion.Trigger>
        <Show when={props.change.status !== "deleted"}>
          <ToolButton icon="open-file" label={t("ui.sessionReview.openFile")} onClick={() => props.onViewFile()} />
        </Show>
      </StickyAccordionHeader>
      <Accordion.Content data-slot="session-review-accordion-content">
        <Show
          when={isWanted() || !isLarge()}
          fallback={<LargeChange lines={lineCount(props.change)} onShow={() => want(true)} />}
        >
          <WhenNear lines={lineCount(props.change)}>{props.children}</WhenNear>
        </Show>
      </Accordion.Content>
    </Accordion.Item>
  )
}

/**
 * A deleted file shows only its word, an added text file its word and its counts, a modified text
 * file only its counts. Media files show a word but no counts, since lines say little about a
 * picture or a sound.
 */
function Summary(props: { change: DiffRecord }) {
  const { t } = useI18n()
  const word = () => {
    if (props.change.status === "added") return t("ui.sessionReview.change.added")
    if (props.change.status === "deleted") return t("ui.sessionReview.change.removed")
    return isMedia(props.change.file) ? t("ui.sessionReview.change.modified") : undefined
  }
  return (
    <span data-slot="session-review-summary" data-status={props.change.status}>
      {word()}
      <Show when={props.change.status !== "deleted" && !isMedia(props.change.file)}>
        <DiffChanges changes={props.change} />
      </Show>
    </span>
  )
}

/**
 * Both numbers are grouped as the reader's language does it, such as 1,000 in English.
 */
function LargeChange(props: { lines: number; onShow: () => void }) {
  const { t, locale } = useI18n()
  const grouped = (count: number) => count.toLocaleString(locale())
  return (
    <div data-slot="session-review-large">
      <strong>{t("ui.sessionReview.largeDiff.title")}</strong>
      <p>
        {t("ui.sessionReview.largeDiff.meta", { limit: grouped(LARGE_CHANGE_LINES), current: grouped(props.lines) })}
      </p>
      <Button size="small" onClick={() => props.onShow()}>
        {t("ui.sessionReview.largeDiff.renderAnyway")}
      </Button>
    </div>
  )
}

/** Makes its children once they are less than a screen away, and keeps them. */
function WhenNear(props: ParentProps<{ lines: number }>) {
  // Goes only from false to true. Going back would throw away the children and change the height
  // of the list under the reader.
  const [isNear, setNear] = createSignal(false)
  let placeholder!: HTMLDivElement
  onMount(() => {
    // The margin widens only the root's own box, so the root has to be the element that scrolls
    // the list. Without one, null stands for the browser's viewport. The search for it needs the
    // placeholder in the page, hence onMount.
    const approach = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setNear(true),
      {
        root: scrollParent(placeholder) ?? null,
        rootMargin: "100% 0px"
      }
    )
    approach.observe(placeholder)
    onCleanup(() => approach.disconnect())
  })
  // The placeholder takes roughly the height to come, so that files further down do not all count
  // as near at once. 10 lines give 240px; 500 lines are capped at 40 and give 960px.
  return (
    <Show
      when={isNear()}
      fallback={
        <div ref={placeholder} style={{ height: `${Math.min(props.lines, MAX_PLACEHOLDER_LINES) * LINE_HEIGHT}px` }} />
      }
    >
      {props.children}
    </Show>
  )
}

/**
 * Additions and deletions both count, so 3 added and 2 deleted lines make 5.
 */
const lineCount = ({ additions, deletions }: DiffRecord) => additions + deletions

/** A drawing has lines too. */
const isMedia = (path: string) => /image|audio/.test(mediaKindFromPath(path) ?? "")
