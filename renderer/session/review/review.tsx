// The review of the open session. Its view is loaded when it is first shown.

import { lazy } from "solid-js"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { createReview } from "#renderer/session/review/session-review-controller.ts"

const ReviewPanel = lazy(() => import("#renderer/session/review/session-review-panel.tsx"))
const ReviewList = lazy(() => import("#renderer/session/review/session-review-list.tsx"))

export function createSessionPageReview() {
  const review = createReview()
  const { general } = useSettings()
  const View = general.newLayoutDesigns() ? ReviewPanel : ReviewList
  return { ...review, preload: View.preload, Panel: () => <View review={review} /> }
}
