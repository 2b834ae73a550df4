// One session: its conversation, and the panels that stand beside it.

import { useParams } from "@solidjs/router"
import { createMemo, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { announceQuorvelBrowserSession } from "#renderer/state/route/announce.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { SessionRouteErrorBoundary } from "../route/boundary.tsx"
import { useSessionSlots } from "../slots.ts"
import { ConversationPanel, createConversation } from "./conversation.tsx"
import { PanelRow } from "./row.tsx"

export function Page(props: { serverKey: string }) {
  const [params, sdk, slots] = [useParams<{ id?: string }>(), useSDK(), useSessionSlots()]
  const sessionID = createMemo(() => params.id)
  const sidePanel = slots.createSidePanel?.()
  const conversation = createConversation(sessionID, sidePanel)
  announceQuorvelBrowserSession(() => ({ id: params.id, directory: sdk().directory, serverURL: sdk().url }))

  return (
    <>
      <Dynamic component={slots.header} />
      <PanelRow sidePanel={sidePanel?.View} terminal={slots.terminal}>
        <Show when={sessionID()} keyed>
          {(sessionID) => (
            <SessionRouteErrorBoundary sessionID={sessionID} serverKey={props.serverKey}>
              <ConversationPanel sessionID={sessionID} conversation={conversation} />
            </SessionRouteErrorBoundary>
          )}
        </Show>
      </PanelRow>
    </>
  )
}
