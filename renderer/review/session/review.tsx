// All changed files, one below the other, each with its changes where it is unfolded.

import { createEffect, createMemo, For, type JSX, on, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { Accordion } from "#renderer/kit/panel/accordion.tsx"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import type { DiffRecord } from "#renderer/review/diff/record.ts"
import { type DiffStyle, DiffStyleChoice } from "#renderer/review/panel/choice.tsx"
import { inTreeOrder } from "#renderer/review/panel/review-files.ts"
import { hasChangesToShow, ReviewSection } from "#renderer/review/session/section.tsx"
import { sameList } from "#renderer/state/panel/tab-list.ts"
import "./review.css"

export interface SessionReviewProps {
  /** At the start of the head. */
  title: JSX.Element
  /** In the place of the files while there are none. */
  empty: JSX.Element
  diffs: readonly DiffRecord[]
  diffStyle: DiffStyle
  onDiffStyleChange: ((style: DiffStyle) => void) | undefined
  /** The files that are unfolded. */
  open: readonly string[]
  /**
   * Gets the whole new list of unfolded paths, not just the one that changed.
   */
  onOpenChange: (paths: string[]) => void
  onViewFile: (path: string) => void
  /** Is unfolded and brought into view, once. */
  focusedFile: string | undefined
  forgetFocusedFile: () => void
  viewportRef?: (viewport: HTMLElement) => void
  onScroll?: () => void
  /** What an unfolded file shows. */
  children: (path: string) => JSX.Element
}

/**
 * Keeps no folding state of its own: clicks and the focused file only ask for a new list through
 * onOpenChange, and the sections follow props.open.
 */
export function SessionReview(props: SessionReviewProps) {
  // If two diffs name the same file, the later one counts.
  const byPath = createMemo(() => new Map(props.diffs.map((diff) => [diff.file, diff])))
  // While sameList finds the new list equal, the memo keeps the old array, so fresh diffs for the
  // same files neither rebuild the rows nor run the effect below again.
  const paths = createMemo(() => inTreeOrder([...byPath().keys()]), [], { equals: sameList })
  // A path without a diff gets one with no lines, so callers need not handle undefined.
  const changeOf = (path: string) => byPath().get(path) ?? { file: path, additions: 0, deletions: 0 }
  const foldable = () => paths().filter((path) => hasChangesToShow(changeOf(path)))
  // props.open may name files that are not in this list or have nothing to show. These are left
  // out, so they do not count as open for the button that folds all.
  const open = createMemo(() => foldable().filter((path) => props.open.includes(path)))
  // Set only while there are files, because its element stands inside the Show. The effect below
  // returns early when there are none.
  let list!: HTMLDivElement

  createEffect(
    on([() => props.focusedFile, paths], ([path, paths]) => {
      // While there are none they may still be loading.
      if (!path || paths.length === 0) return
      // Forgotten as soon as there are files, even if the wanted one is not among them. Otherwise
      // a later change of the list would scroll the reader away again.
      props.forgetFocusedFile()
      if (!paths.includes(path)) return
      // Adds to props.open, not to open(), so that paths which are not shown at the moment stay in
      // the list.
      if (!props.open.includes(path)) props.onOpenChange([...props.open, path])
      // A path may contain quotes or backslashes, which would break the selector if they were not
      // escaped.
      list.querySelector(`[data-path="${CSS.escape(path)}"]`)?.scrollIntoView({ block: "start" })
    })
  )

  return (
    <div data-component="session-review">
      <header>
        {props.title}
        <Show when={paths().length > 0}>
          <DiffStyleChoice value={props.diffStyle} onChange={props.onDiffStyleChange} />
          <FoldAll isOpen={open().length > 0} onChange={(isOpen) => props.onOpenChange(isOpen ? foldable() : [])} />
        </Show>
      </header>
      <Show when={paths().length > 0} fallback={<div data-slot="session-review-empty">{props.empty}</div>}>
        <ScrollView viewportRef={props.viewportRef} onScroll={() => props.onScroll?.()}>
          <div ref={list} data-slot="session-review-container">
            <Accordion multiple value={open()} onChange={props.onOpenChange}>
              <For each={paths()}>
                {(path) => (
                  <ReviewSection change={changeOf(path)} onViewFile={() => props.onViewFile(path)}>
                    {props.children(path)}
                  </ReviewSection>
                )}
              </For>
            </Accordion>
          </div>
        </ScrollView>
      </Show>
    </div>
  )
}

/**
 * One unfolded file is enough for isOpen. With 1 of 5 open, a click folds that one; only the next
 * click unfolds all that have something to show.
 */
function FoldAll(props: { isOpen: boolean; onChange: (isOpen: boolean) => void }) {
  const { t } = useI18n()
  return (
    <Button
      data-slot="session-review-fold"
      variant="ghost-muted"
      size="compact"
      icon="chevron-grabber-vertical"
      onClick={() => props.onChange(!props.isOpen)}
    >
      {t(props.isOpen ? "ui.sessionReview.collapseAll" : "ui.sessionReview.expandAll")}
    </Button>
  )
}
