// Adds the control to the message box, and applies a draft's choice to the session that is created from it.

import { createMemo, type ParentProps, Show, untrack } from "solid-js"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ComposerSlotsProvider, useComposerSlots } from "#renderer/prompt/editor/slots.ts"
import {
  ApprovalContext,
  type ApprovalPlace,
  createApproval
} from "#renderer/workbench/approval/approval-controller.ts"
import { ApprovalControl, ApprovalNote } from "#renderer/workbench/approval/control.tsx"
import { ApprovalDetails } from "#renderer/workbench/approval/details.tsx"
import { chooseForDraft, draftChoice, setApprovalMode } from "#renderer/workbench/approval/mode.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"

export function ApprovalProvider(props: ParentProps) {
  const { state, native } = useShell()
  const slots = useComposerSlots()
  const place = createMemo<ApprovalPlace | undefined>(
    () => {
      const { conversationServerURL: serverURL, projectDirectory: directory } = state
      const owner = accountKey(state)
      if (!owner || !serverURL || !directory) return undefined
      return { owner, serverURL, directory, sessionID: state.conversationID, draftID: state.conversationDraftID }
    },
    undefined,
    { equals: (one, other) => JSON.stringify(one) === JSON.stringify(other) }
  )
  // Created here and not in the control, which is replaced while a request takes the place of the message box.
  const approval = createMemo(() => {
    const shown = place()
    const bridge = native?.approval
    return shown && bridge && untrack(() => createApproval(bridge, shown))
  })
  applyDraftChoices()

  return (
    <ApprovalContext.Provider value={approval}>
      <ComposerSlotsProvider value={{ ...slots, approvalControl: ApprovalControl, approvalNote: ApprovalNote }}>
        {props.children}
      </ComposerSlotsProvider>
      <Show when={approval()} keyed>
        {(approval) => <ApprovalDetails approval={approval} />}
      </Show>
    </ApprovalContext.Provider>
  )
}

/** Runs before the first prompt is sent, because even the first request may need smart approval. */
function applyDraftChoices() {
  const { state, native } = useShell()
  const { t } = useLanguage()

  listenTo("quorvel:session-prepare", ({ id, directory, draftID, serverURL, register }) => {
    const draft = { owner: accountKey(state), serverURL, directory, draftID }
    const choice = draftChoice(draft)
    const bridge = native?.approval
    if (id || !choice || !bridge) return

    register(async (sessionID, directory) => {
      const session = { serverURL, sessionID, directory }
      const isSameOwner = () => accountKey(state) === draft.owner
      if (!isSameOwner()) throw new Error(t("quorvel.approval.error"))
      if (draftChoice(draft) !== choice) return
      const answer = await setApprovalMode(bridge, session, true)
      // The user has changed the choice in the meantime.
      if (isSameOwner() && draftChoice(draft) !== choice) return void setApprovalMode(bridge, session, false)
      sendEvent("quorvel:approval-updated", { sessionID })
      if (!answer?.enabled || !isSameOwner()) throw new Error(t("quorvel.approval.error"))
      chooseForDraft(draft, false)
    })
  })
}
