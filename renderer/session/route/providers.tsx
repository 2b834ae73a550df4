/*
 * Nests the contexts that the routes of drafts and conversations share. The wait for a WSL server
 * is outermost, so the SDK and sync providers are created only when that server can answer. The
 * composer's contexts are separate, since they go further inside, below the directory's providers.
 */
import type { ParentProps } from "solid-js"
import { PromptProvider } from "#renderer/prompt/state/prompt.ts"
import { DistributionStart } from "#renderer/session/route/distribution.tsx"
import { CommentsProvider } from "#renderer/state/directory/comments.ts"
import { FileProvider } from "#renderer/state/file/file.ts"
import { ServerSyncProvider } from "#renderer/sync/mirror/server-sync.tsx"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { ServerSDKProvider } from "#renderer/sync/server/server-choice.ts"

/** Provides the selected server if the key is unknown. */
export function TargetServerProviders(props: ParentProps<{ serverKey: string }>) {
  const server = useServer()
  // Passed on as a function, so that both providers look up the same key in the server list.
  const connection = () => server.find(props.serverKey)
  return (
    <DistributionStart serverKey={props.serverKey}>
      <ServerSDKProvider server={connection}>
        <ServerSyncProvider server={connection}>{props.children}</ServerSyncProvider>
      </ServerSDKProvider>
    </DistributionStart>
  )
}

/** The contexts that a composer needs, both in drafts and in sessions. */
export const ComposerProviders = (props: ParentProps) => (
  <FileProvider>
    <PromptProvider>
      <CommentsProvider>{props.children}</CommentsProvider>
    </PromptProvider>
  </FileProvider>
)
