import type { ParentProps } from "solid-js"
import { useData } from "#renderer/state/directory/data.ts"
import { SessionBillingProvider } from "./billing/billing.ts"
import { CitationSourcesProvider } from "./citation/provider.tsx"

/** What the timeline shows of the routed session beyond its messages: what its turns cost, and what they may cite. */
export function SessionDerivedData(props: ParentProps) {
  const data = useData()
  return (
    <SessionBillingProvider
      sessionID={data.sessionID}
      messages={data.store.message[data.sessionID ?? ""] ?? []}
      parts={data.store.part}
    >
      <CitationSourcesProvider data={data.store} sessionID={data.sessionID}>
        {props.children}
      </CitationSourcesProvider>
    </SessionBillingProvider>
  )
}
