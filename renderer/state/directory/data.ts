import type { JSX } from "solid-js"
import type { AssistantMessage } from "#common/message.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { DirectorySync } from "#renderer/sync/directory/directory-sync.ts"

interface DataProps {
  data: DirectorySync["data"]
  directory: string
  sessionID?: string | undefined
  onNavigateToSession?: ((sessionID: string) => void) | undefined
  onSessionHref?: ((sessionID: string) => string) | undefined
  /** Draws the line under an assistant's message, such as what its turn has used. */
  renderAssistantMeta?: ((message: AssistantMessage) => JSX.Element) | undefined
}

/** What the timeline reads of the routed directory, and how it gets to another session. */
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
