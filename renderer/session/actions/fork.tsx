import { startTransition } from "solid-js"
import type { Part } from "#common/records/message.ts"
import type { Session } from "#common/records/session.ts"
import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { promptLength } from "#renderer/prompt/state/parts.ts"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { extractPromptFromParts } from "#renderer/prompt/state/restore.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/** Lets the user choose a message, and opens the forked session with that message in the editor. */
export function useForkDialog() {
  const show = useLazyDialog()
  const prompt = usePrompt()
  const tabs = useTabs()
  const sdk = useServerSDK()
  const { t } = useLanguage()

  function openFork({ id, directory }: Session, parts: readonly Part[]) {
    const restoredPrompt = extractPromptFromParts(parts, { directory, attachmentName: t("common.attachment") })
    prompt.set(restoredPrompt, promptLength(restoredPrompt), { dir: base64Encode(directory), id })
    const place = { server: ServerConnection.key(sdk().server), sessionId: id }
    void startTransition(() => tabs.select(tabs.addSessionTab(place)))
  }

  return (sessionID: string) =>
    show(import("#renderer/dialogs/fork/fork-dialog.tsx"), ({ DialogFork }) => (
      <DialogFork sessionID={sessionID} onForked={openFork} />
    ))
}
