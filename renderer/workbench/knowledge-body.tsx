import { onCleanup, Show } from "solid-js"
import { KnowledgePanel } from "#renderer/knowledge/knowledge-panel.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { DesktopNeeded } from "#renderer/workbench/frame/panel/panel-notices.tsx"
import { useCitedWork } from "#renderer/workbench/knowledge-provider.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

/** The page of the chat product that lists published knowledge bases. */
const DISCOVERY_PATH = "/subscription/requests"

export default function KnowledgeBody() {
  const { state, setState, native, knowledge } = useShell()
  const { cited, forgetCited } = useCitedWork()
  const { webProducts, openAttachmentPickerDialog } = usePlatform()
  const discover = () => setState({ sourcePath: DISCOVERY_PATH })
  // Otherwise the panel would show the cited work again whenever it is reopened.
  onCleanup(forgetCited)
  return (
    <Show when={native?.resources} fallback={<DesktopNeeded />}>
      {(bridge) => (
        <KnowledgePanel
          bridge={bridge()}
          market={webProducts && native?.market}
          scope={knowledge}
          isLocal={!webProducts}
          active={state.panel === "knowledge" && !state.panelDetail && !state.sourcePath}
          cited={cited()}
          choosePapers={webProducts ? undefined : openAttachmentPickerDialog}
          onDiscover={webProducts && discover}
        />
      )}
    </Show>
  )
}
