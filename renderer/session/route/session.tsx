// Everything of a session that the first screen does without. Loaded on demand.

import type { ParentProps } from "solid-js"
import { Dynamic } from "solid-js/web"
import { DirectoryDataProvider } from "#renderer/state/directory/providers.tsx"
import { SDKProvider } from "#renderer/sync/sdk.ts"
import { TurnBilling } from "../derived/billing/view.tsx"
import { SessionDerivedData } from "../derived/providers.tsx"
import { Page } from "../page/page.tsx"
import { useSessionSlots } from "../slots.ts"
import { ComposerProviders } from "./providers.tsx"

export default function SessionPage(props: { serverKey: string; directory: string }) {
  const slots = useSessionSlots()
  return (
    <SDKProvider directory={props.directory}>
      <DirectoryDataProvider
        directory={props.directory}
        server={() => props.serverKey}
        renderAssistantMeta={(message) => <TurnBilling message={message} />}
      >
        <Dynamic component={slots.workspaceProvider ?? Children}>
          <ComposerProviders>
            <SessionDerivedData>
              <Page serverKey={props.serverKey} />
            </SessionDerivedData>
          </ComposerProviders>
        </Dynamic>
      </DirectoryDataProvider>
    </SDKProvider>
  )
}

const Children = (props: ParentProps) => <>{props.children}</>
