import { createEffect, createMemo, on } from "solid-js"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useOpenPath } from "#renderer/state/open-path.ts"
import { fileManagerApp } from "#renderer/state/panel/file-manager.ts"
import { hasFiles } from "#renderer/state/project/has-files.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Offers to open the folder of a draft without a project when the draft is closed or moved to a project. Nothing else
 * leads to that folder, and it may contain papers that the user has downloaded.
 */
export function watchDraftFolders() {
  const tabs = useTabs()
  const server = useServerSDK()
  const openPath = useOpenPath()
  const { os } = usePlatform()
  const { t } = useLanguage()
  if (!openPath) return

  const drafts = createMemo(() =>
    // A closed draft with text is still listed.
    [...new Set([...tabs.store, ...tabs.listedDrafts()])].flatMap((tab) =>
      tab.type === "draft" && isManagedFolder(tab.directory) ? { draftID: tab.draftID, directory: tab.directory } : []
    )
  )
  createEffect(
    on(drafts, (current, previous = []) => {
      const isGone = ({ directory }: (typeof current)[number]) =>
        !current.some((draft) => draft.directory === directory)
      for (const { draftID, directory } of previous.filter(isGone))
        if (!tabs.promotedDraft(draftID)) void offerFiles(directory)
    })
  )

  async function offerFiles(directory: string) {
    const isLeft = await hasFiles(server().api, directory).catch(logFailure("look for files of a draft"))
    // Closing the last tab opens a new draft in the same folder.
    if (!isLeft || drafts().some((draft) => draft.directory === directory)) return
    showToast({
      subjectID: directory,
      title: t("tab.draft.files"),
      duration: 10_000,
      actions: [{ label: t(fileManagerApp(os).actionLabel), onClick: () => openPath?.(directory) }]
    })
  }
}
