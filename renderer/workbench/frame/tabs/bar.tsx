// The tabs above the panel region: open utility panels and the conversation's documents. Tooltips open upwards, because
// a native view below would cover them.

import { createSignal, For, Show } from "solid-js"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { createLingering } from "#renderer/kit/lingering.ts"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { createUserInputWatch } from "#renderer/kit/panel/user-input.ts"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import { keepSelectedInView } from "#renderer/kit/scroll/selected-tab.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useBodies } from "#renderer/workbench/bodies.ts"
import { PlusMenu } from "#renderer/workbench/frame/navigation/new-menu.tsx"
import { CloseTabDialog } from "#renderer/workbench/frame/tabs/close-dialog.tsx"
import {
  DocumentTabIcon,
  isScholarPanel,
  PRODUCT_LABELS,
  tabLabel,
  usePanelLabel,
  WorkspaceTabIcon
} from "#renderer/workbench/frame/tabs/tab-label.tsx"
import { isWorkspaceModule, type UtilityPanel } from "#renderer/workbench/shell/modules.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { focusMainField } from "#renderer/workbench/tabs/focus.ts"
import type { WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"
import "#renderer/kit/scroll/fade.css"
import "./bar.css"

/**
 * Also the order of the entries in the menu for new tabs.
 */
const NEW_TABS = ["writing", "latex", "review"] as const

/**
 * One list holds two kinds of tabs. The value of a utility tab is the name of its panel, and that
 * of a document tab is its ID, so `selected` and `select` have to translate between these values
 * and the shell.
 */
export function WorkspaceTabsBar() {
  const shell = useShell()
  const bodies = useBodies()
  const { t } = useLanguage()
  const { state, workspace } = shell
  // The ID of the tab whose closing needs an answer. An empty string means that there is no
  // question.
  const [confirmID, setConfirmID] = createSignal("")
  // With the panel "files" this is "files", even though a document is still active in the
  // background. With "latex", or with no panel, it is the ID of the active document.
  const selected = () => (state.panel && !isWorkspaceModule(state.panel) ? state.panel : workspace.state.activeID)
  // A panel without a body gets no tab, unless it is selected, because the list would then have no
  // tab for its own value.
  const utilities = () => state.utilityTabs.filter((panel) => bodies.hasPanel(panel) || panel === state.panel)
  // A change counts only shortly after input by the user. If the list changes its value for
  // another reason, for example because tabs were added or removed, the shell keeps its selection.
  const userInput = createUserInputWatch()

  function select(value: string) {
    // The search also narrows the string to a panel name. What isn't found must be the ID of a
    // document.
    const utility = state.utilityTabs.find((panel) => panel === value)
    if (utility) shell.activateUtility(utility)
    else workspace.activate(value)
  }

  function close(tab: WorkspaceTab) {
    // Only one tab can be closing at a time. The close buttons are merely marked with
    // `aria-disabled`, which doesn't stop a click, so the check has to be here.
    if (workspace.state.closingID) return
    // A LaTeX project is always saved, so closing asks only if that has failed.
    const savesItself = tab.module === "latex" && !tab.manuscriptReview
    // Unsaved changes in a "writing" tab open the dialog, and so do those in a manuscript review,
    // even if its module is "latex". Other LaTeX tabs go directly to `workspace.close`.
    if (tab.dirty && !savesItself) setConfirmID(tab.id)
    else void workspace.close(tab.id)
  }

  return (
    <div data-component="workspace-tabs-bar">
      <PanelTabs
        class="qv-workspace-tabs"
        value={selected()}
        onChange={(value) => userInput.isRecent() && select(value)}
      >
        <PanelTabs.List
          ref={(list: HTMLElement) => {
            // The watch needs the list element itself, which exists only once this ref is called.
            userInput.watch(list)
            keepSelectedInView(list, selected)
          }}
          data-fade-ends=""
          aria-label={t("quorvel.tabs.title")}
          // A click, and not an arrow key, which only passes by.
          onClick={(event: MouseEvent) => event.detail > 0 && focusMainField()}
        >
          <For each={utilities()}>{(panel) => <UtilityTab panel={panel} />}</For>
          <For each={workspace.visibleTabs()}>{(tab) => <DocumentTab tab={tab} onClose={() => close(tab)} />}</For>
        </PanelTabs.List>
      </PanelTabs>
      <Tools />
      <CloseTabDialog confirmID={confirmID()} onSettled={() => setConfirmID("")} />
    </div>
  )
}

/**
 * Closes at once through the shell, without the question that documents with unsaved changes get.
 * The close button appears only on the selected tab.
 */
function UtilityTab(props: { panel: UtilityPanel }) {
  const shell = useShell()
  const label = usePanelLabel()
  const { t } = useLanguage()
  return (
    <PanelTabs.Trigger
      value={props.panel}
      hideCloseButton={shell.state.panel !== props.panel}
      closeButton={
        <PanelTabs.CloseButton aria-label={t("quorvel.tabs.close")} onClick={() => shell.closeUtility(props.panel)} />
      }
    >
      <Show
        when={isScholarPanel(props.panel, shell.state.scholarPath)}
        fallback={<WorkspaceTabIcon module={props.panel} />}
      >
        <Icon name="graduation-cap" />
      </Show>
      <span data-slot="name">{label(props.panel)}</span>
    </PanelTabs.Trigger>
  )
}

function DocumentTab(props: { tab: WorkspaceTab; onClose: () => void }) {
  const { state, workspace } = useShell()
  const { t } = useLanguage()
  // The active ID alone isn't enough: with the panel "files" in front, the last document is still
  // active but not shown.
  const isShown = () => workspace.state.activeID === props.tab.id && state.panel === props.tab.module
  // Used for the mark only. The decision about the dialog reads `tab.dirty` directly, so it
  // doesn't depend on how long the mark remains.
  const seemsDirty = createLingering(() => props.tab.dirty)
  // Unlike the spinner, the marks for unsaved changes and failures also appear on background tabs,
  // where the user couldn't notice the problem otherwise.
  return (
    <PanelTabs.Trigger
      value={props.tab.id}
      data-workspace-tab={props.tab.id}
      // `onChange` doesn't fire for the selected tab, but a tool's result may be covering it.
      onClick={() => workspace.activate(props.tab.id)}
      hideCloseButton={!isShown()}
      closeButton={
        <ControlHint value={t("quorvel.tabs.close")} placement="top">
          <PanelTabs.CloseButton
            aria-label={t("quorvel.tabs.close")}
            aria-disabled={workspace.state.closingID !== ""}
            onClick={props.onClose}
          />
        </ControlHint>
      }
    >
      <DocumentTabIcon tab={props.tab} />
      <ControlHint value={tabLabel(t, props.tab)} placement="top">
        <span data-slot="name">{tabLabel(t, props.tab)}</span>
      </ControlHint>
      {/* Background tabs load only when they are shown, and would display a spinner until then. */}
      <Show when={props.tab.loading && isShown()}>
        <span data-slot="loading" role="img" aria-label={t("quorvel.workspace.loading")}>
          <Loader width={14} height={14} />
        </span>
      </Show>
      <Show when={seemsDirty()}>
        <span data-slot="dirty" role="img" title={t("quorvel.latex.dirty")} />
      </Show>
      <Show when={props.tab.failed}>
        <span data-slot="failed" role="img" title={t("quorvel.workspace.failed")}>
          <Icon name="circle-alert" size="small" />
        </span>
      </Show>
    </PanelTabs.Trigger>
  )
}

/**
 * The menu also appears when native tabs exist but nothing can be opened, because it then holds
 * the note about the cloud. It is left out if there are neither native tabs nor a LaTeX or browser
 * entry.
 */
function Tools() {
  const shell = useShell()
  const { hasPanel, hasCloud } = useBodies()
  const { t } = useLanguage()
  const hasProductTabs = Boolean(shell.native?.workspaceTabs)
  // LaTeX works without a cloud but needs the documents panel as well as its own. The other two
  // need native tab views and a cloud. On a desktop with local services, the list is therefore
  // reduced to "latex", followed by the browser and the note.
  const hasTabs = (module: (typeof NEW_TABS)[number]) =>
    module === "latex" ? hasPanel("latex") && hasPanel("documents") : hasProductTabs && hasCloud()

  // The order matters: in immersive mode the button only leaves that mode, whatever panel is open.
  // From the documents panel it shows the conversation, and only in the remaining cases does it
  // toggle the dock.
  function toggleConversation() {
    if (shell.immersive.enabled()) shell.immersive.exit()
    else if (shell.state.panel === "documents") shell.showConversation()
    else shell.toggleDock()
  }

  return (
    <div data-slot="tools" role="group" aria-label={t("quorvel.tools")}>
      <Show when={hasProductTabs || hasTabs("latex") || hasPanel("browser")}>
        <PlusMenu label={t("quorvel.tabs.new")} hintPlacement="top">
          <For each={NEW_TABS.filter(hasTabs)}>
            {(module) => (
              <Menu.Item onSelect={() => shell.workspace.open({ module }, true, true)}>
                <WorkspaceTabIcon module={module} />
                {t(PRODUCT_LABELS[module])}
              </Menu.Item>
            )}
          </For>
          <Show when={hasPanel("browser")}>
            <Menu.Item onSelect={() => shell.openBrowser()}>
              <WorkspaceTabIcon module="browser" />
              {t("quorvel.module.browser")}
            </Menu.Item>
          </Show>
          <Show when={hasProductTabs && !hasCloud()}>
            <Menu.Note>{t("quorvel.cloud.menu")}</Menu.Note>
          </Show>
        </PlusMenu>
      </Show>
      <ToolButton icon="dock" label={t("quorvel.agentDock")} hintPlacement="top" onClick={toggleConversation} />
      <ToolButton icon="close" label={t("quorvel.tabs.hide")} hintPlacement="top" onClick={() => shell.hidePanel()} />
    </div>
  )
}
