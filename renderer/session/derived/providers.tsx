/*
 * Reads the open session's conversation from the shared data and passes the same messages and
 * parts to two nested context providers, so the children can use both.
 */
import type { ParentProps } from "solid-js"
import { SessionBillingProvider } from "#renderer/session/derived/billing/billing.ts"
import { CitationSourcesProvider } from "#renderer/session/derived/citation/provider.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { readConversation } from "#renderer/sync/session/data.ts"

/** Provides the costs and citable sources of the open session. */
export function SessionDerivedData(props: ParentProps) {
  const data = useData()
  // A function, so that the reads in the JSX are tracked and the providers follow a change of the
  // store or the session.
  const conversation = () => readConversation(data.store, data.sessionID)
  return (
    <SessionBillingProvider sessionID={data.sessionID} messages={conversation().messages} parts={conversation().parts}>
      <CitationSourcesProvider messages={conversation().messages} parts={conversation().parts}>
        {props.children}
      </CitationSourcesProvider>
    </SessionBillingProvider>
  )
}
