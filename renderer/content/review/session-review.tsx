// Lists all changed files below each other, each with its changes if it is expanded.

import "./session-review.css"
import { createEffect, createMemo, For, type JSX, on, Show, splitProps } from "solid-js"
import type { DiffRecord } from "#renderer/content/diff/record.ts"
import { type DiffStyle, DiffStyleChoice } from "#renderer/content/review/panel/choice.tsx"
import { sortInTreeOrder } from "#renderer/content/review/panel/review-files.ts"
import { createScrollMemory } from "#renderer/content/review/scroll.ts"
import { hasChangesToShow, ReviewSection } from "#renderer/content/review/section.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Accordion } from "#renderer/kit/panel/accordion.tsx"
import { sameItems } from "#renderer/kit/same-items.ts"
import { ScrollView } from "#renderer/kit/scroll/scroll-view.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSessionLayout } from "#renderer/state/route/session.ts"

interface SessionReviewProps {
  /** Shown at the start of the header. */
  title: JSX.Element
  /** Shown instead of the files if there are none. */
  empty: JSX.Element
  diffs: readonly DiffRecord[]
  diffStyle: DiffStyle
  onDiffStyleChange: ((style: DiffStyle) => void) | undefined
  /** The expanded files. */
  open: readonly string[]
  /**
   * Receives the complete new list of expanded files, not just the one that changed.
   */
  onOpenChange: (paths: string[]) => void
  onViewFile: (path: string) => void
  /** Expanded and scrolled into view once. */
  focusedFile: string | undefined
  forgetFocusedFile: () => void
  viewportRef?: (viewport: HTMLElement) => void
  onScroll?: () => void
  /** Renders the changes of an expanded file. */
  children: (path: string) => JSX.Element
}

/**
 * Which files are expanded or focused is up to the caller. This component works out what can be
 * shown of that, and asks for changes through the callbacks.
 */
export function SessionReview(props: SessionReviewProps) {
  // If two diffs name the same file, the later one wins and the file is listed once.
  const byPath = createMemo(() => new Map(props.diffs.map((diff) => [diff.file, diff])))
  // While the paths stay the same, the old array is kept, so new line counts alone don't rerun the
  // effect below.
  const paths = createMemo(() => sortInTreeOrder([...byPath().keys()]), [], { equals: sameItems })
  // A path without a diff gets zero counts, so that a section can still read its change while its
  // file is leaving the list.
  const changeOf = (path: string) => byPath().get(path) ?? { file: path, additions: 0, deletions: 0 }
  const expandablePaths = () => paths().filter((path) => hasChangesToShow(changeOf(path)))
  // The caller's list may name files that are gone or have nothing to show. They are left out
  // here, so they don't make the fold button offer to collapse.
  const openPaths = createMemo(() => expandablePaths().filter((path) => props.open.includes(path)))
  // Assigned only while there are files, as the element is inside the Show. The effect below uses
  // it only after ruling out an empty list.
  let list!: HTMLDivElement

  // Runs when the focused file or the paths change, so a request that comes before the files is
  // carried out once they arrive. As the body is untracked, expanding a file does not run it
  // again.
  createEffect(
    on([() => props.focusedFile, paths], ([path, paths]) => {
      // An empty list may still be loading.
      if (!path || paths.length === 0) return
      // Comes before the next check, so that a request for an unlisted file is dropped too,
      // instead of moving the view when that file appears later.
      props.forgetFocusedFile()
      if (!paths.includes(path)) return
      // Adds to the caller's list, not to the filtered one, so the entries that are not displayed
      // are kept.
      if (!props.open.includes(path)) props.onOpenChange([...props.open, path])
      list.querySelector(`[data-path="${CSS.escape(path)}"]`)?.scrollIntoView({ block: "start" })
    })
  )

  return (
    <div data-component="session-review">
      <header>
        {props.title}
        <Show when={paths().length > 0}>
          <DiffStyleChoice value={props.diffStyle} onChange={props.onDiffStyleChange} />
          <FoldAll
            isOpen={openPaths().length > 0}
            onChange={(isOpen) => props.onOpenChange(isOpen ? expandablePaths() : [])}
          />
        </Show>
      </header>
      <Show when={paths().length > 0} fallback={<div data-slot="session-review-empty">{props.empty}</div>}>
        <ScrollView viewportRef={props.viewportRef} onScroll={() => props.onScroll?.()}>
          <div ref={list} data-slot="session-review-container">
            <Accordion multiple value={openPaths()} onChange={props.onOpenChange}>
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
 * The omitted props are those that the tab fills in itself, from the session's layout and the
 * scroll memory.
 */
type TabProps = Omit<SessionReviewProps, "open" | "onOpenChange" | "viewportRef" | "onScroll">

/** The review of one session. It remembers the expanded files and the reader's place. */
export function SessionReviewTab(props: TabProps) {
  const { view } = useSessionLayout()
  // The saved place is read once, at creation, while each save looks up the view again.
  const scroll = createScrollMemory(view().scroll("review"), (place) => view().setScroll("review", place))
  // Keeps the remaining props reactive, which destructuring them would not.
  const [, rest] = splitProps(props, ["children"])
  // Works together with the effect in the list, which expands the file. This one holds its top in
  // place while the sections above still grow. Once the request is forgotten, the file is
  // undefined and nothing happens.
  createEffect(
    on(
      () => props.focusedFile,
      (file) => file && scroll.scrollToFile(file)
    )
  )
  return (
    <SessionReview
      {...rest}
      open={view().review.open()}
      onOpenChange={view().review.setOpen}
      viewportRef={scroll.attach}
      onScroll={scroll.handleScroll}
    >
      {props.children}
    </SessionReview>
  )
}

/**
 * One expanded file is enough for isOpen, so with 1 of 40 open, the first click collapses it and
 * the second expands all.
 */
function FoldAll(props: { isOpen: boolean; onChange: (isOpen: boolean) => void }) {
  const { t } = useLanguage()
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
