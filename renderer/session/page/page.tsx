import { useParams } from "@solidjs/router"
import { SessionRouteErrorBoundary } from "../route/boundary.tsx"
import { SessionLoading, SessionPanelFrame } from "./frame.tsx"

export function Page(props: { serverKey: string }) {
  const params = useParams<{ id?: string }>()
  return (
    <SessionRouteErrorBoundary sessionID={params.id} serverKey={props.serverKey}>
      <SessionPanelFrame>
        <SessionLoading />
      </SessionPanelFrame>
    </SessionRouteErrorBoundary>
  )
}
