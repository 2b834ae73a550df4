// Connects the files panel with the visible conversation.

import { createMemo, Show } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { sessionFileKey } from "#renderer/workbench/files/activity/activity.ts"
import { createSessionFileActivity } from "#renderer/workbench/files/activity/announce.tsx"
import { FilesPanel } from "#renderer/workbench/files/files-panel.tsx"
import { createConversationDocuments } from "#renderer/workbench/frame/navigation/documents.ts"
import { DesktopNeeded } from "#renderer/workbench/frame/panel/panel-notices.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"

export default function FilesBody() {
  const { state, setState, openSessionDocument, elsewhere } = useShell()
  const { quorvel } = usePlatform()
  const key = createMemo(() =>
    sessionFileKey(accountKey(state), state.conversationServerURL, state.projectDirectory, state.conversationID)
  )
  const activity = createSessionFileActivity(key)
  const documents = createConversationDocuments()
  return (
    <Show when={elsewhere()?.files ?? quorvel?.managedWorkspace} fallback={<DesktopNeeded />}>
      {(bridge) => (
        <FilesPanel
          bridge={bridge()}
          directory={state.projectDirectory}
          computer={elsewhere()?.computer}
          scope={key() + state.conversationDraftID}
          active={state.panel === "files" && !state.panelDetail}
          activity={activity()}
          documents={documents.linked()}
          filter={state.fileFilter}
          selected={state.openFile}
          onFilter={(fileFilter) => setState({ fileFilter })}
          onSelect={(openFile) => setState({ openFile })}
          onOpenDocument={openSessionDocument}
        />
      )}
    </Show>
  )
}
