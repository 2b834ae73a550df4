// The page of a draft: a conversation that has no session on the server yet.

import { Show } from "solid-js"
import { useMcpCommand } from "#renderer/dialogs/mcp/command.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useSettingsCommand } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { ResearchIntro } from "#renderer/session/draft/intro.tsx"
import { NewSession } from "#renderer/session/draft/new-session.tsx"
import { useFileSearchCommand } from "#renderer/session/file-search.ts"
import { DraftStatus } from "#renderer/session/header/header.tsx"
import { SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import { usePaletteCommand } from "#renderer/session/palette.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { announceQuorvelBrowserSession } from "#renderer/state/route/announce.ts"
import { useInterfaceSlots } from "#renderer/state/slots.ts"

export function NewSessionPage() {
  const query = useQueryText()
  const prompt = usePrompt()
  const { newSessionHeader } = useInterfaceSlots()
  const { general } = useSettings()
  useSettingsCommand()
  useMcpCommand()
  // This page has no panel that could show a file, so the chosen file is attached to the prompt.
  const search = useFileSearchCommand(usePaletteCommand((path) => prompt.context.add({ type: "file", path })))
  useCommand().register("file-search", () => [search()])
  announceQuorvelBrowserSession(() => ({ id: undefined, draftID: query("draftId") }))

  return (
    <SessionPanelFrame>
      <Show when={general.showStatus()}>
        <DraftStatus />
      </Show>
      <NewSession intro={newSessionHeader ?? ResearchIntro} />
    </SessionPanelFrame>
  )
}
