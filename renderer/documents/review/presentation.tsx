/*
 * Provides the two parts that put a review on the screen: a floating window, and the place into
 * which the review moves its element on mounting. The window contains such a place, and so does
 * the review's tab, so the same element can pass between them. The window only follows
 * `isFloating()` and reports closing back to the review.
 */
import { onMount } from "solid-js"
import type { ManuscriptReview } from "#renderer/documents/review/review.tsx"
import { FloatingWindow } from "#renderer/kit/popup/window.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** The review's floating window. */
export default function ReviewPresentation(props: { review: ManuscriptReview }) {
  const { t } = useLanguage()
  return (
    <FloatingWindow
      open={props.review.isFloating()}
      onOpenChange={(open) => open || props.review.close()}
      fitContent={!props.review.session.hasReport() || props.review.session.state.compose}
      title={t("quorvel.manuscript.title")}
      closeLabel={t("common.close")}
      moveLabel={t("quorvel.manuscript.move")}
      maximizeLabel={t("quorvel.manuscript.maximize")}
      onMaximize={props.review.maximize}
    >
      <ReviewPlace review={props.review} />
    </FloatingWindow>
  )
}

/** Contains the review's element while this is mounted. */
export const ReviewPlace = (props: { review: ManuscriptReview }) => (
  <div ref={(place) => onMount(() => props.review.moveTo(place))} data-component="manuscript-review-place" />
)
