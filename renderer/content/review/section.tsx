// One file of the list: a header that expands it, and its changes below.

import { createSignal, type ParentProps, Show } from "solid-js"
import { DiffChanges } from "#renderer/content/diff/changes.tsx"
import { type DiffRecord, expectedDiffHeight } from "#renderer/content/diff/record.ts"
import { mediaKindFromPath } from "#renderer/content/file/media-source.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Folder } from "#renderer/kit/display/folder.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Accordion, StickyAccordionHeader } from "#renderer/kit/panel/accordion.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { WhenNear } from "#renderer/kit/scroll/when-near.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Longer changes are shown only on request, as they would push the other files far down. */
const LARGE_CHANGE_LINES = 1000

/**
 * False for a change without lines, such as 0 additions and 0 deletions, unless the file is an
 * image or audio. It disables the header here, and the list uses it to choose the files that can
 * be expanded, so both agree.
 */
export const hasChangesToShow = (change: DiffRecord) => lineCount(change) > 0 || isMedia(change.file)

/**
 * The path serves twice: as the value by which the accordion opens the item, and as the data-path
 * by which the scrolling code finds it. The children are created late, once a large change has
 * been asked for and the section is near the view. Until then, the expected height holds their
 * place.
 */
export function ReviewSection(props: ParentProps<{ change: DiffRecord; onViewFile: () => void }>) {
  const { t } = useLanguage()
  // Lasts as long as the section, so a large change that was shown once doesn't ask again after
  // collapsing.
  const [isWanted, setWanted] = createSignal(false)
  // 1000 lines are still shown at once, 1001 are not.
  const isLarge = () => lineCount(props.change) > LARGE_CHANGE_LINES
  return (
    <Accordion.Item value={props.change.file} data-path={props.change.file}>
      <StickyAccordionHeader>
        <Accordion.Trigger disabled={!hasChangesToShow(props.change)} title={props.change.file}>
          <FileIcon node={{ path: props.change.file, type: "file" }} />
          <span data-slot="session-review-path">
            <Folder path={props.change.file} />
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
          fallback={<LargeChange lines={lineCount(props.change)} onShow={() => setWanted(true)} />}
        >
          <WhenNear height={expectedDiffHeight(props.change)}>{props.children}</WhenNear>
        </Show>
      </Accordion.Content>
    </Accordion.Item>
  )
}

/**
 * Added and deleted files get a status text, and a deleted one gets no counts. A modified file
 * with 3 additions and 1 deletion shows just its counts, whereas a modified picture shows the
 * text.
 */
function Summary(props: { change: DiffRecord }) {
  const { t } = useLanguage()
  const hasCounts = () => lineCount(props.change) > 0 && !isMedia(props.change.file)
  const statusText = () => {
    if (props.change.status === "added") return t("ui.sessionReview.change.added")
    if (props.change.status === "deleted") return t("ui.sessionReview.change.removed")
    // Also reached without a status, so a file counts as modified unless stated otherwise.
    return hasCounts() ? undefined : t("ui.sessionReview.change.modified")
  }
  return (
    <span data-slot="session-review-summary" data-status={props.change.status}>
      {statusText()}
      <Show when={props.change.status !== "deleted" && hasCounts()}>
        <DiffChanges changes={props.change} />
      </Show>
    </span>
  )
}

/**
 * Takes the place of the changes until the button is clicked, and names both the limit and the
 * actual number of lines.
 */
function LargeChange(props: { lines: number; onShow: () => void }) {
  const { t, intl } = useLanguage()
  const formatCount = (count: number) => count.toLocaleString(intl())
  return (
    <div data-slot="session-review-large">
      <strong>{t("ui.sessionReview.largeDiff.title")}</strong>
      <p>
        {t("ui.sessionReview.largeDiff.meta", {
          limit: formatCount(LARGE_CHANGE_LINES),
          current: formatCount(props.lines)
        })}
      </p>
      <Button size="small" onClick={() => props.onShow()}>
        {t("ui.sessionReview.largeDiff.renderAnyway")}
      </Button>
    </div>
  )
}

/**
 * A replaced line counts twice, as one deletion and one addition: 600 replaced lines give 1200,
 * which is a large change.
 */
const lineCount = ({ additions, deletions }: DiffRecord) => additions + deletions

/** Includes SVG files, although they have lines. */
const isMedia = (path: string) => /image|audio/.test(mediaKindFromPath(path) ?? "")
