import { LegacyNewSessionView } from "#renderer/session/draft/classic.tsx"
import { NewSession } from "#renderer/session/draft/new-session.tsx"
import { SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"

/** The page of a directory while no session is routed. */
export default function ClassicStart() {
  return (
    <SessionPanelFrame>
      <NewSession intro={LegacyNewSessionView} />
    </SessionPanelFrame>
  )
}
