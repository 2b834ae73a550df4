import { createMemo } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { DialogDescription } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { tabLabel } from "#renderer/workbench/frame/tabs/tab-label.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import type { WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

/** Asks before closing a tab with unsaved changes, and again if closing has failed. */
export function CloseTabDialog(props: { confirmID: string; onSettled: () => void }) {
  const { workspace, native } = useShell()
  const { t } = useLanguage()
  let isCancelled = false
  const isBusy = () => workspace.state.closingID !== ""
  // The store clears the error when the next attempt begins. The dialog must stay open during that attempt.
  const tab = createMemo<WorkspaceTab | undefined>((before) => {
    const id = props.confirmID || workspace.state.errorID || (before?.id === workspace.state.closingID && before.id)
    return workspace.visibleTabs().find((tab) => tab.id === id)
  })
  const title = createMemo((before: string) => {
    const shownTab = tab()
    return shownTab ? tabLabel(t, shownTab) : before
  }, "")

  async function close(discard: boolean) {
    const id = tab()?.id
    isCancelled = false
    if (id && (await workspace.close(id, discard))) props.onSettled()
    else if (isCancelled) cancel()
  }

  function cancel() {
    // Without a connection, the product's page may try to save for minutes. This cancels the attempt.
    isCancelled = isBusy()
    if (isCancelled)
      return void native?.workspaceTabs?.keep(workspace.state.closingID).catch(logFailure("keep a tab open"))
    props.onSettled()
    workspace.dismissError()
  }

  return (
    <ControlledDialog
      containerClass="qv-confirmation-dialog"
      open={tab() !== undefined}
      onOpenChange={(open) => open || cancel()}
      dismissible={!isBusy()}
      title={t("quorvel.tabs.unsaved")}
      closeLabel={t("quorvel.close")}
      footer={
        <>
          <Button size="small" variant="ghost" onClick={cancel}>
            {t("common.cancel")}
          </Button>
          <Button size="small" variant="outline" disabled={isBusy()} onClick={() => void close(true)}>
            {t("quorvel.tabs.discard")}
          </Button>
          <Button size="small" variant="contrast" disabled={isBusy()} onClick={() => void close(false)}>
            {t("quorvel.tabs.saveClose")}
          </Button>
        </>
      }
    >
      <DialogDescription data-slot="confirmation-description" aria-live="polite">
        {workspace.state.errorID ? t("quorvel.tabs.saveFailed") : t("quorvel.tabs.unsavedNamed", { title: title() })}
      </DialogDescription>
    </ControlledDialog>
  )
}
