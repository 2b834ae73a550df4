// The state of smart approval for one conversation. Each conversation gets its own controller.

import { type Accessor, createContext, createSignal, useContext } from "solid-js"
import type { ApprovalState } from "#common/bridge/approval.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import {
  type ApprovalBridge,
  chooseForDraft,
  draftChoice,
  type DraftPlace,
  setApprovalMode
} from "#renderer/workbench/approval/mode.ts"

/** Without a session id, this is a draft. */
export type ApprovalPlace = DraftPlace & { sessionID: string }

export type Approval = ReturnType<typeof createApproval>

export function createApproval(bridge: ApprovalBridge, place: ApprovalPlace) {
  const [state, update] = createState({
    /** Used for sessions only; the choice of a draft is stored elsewhere. */
    approval: { enabled: false, records: [] } as ApprovalState,
    isOpen: false,
    /** Whether the user has selected smart approval and is reading the explanation. */
    isConfirming: false,
    showsDetails: false,
    isBusy: false,
    hasFailed: false
  })
  // A new set is created on each change, since the signal notifies only when its value is a
  // different object.
  const [reviewingIDs, setReviewingIDs] = createSignal<ReadonlySet<string>>(new Set())
  const freshness = createFreshness()
  const isDraft = !place.sessionID
  // A draft has no session to ask about, so its choice is read from elsewhere, and its
  // state.approval keeps the initial value.
  const isEnabled = () => (isDraft ? draftChoice(place) !== undefined : state.approval.enabled)

  listenTo("quorvel:approval-started", ({ id, sessionID }) => {
    if (sessionID === place.sessionID) setReviewingIDs((ids) => new Set(ids).add(id))
  })
  listenTo("quorvel:approval-updated", (ended) => {
    // The event can come without details and then concerns every conversation. Only one with an id
    // ends a review, but all that pass this check cause a new read.
    if (ended && ended.sessionID !== place.sessionID) return
    if (ended && "id" in ended) setReviewingIDs((ids) => new Set([...ids].filter((id) => id !== ended.id)))
    void refresh()
  })
  void refresh()

  async function refresh() {
    if (isDraft) return
    const isFresh = freshness.capture()
    const approval = await bridge.state(place.sessionID, place.directory).catch(logFailure("read the approval mode"))
    // A failed read keeps the last known state, and an answer that is no longer fresh is dropped.
    if (approval && isFresh()) update((draft) => (draft.approval = approval))
  }

  /** Turning it on requires the user's confirmation. */
  async function setEnabled(enabled: boolean) {
    // Turning it on is ignored until setConfirming(true) has been called, so the rule holds
    // whichever control calls this.
    if (state.isBusy || (enabled && !state.isConfirming)) return
    if (isDraft) {
      chooseForDraft(place, enabled)
      return close()
    }
    const isFresh = freshness.supersede()
    update((draft) => Object.assign(draft, { isBusy: true, hasFailed: false }))
    const approval = await setApprovalMode(bridge, place, enabled)
    if (!isFresh()) return
    // Without an answer smart approval counts as off, but the earlier records remain.
    update((draft) =>
      Object.assign(draft, { isBusy: false, approval: approval ?? { ...draft.approval, enabled: false } })
    )
    // While confirming, the error appears in the open menu; otherwise the details dialog is opened
    // for it. After a failed attempt to turn it on, isConfirming stays set, so a retry passes the
    // check at the start.
    if (approval) close()
    else update((draft) => Object.assign(draft, { hasFailed: true, showsDetails: !draft.isConfirming }))
  }

  // While a change is being saved, the menu can't be closed this way; close itself doesn't check
  // that.
  function setOpen(isOpen: boolean) {
    if (isOpen) update((draft) => (draft.isOpen = true))
    else if (!state.isBusy) close()
  }

  const close = () =>
    update((draft) =>
      Object.assign(draft, { isOpen: false, isConfirming: false, showsDetails: false, hasFailed: false })
    )

  // Entering or leaving the confirmation also removes the error of the last attempt.
  const setConfirming = (isConfirming: boolean) =>
    update((draft) => Object.assign(draft, { isConfirming, hasFailed: false }))

  const showDetails = () => update((draft) => (draft.showsDetails = true))

  return {
    place,
    state,
    isDraft,
    isEnabled,
    isReviewing: () => reviewingIDs().size > 0,
    setEnabled,
    setOpen,
    setConfirming,
    showDetails,
    close
  }
}

/** The approval state of the visible conversation. */
export const ApprovalContext = createContext<Accessor<Approval | undefined>>(() => undefined)

export const useApproval = () => useContext(ApprovalContext)
