/*
 * Wraps the classic pages of a directory in what they share: the start for the chosen server, the
 * models of the directory and the layout, which adds the billing to the assistant's messages.
 */
import { type RouteSectionProps, useParams } from "@solidjs/router"
import { TurnBilling } from "#renderer/session/derived/billing/session-billing.tsx"
import { DistributionStart } from "#renderer/session/route/distribution.tsx"
import { Layout } from "#renderer/state/directory/providers.tsx"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export default function ClassicDirectory(route: RouteSectionProps) {
  const params = useParams<{ dir?: string }>()
  const server = useServer()
  // The directory is passed as a function, so a change of `dir` in the address reaches the
  // provider without creating this component again.
  return (
    <DistributionStart serverKey={server.chosenKey()}>
      <ModelsProvider directory={() => decodeSegment(params.dir)}>
        <Layout renderAssistantMeta={(message) => <TurnBilling message={message} />}>{route.children}</Layout>
      </ModelsProvider>
    </DistributionStart>
  )
}
