import { LegacyNewSessionView } from "#renderer/session/draft/classic.tsx"
import { NewSession } from "#renderer/session/draft/new-session.tsx"
import { SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"

/** The classic page for a new conversation in a directory. */
export default function ClassicStart() {
  return (
    <SessionPanelFrame>
      <NewSession intro={LegacyNewSessionView} />
    </SessionPanelFrame>
  )
}
