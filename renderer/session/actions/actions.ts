// What acts on the open session from outside its editor.

import { useServerSDK } from "#renderer/sync/server/context.ts"
import { useAttachmentOpener } from "./attachment.ts"
import { createFollowups } from "./followup/followups.ts"
import { createRevertActions } from "./revert/revert.ts"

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
