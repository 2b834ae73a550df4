import type { JSX } from "solid-js"
import type { AssistantMessage } from "#common/records/message.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { DirectorySync } from "#renderer/sync/directory/directory-sync.ts"

interface DataProps {
  data: DirectorySync["data"]
  directory: string
  sessionID?: string | undefined
  onNavigateToSession?: ((sessionID: string) => void) | undefined
  onSessionHref?: ((sessionID: string) => string) | undefined
  /** Renders additional information below an answer, such as its cost. */
  renderAssistantMeta?: ((message: AssistantMessage) => JSX.Element) | undefined
}

/** The data of the open directory for the timeline, and navigation to other sessions. */
export const { provider: DataProvider, use: useData } = createSimpleContext({
  name: "Data",
  init: (props: DataProps) => ({
    get store() {
      return props.data
    },
    get directory() {
      return props.directory
    },
    get sessionID() {
      return props.sessionID
    },
    get navigateToSession() {
      return props.onNavigateToSession
    },
    get sessionHref() {
      return props.onSessionHref
    },
    get renderAssistantMeta() {
      return props.renderAssistantMeta
    }
  })
})
