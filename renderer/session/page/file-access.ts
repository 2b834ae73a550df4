import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useInterfaceSlots } from "#renderer/state/slots.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import type { FileAccess } from "#renderer/timeline/part/props.ts"

const ABSOLUTE_PATH = /^([a-z]:)?[\\/]/i

/** The file operations for the cards in the timeline. */
export function useFileAccess(showFile: FileAccess["onOpenFile"]): FileAccess {
  const [file, sdk, server, { openPath }, { t }] = [useFile(), useSDK(), useServerSDK(), usePlatform(), useLanguage()]
  // A path from another server would name a different file on this computer, or none.
  const canOpen = openPath && ServerConnection.builtin(server().server)

  function openInApp(path: string) {
    openPath?.(ABSOLUTE_PATH.test(path) ? path : `${sdk().directory}/${path}`).catch((error: unknown) => {
      console.warn(`Could not open ${path}`, error)
      showToast({ variant: "error", title: t("session.page.openFailed"), description: path })
    })
  }

  return {
    onOpenFile: showFile,
    onOpenInApp: canOpen ? openInApp : undefined,
    filePresentation: useInterfaceSlots().filePresentation,
    loadFile: file.load,
    getFileContent: (path) => file.get(path)?.content
  }
}
