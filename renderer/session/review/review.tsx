// The review of the routed session. Its view is loaded when it is first shown.

import { lazy } from "solid-js"
import { createReview } from "./controller.ts"

const ReviewPanel = lazy(() => import("./panel.tsx"))

export function createSessionPageReview() {
  const review = createReview()
  return { ...review, preload: ReviewPanel.preload, Panel: () => <ReviewPanel review={review} /> }
}
