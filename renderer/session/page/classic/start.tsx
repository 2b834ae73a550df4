import { LegacyNewSessionView } from "../../draft/classic.tsx"
import { NewSession } from "../../draft/new-session.tsx"
import { SessionPanelFrame } from "../frame.tsx"

/** The page of a directory while no session is routed. */
export default function ClassicStart() {
  return (
    <SessionPanelFrame>
      <NewSession intro={LegacyNewSessionView} />
    </SessionPanelFrame>
  )
}
