// The manuscript reviews of this window: one per document, even if several tabs show it.

import { createSignal, For, getOwner, lazy, onCleanup, type ParentProps } from "solid-js"
import type { ManuscriptReview, ReviewTabs } from "#renderer/documents/review/review.tsx"
import type { ManuscriptReviewSource } from "#renderer/documents/review/source.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"

interface Props {
  /** Whether the workbench's tabs are visible. */
  visible: boolean
  tabs: ReviewTabs
}

/**
 * Loaded when the first review is rendered, so a window without reviews doesn't need this code.
 */
const ReviewPresentation = lazy(() => import("#renderer/documents/review/presentation.tsx"))

const Registry = createSimpleContext({
  name: "ManuscriptReviews",
  init(props: Props) {
    // Captured now, because `open` creates reviews after an `await`, where Solid has no current
    // owner.
    const owner = getOwner()
    // Every review gets this accessor, so it also sees the sources of tabs that register later.
    const [sources, setSources] = createSignal<readonly ManuscriptReviewSource[]>([])
    // A review stays listed when its window closes; opening the document again finds it by its
    // identity.
    const [reviews, setReviews] = createSignal<readonly ManuscriptReview[]>([])
    const find = (identity: string) => reviews().find((review) => review.identity === identity)
    onCleanup(() => reviews().forEach((review) => review.dispose()))

    /** Returns a function that removes the source again. */
    function register(source: ManuscriptReviewSource) {
      setSources((known) => [...known, source])
      // Compares the objects, not their identities: if two tabs show one document, closing one
      // leaves the other's source registered.
      return () => void setSources((known) => known.filter((other) => other !== source))
    }

    async function open(source: ManuscriptReviewSource) {
      const { createManuscriptReview } = await import("#renderer/documents/review/review.tsx")
      // Searched only after the import. Two quick calls both wait there; the second then finds the
      // review that the first has added. An `await` between this line and `setReviews` would allow
      // duplicates.
      const existingReview = find(source.identity)
      if (existingReview) return existingReview.open()
      const review = createManuscriptReview(source, { owner, sources, tabs: props.tabs, visible: () => props.visible })
      setReviews((others) => [...others, review])
    }

    return { reviews, register, open, findByTab: (id: string) => reviews().find((review) => review.tabID() === id) }
  }
})

export const useManuscriptReviews = Registry.use

export const ManuscriptReviewProvider = (props: ParentProps<Props>) => (
  <Registry.provider visible={props.visible} tabs={props.tabs}>
    {props.children}
    <ReviewPresentations />
  </Registry.provider>
)

/**
 * `For` keeps the windows of the present reviews when another is added.
 */
const ReviewPresentations = () => (
  <For each={useManuscriptReviews().reviews()}>{(review) => <ReviewPresentation review={review} />}</For>
)
