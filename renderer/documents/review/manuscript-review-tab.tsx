/*
 * Shows the review that belongs to this tab, with a toolbar above the place that receives its
 * element. Without such a review nothing renders, and `keyed` builds both anew when a different
 * review takes the tab.
 */
import { Show } from "solid-js"
import { ReviewPlace } from "#renderer/documents/review/presentation.tsx"
import { useManuscriptReviews } from "#renderer/documents/review/registry.tsx"
import { ReviewPageToolbar } from "#renderer/documents/review/toolbar.tsx"

/** A review in a tab of the workbench. */
export default function ManuscriptReviewTab(props: { tab: { id: string } }) {
  const reviews = useManuscriptReviews()
  return (
    <Show when={reviews.findByTab(props.tab.id)} keyed>
      {(review) => (
        <section data-component="manuscript-review-page" aria-label={review.title()}>
          <ReviewPageToolbar review={review} />
          <ReviewPlace review={review} />
        </section>
      )}
    </Show>
  )
}
