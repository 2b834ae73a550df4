// The page of a conversation that has no session yet.

import { Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { useMcpCommand } from "#renderer/dialogs/mcp/command.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useSettingsCommand } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { ResearchIntro } from "#renderer/session/draft/intro.tsx"
import { NewSession } from "#renderer/session/draft/new-session.tsx"
import { useFileSearchCommand } from "#renderer/session/file-search.ts"
import { SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import { usePaletteCommand } from "#renderer/session/palette.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { useSessionSlots } from "#renderer/session/slots.ts"
import { announceQuorvelBrowserSession } from "#renderer/state/route/announce.ts"
import { useInterfaceSlots } from "#renderer/state/slots.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

export function NewSessionPage() {
  const [sdk, query, prompt] = [useSDK(), useQueryText(), usePrompt()]
  const [slots, interfaceSlots, { general }] = [useSessionSlots(), useInterfaceSlots(), useSettings()]
  useSettingsCommand()
  useMcpCommand()
  // This page has no panel to show a file in: the file joins the first message.
  const openFile = usePaletteCommand((path) => prompt.context.add({ type: "file", path }))
  if (openFile) {
    const search = useFileSearchCommand(openFile)
    useCommand().register("file-search", () => [search()])
  }
  announceQuorvelBrowserSession(() => ({
    id: undefined,
    directory: sdk().directory,
    draftID: query("draftId"),
    serverURL: sdk().url
  }))

  return (
    <SessionPanelFrame>
      <Show when={general.showStatus()}>
        <Dynamic component={slots.draftStatus} />
      </Show>
      <NewSession intro={interfaceSlots.newSessionHeader ?? ResearchIntro} />
    </SessionPanelFrame>
  )
}
