// The context that the parts of a tab's review share.

import { createMemo } from "solid-js"
import { createState } from "#renderer/kit/state.ts"
import type { LatexTabProps } from "#renderer/latex/source/props.ts"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export type ReviewProps = Pick<LatexTabProps, "bridge" | "accountID" | "active" | "deleting" | "reviewing" | "revision">

export interface ReviewedTab extends Pick<
  LatexController,
  "state" | "setState" | "writable" | "dirty" | "save" | "openFile" | "refreshFiles" | "collaboration"
> {
  compilation: { compileReviewed(mainFile?: string): Promise<unknown> }
}

export type ReviewContext = ReturnType<typeof createReviewContext>

export const IDLE = {
  /** Whether the list is being loaded. */
  loading: false,
  /** Whether a decision is being applied. */
  busy: false,
  /** Whether the list could not be loaded the last time. */
  hasListFailed: false,
  /** Why the last decision, or the preparation of one, has failed. */
  error: "",
  /** The proposal that the user has navigated to. */
  focusID: "",
  /** The proposed new file that is shown instead of the open one. */
  previewID: ""
}

export function createReviewContext(props: ReviewProps, tab: ReviewedTab) {
  const [state, update] = createState(IDLE)
  const set = (change: Partial<typeof IDLE>) => update((draft) => Object.assign(draft, change))
  const scope = createMemo(() => JSON.stringify([props.accountID, tab.state.projectID]))
  return { props, tab, state, set, scope, t: useLanguage().t }
}
