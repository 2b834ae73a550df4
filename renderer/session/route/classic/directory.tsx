import { type RouteSectionProps, useParams } from "@solidjs/router"
import { Layout } from "#renderer/state/directory/providers.tsx"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { TurnBilling } from "../../derived/billing/view.tsx"

export default function ClassicDirectory(route: RouteSectionProps) {
  const params = useParams<{ dir?: string }>()
  return (
    <ModelsProvider directory={() => decodeSegment(params.dir)}>
      <Layout renderAssistantMeta={(message) => <TurnBilling message={message} />}>{route.children}</Layout>
    </ModelsProvider>
  )
}
