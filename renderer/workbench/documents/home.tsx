// Connects the documents home with the shell.

import { createMemo, createSignal, onCleanup, Show } from "solid-js"
import type { DesktopAccount } from "#common/bridge/account.ts"
import { DocumentsHome } from "#renderer/documents/home.tsx"
import type { DocumentsHomeProps, DocumentTarget } from "#renderer/documents/props.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { lambrekDocumentType } from "#renderer/session/documents/document.ts"
import { useBodies } from "#renderer/workbench/bodies.ts"
import { DesktopNeeded } from "#renderer/workbench/frame/panel/panel-notices.tsx"
import { recentsScope } from "#renderer/workbench/scope-key.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import { focusPanel } from "#renderer/workbench/tabs/focus.ts"
import { forgetDocumentVisit, legacyWordVisits, readDocumentVisits } from "#renderer/workbench/tabs/visits.ts"
import { currentModuleName } from "#renderer/workbench/tabs/workspace-tab.ts"

type HomeProps = Pick<DocumentsHomeProps, "active" | "filter" | "onFilter">

/**
 * An empty account key renders nothing. The inner Show isn't keyed, so a changed account object
 * under the same key updates the props in place, while another key builds AccountHome anew.
 */
export function ShellDocumentsHome(props: HomeProps) {
  const { state, native } = useShell()
  return (
    <Show when={native} fallback={<DesktopNeeded />}>
      {/* `keyed` removes all data of the previous account. */}
      <Show when={accountKey(state)} keyed>
        {(_) => <Show when={state.account}>{(account) => <AccountHome {...props} account={account()} />}</Show>}
      </Show>
    </Show>
  )
}

function AccountHome(props: HomeProps & { account: DesktopAccount }) {
  const { state, native, workspace, deletion } = useShell()
  // ShellDocumentsHome renders this only when `native` exists. The check narrows the type for the
  // destructuring below.
  if (!native) throw new Error("Documents need the desktop")
  const { manageProject, importDocuments, subscribeDocumentImport, latex, word } = native
  // Built once for each AccountHome. Without cloud, `false` is spread, which adds nothing, so the
  // bridge has no `word` at all.
  const bridge = {
    manageProject,
    importDocuments,
    subscribeDocumentImport,
    latex,
    ...(useBodies().hasCloud() && { word })
  }
  const scope = () => recentsScope(state.environment, props.account.userID)
  const visitsChanged = watchVisits()
  // Reading `visitsChanged` only subscribes the memo, so that each notice reads the visits again.
  // Legacy visits are bare ids without a time, hence `opened: 0`.
  const visits = createMemo(() => {
    visitsChanged()
    const legacyVisits = legacyWordVisits(props.account.backend, props.account.userID)
    return [...readDocumentVisits(scope()), ...legacyVisits.map((id) => ({ kind: "word", id, opened: 0 }) as const)]
  })

  function open({ kind, id, title, docType, path }: DocumentTarget) {
    // The home lists documents of unknown types as text.
    const type = kind === "word" ? (lambrekDocumentType(docType) ?? "prose") : undefined
    workspace.open({ module: kind, targetID: id, title, docType: type, targetPath: path })
    // Waits until the running code has finished, so that the focus moves after the tab has been
    // opened.
    queueMicrotask(focusPanel)
  }

  function retitleTabs({ kind, id, title }: DocumentTarget) {
    // Module and id must both match, since the same id under another module is a different target.
    // The loop doesn't stop at the first match, so every matching tab gets the title.
    for (const tab of workspace.state.tabs)
      if (tab.module === currentModuleName(kind) && tab.targetID === id) workspace.patch(tab.id, { title })
  }

  return (
    <DocumentsHome
      bridge={bridge}
      accountID={props.account.userID}
      active={props.active}
      filter={props.filter}
      onFilter={props.onFilter}
      conversation={workspace.state.scope}
      onOpen={open}
      onRenamed={retitleTabs}
      visits={visits()}
      forgetVisit={(kind, id) => forgetDocumentVisit(scope(), kind, id)}
      deletion={deletion}
    />
  )
}

/** Notifies about new visits. Those in this window send an event, those in another one change the storage. */
function watchVisits() {
  // The value is always undefined. With the default equality, setting it again would notify
  // nobody.
  const [changed, setChanged] = createSignal(undefined, { equals: false })
  const notify = () => setChanged()
  listenTo("quorvel:documents-recents", notify)
  // The event comes for any storage key, so unrelated changes also cause a new read.
  addEventListener("storage", notify)
  onCleanup(() => removeEventListener("storage", notify))
  return changed
}
