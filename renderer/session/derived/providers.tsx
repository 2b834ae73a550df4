import type { ParentProps } from "solid-js"
import { SessionBillingProvider } from "#renderer/session/derived/billing/billing.ts"
import { CitationSourcesProvider } from "#renderer/session/derived/citation/provider.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { readConversation } from "#renderer/sync/session/data.ts"

/** What the timeline shows of the routed session beyond its messages: what its turns cost, and what they may cite. */
export function SessionDerivedData(props: ParentProps) {
  const data = useData()
  const conversation = () => readConversation(data.store, data.sessionID)
  return (
    <SessionBillingProvider sessionID={data.sessionID} messages={conversation().messages} parts={conversation().parts}>
      <CitationSourcesProvider messages={conversation().messages} parts={conversation().parts}>
        {props.children}
      </CitationSourcesProvider>
    </SessionBillingProvider>
  )
}
