// A directory's next session and its others share one page, so that its terminals stay open from one to the next.

import { Navigate, useParams } from "@solidjs/router"
import { createMemo, Show } from "solid-js"
import { useSettingsCommand } from "#renderer/platform/settings/dialog.tsx"
import { legacyNewSessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServer } from "#renderer/sync/server/list/list.ts"
import { Page } from "../../page/page.tsx"
import { SessionRouteErrorBoundary } from "../boundary.tsx"
import { useQueryText } from "../query.ts"
import { SessionProviders } from "../session.tsx"

export default function ClassicSessionRoute() {
  const [params, server, movedTo, query] = [useParams<{ id?: string }>(), useServer(), useMovedDraft(), useQueryText()]
  useSettingsCommand()
  return (
    <SessionRouteErrorBoundary sessionID={params.id} serverKey={server.key()}>
      <SessionProviders>
        <Show when={movedTo()} keyed fallback={<Page serverKey={server.key()} />}>
          {(directory) => <Navigate href={legacyNewSessionHref(directory, query("draftId"))} />}
        </Show>
      </SessionProviders>
    </SessionRouteErrorBoundary>
  )
}

/** A draft can be moved to another project, and its address follows. */
function useMovedDraft() {
  const [tabs, sdk, query] = [useTabs(), useSDK(), useQueryText()]
  const directory = createMemo(() => {
    const draft = tabs.store.find((tab) => tab.type === "draft" && tab.draftID === query("draftId"))
    return draft?.type === "draft" && draft.directory !== sdk().directory ? draft.directory : undefined
  })
  return directory
}
