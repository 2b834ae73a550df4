// The page of a conversation with its side panel and terminal. In the classic design also the page of a new one.

import { createMemo, lazy, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useDraftID } from "#renderer/prompt/state/prompt.ts"
import { SessionHeader } from "#renderer/session/header/header.tsx"
import { ConversationPanel, createConversation } from "#renderer/session/page/conversation.tsx"
import { PanelRow } from "#renderer/session/page/panel-row.tsx"
import { createSidePanel } from "#renderer/session/panel/side-panel.tsx"
import { SessionRouteErrorBoundary } from "#renderer/session/route/boundary.tsx"
import { useSessionSlots } from "#renderer/session/slots.ts"
import { announceQuorvelBrowserSession } from "#renderer/state/route/announce.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

const ClassicPanels = lazy(() => import("#renderer/session/page/classic-panels.tsx"))
const ClassicStart = lazy(() => import("#renderer/session/draft/classic.tsx"))

export function Page(props: { serverKey: string }) {
  const { params } = useSessionLayout()
  const draftID = useDraftID()
  const slots = useSessionSlots()
  const isClassic = !useSettings().general.newLayoutDesigns()
  const sessionID = createMemo(() => params.id)
  const sidePanel = createSidePanel()
  const conversation = createConversation(sessionID, sidePanel)
  announceQuorvelBrowserSession(() => ({ id: params.id, draftID: params.id ? undefined : draftID() }))

  return (
    <>
      <SessionHeader />
      <Dynamic component={isClassic ? ClassicPanels : PanelRow} sidePanel={sidePanel} terminal={slots.terminal}>
        <Show when={isClassic && !sessionID() && draftID()} keyed>
          {(_draft) => <ClassicStart />}
        </Show>
        <Show when={sessionID()} keyed>
          {(sessionID) => (
            <SessionRouteErrorBoundary sessionID={sessionID} serverKey={props.serverKey}>
              <ConversationPanel sessionID={sessionID} conversation={conversation} />
            </SessionRouteErrorBoundary>
          )}
        </Show>
      </Dynamic>
    </>
  )
}
