// The page of a conversation. Loaded on demand, because the first screen doesn't need it.

import { onCleanup, onMount, type ParentProps } from "solid-js"
import { Dynamic } from "solid-js/web"
import { SessionBillingProvider } from "#renderer/session/derived/billing/billing.ts"
import { TurnBilling } from "#renderer/session/derived/billing/session-billing.tsx"
import { CitationSourcesProvider } from "#renderer/session/derived/citations.tsx"
import { Page } from "#renderer/session/page/session-page.tsx"
import { ComposerProviders } from "#renderer/session/route/providers.tsx"
import { useSessionSlots } from "#renderer/session/slots.ts"
import { useData } from "#renderer/state/directory/data.ts"
import { DirectoryDataProvider } from "#renderer/state/directory/providers.tsx"
import { SDKProvider } from "#renderer/sync/sdk.ts"
import { readConversation } from "#renderer/sync/session/data.ts"
import { useSync } from "#renderer/sync/sync.ts"

/**
 * A directory belongs to one instance of the page: the route creates a new page when it changes.
 * The session isn't passed in, because the components below read it from the directory's data.
 */
interface Props {
  serverKey: string
  directory: string
  /** Reports when the page is mounted, since the data that it waits for may arrive late. */
  onPresence: (isThere: boolean) => void
}

/**
 * The order of the providers matters: the directory's data builds on the SDK, and the session's
 * providers read both. Presence sits innermost, next to the page, so it reports only once
 * everything around it has been created.
 */
export default function SessionPage(props: Props) {
  return (
    <SDKProvider directory={props.directory}>
      <DirectoryDataProvider
        directory={props.directory}
        server={() => props.serverKey}
        renderAssistantMeta={(message) => <TurnBilling message={message} />}
      >
        <SessionProviders>
          <Page serverKey={props.serverKey} />
          <Presence onChange={props.onPresence} />
        </SessionProviders>
      </DirectoryDataProvider>
    </SDKProvider>
  )
}

export function SessionProviders(props: ParentProps) {
  const slots = useSessionSlots()
  return (
    <Dynamic component={slots.workspaceProvider ?? Children}>
      <ComposerProviders>
        <SessionDerivedData>{props.children}</SessionDerivedData>
      </ComposerProviders>
    </Dynamic>
  )
}

/** Provides the costs and citable sources of the open session. */
function SessionDerivedData(props: ParentProps) {
  const data = useData()
  const sync = useSync()
  // A function rather than a value, so that the readers below come from the current sync object.
  const history = () => sync().session.history
  // Evaluated whenever the messages or parts are read. When another session opens in the same
  // page, both follow `data.sessionID` without a remount.
  const conversation = () => readConversation(data.store, data.sessionID)
  return (
    <SessionBillingProvider
      sessionID={data.sessionID}
      messages={conversation().messages}
      parts={conversation().parts}
      readRestOfTurn={history().readRestOfTurn}
    >
      <CitationSourcesProvider
        sessionID={data.sessionID}
        messages={conversation().messages}
        parts={conversation().parts}
        readPages={history().readPages}
        readRestOfTurn={history().readRestOfTurn}
      >
        {props.children}
      </CitationSourcesProvider>
    </SessionBillingProvider>
  )
}

/**
 * Tells the route when to hide its placeholder. The cleanup matters when the directory changes:
 * the old page reports false, so the placeholder returns until the new page has mounted.
 */
function Presence(props: { onChange: (isThere: boolean) => void }) {
  onMount(() => props.onChange(true))
  onCleanup(() => props.onChange(false))
  return null
}

const Children = (props: ParentProps) => <>{props.children}</>
