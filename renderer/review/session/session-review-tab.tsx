/*
 * Connects the list of changed files to the stored layout of the session. The unfolded files are
 * read from the view and written back to it, and the scroll place is saved there under "review".
 */
import { createEffect, on, splitProps } from "solid-js"
import { SessionReview, type SessionReviewProps } from "#renderer/review/session/review.tsx"
import { createScrollMemory } from "#renderer/review/session/scroll.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

/**
 * Leaves out the props that the tab fills in itself from the layout.
 */
type TabProps = Omit<SessionReviewProps, "open" | "onOpenChange" | "viewportRef" | "onScroll">

/** The review of one session, which remembers its unfolded files and the reader's place. */
export function SessionReviewTab(props: TabProps) {
  const { view } = useSessionLayout()
  const scroll = createScrollMemory(view().scroll("review"), (place) => view().setScroll("review", place))
  const [, rest] = splitProps(props, ["children"])
  createEffect(
    on(
      () => props.focusedFile,
      (file) => file && scroll.goTo(file)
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
