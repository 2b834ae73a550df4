// The actions on the open session outside of the editor: follow-ups, revert and attachments.

import type { FilePart } from "#common/records/message.ts"
import { useAttachmentOpener } from "#renderer/session/actions/attachment.ts"
import { createFollowups } from "#renderer/session/actions/followups.ts"
import { createRevertActions } from "#renderer/session/actions/revert/revert.ts"
import { findById } from "#renderer/sync/read/sorted.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { useSync } from "#renderer/sync/sync.ts"

export type SessionPageActions = ReturnType<typeof createSessionPageActions>

export function createSessionPageActions(timeline: {
  /** Makes the timeline follow the newest output again. */
  resumeScroll: () => void
  /** Sets the user message that counts as the reading position. */
  setActiveMessage: (messageID: string | undefined) => void
}) {
  const sdk = useServerSDK()
  const sync = useSync()
  const followups = createFollowups(timeline.resumeScroll)
  const reverts = createRevertActions({
    setActiveMessage: timeline.setActiveMessage,
    onMove() {
      // A revert stops the running turn. The idle session must not start the next follow-up.
      followups.pause()
      // Scrolls to the end, where messages disappear or return.
      timeline.resumeScroll()
    }
  })
  async function loadURL({ id, messageID, sessionID }: FilePart) {
    const file = findById(await sync().session.history.partsWithFiles(sessionID, messageID), id)
    return file?.type === "file" ? file.url : ""
  }
  return { ...reverts, followups, openAttachment: useAttachmentOpener(() => sdk().server, loadURL) }
}
