// What acts on the open session from outside its editor.

import { useAttachmentOpener } from "#renderer/session/actions/attachment.ts"
import { createFollowups } from "#renderer/session/actions/followup/followups.ts"
import { createRevertActions } from "#renderer/session/actions/revert/revert.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

export type SessionPageActions = ReturnType<typeof createSessionPageActions>

export function createSessionPageActions(timeline: {
  /** The timeline follows the newest output again. */
  resumeScroll: () => void
  /** Makes a user message the reading position. */
  setActiveMessage: (messageID: string | undefined) => void
}) {
  const sdk = useServerSDK()
  const followups = createFollowups(timeline.resumeScroll)
  const reverts = createRevertActions({
    setActiveMessage: timeline.setActiveMessage,
    onMove() {
      // Stopping a turn to take it back leaves the session idle, which must not send what is queued.
      followups.pause()
      // What goes or comes back stands at the end, wherever she was reading.
      timeline.resumeScroll()
    }
  })
  return { ...reverts, followups, openAttachment: useAttachmentOpener(() => sdk().server) }
}
