// The files panel of the conversation that the workbench shows.

import { createMemo } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { createConversationDocuments } from "../frame/navigation/documents.ts"
import { useShell } from "../shell/context.ts"
import { accountKey } from "../shell/state/account.ts"
import { sessionFileKey } from "./activity/activity.ts"
import { createSessionFileActivity } from "./activity/announce.ts"
import { FilesPanel } from "./panel.tsx"

export default function FilesBody() {
  const [{ state, setState, openSessionDocument }, { quorvel }] = [useShell(), usePlatform()]
  const key = createMemo(() =>
    sessionFileKey(accountKey(state), state.conversationServerURL, state.projectDirectory, state.conversationID)
  )
  const activity = createSessionFileActivity(key)
  const documents = createConversationDocuments()
  return (
    <FilesPanel
      bridge={quorvel?.managedWorkspace}
      directory={state.projectDirectory}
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
  )
}
