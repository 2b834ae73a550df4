// The tab bar of the side panel, with buttons to open a file and to close the panel.

import { createEffect, createSignal, For, lazy, on, onMount, type ParentProps, Show } from "solid-js"
import { SessionReviewSidebarToggle } from "#renderer/content/review/panel/sidebar.tsx"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { ProgressCircle } from "#renderer/kit/display/progress-circle.tsx"
import { FileVisual } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createSessionContextFormatter, useSessionContext } from "#renderer/session/context/metrics.ts"
import { OpenInApp } from "#renderer/session/header/open-in.tsx"
import type { PanelController } from "#renderer/session/panel/session-panel-controller.ts"
import { createFileTabListSync } from "#renderer/session/panel/tab-strip-scroll.ts"
import { useFile } from "#renderer/state/file/file.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { SESSION_OPEN_FILE_TAB } from "#renderer/state/panel/tab-list.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import "#renderer/kit/scroll/fade.css"
import "./tab-strip.css"

/**
 * Rendered only once `needsSorting` is true, which is also when the import starts.
 */
const TabSorting = lazy(() => import("#renderer/kit/panel/tab-sorting.tsx"))

interface StripProps {
  panel: PanelController
  /** The id of the element that shows the active tab's content. */
  contentID: string
}

/**
 * Lays out the bar: the sidebar toggle, the tabs, the button to open a file, and the buttons at
 * the end. What the plus button does depends on the design, which `chooseFile` decides.
 */
export function TabStrip(props: StripProps) {
  const { view } = useSessionLayout()
  const command = useCommand()
  const { t } = useLanguage()
  const { fileTree } = useLayout()
  // A function, so that the panel state is looked up at each use instead of once at setup.
  const sidebar = () => props.panel.review.panelState
  // The sidebar toggle is disabled while the file tree is open, and on tabs that are neither the
  // changes nor a file, such as the context.
  return (
    <header data-component="side-panel-strip">
      <Show when={props.panel.hasBrowser}>
        <SessionReviewSidebarToggle
          opened={sidebar().sidebarOpened()}
          disabled={fileTree.opened() || (props.panel.activeTab() !== "review" && !props.panel.activeFileTab())}
          onToggle={sidebar().toggleSidebar}
        />
      </Show>
      <TabList {...props} />
      <TooltipKeybind placement="bottom" title={t("command.file.open")} keybind={command.keybind("file.open")}>
        <IconButton
          variant="ghost"
          icon="plus-small"
          aria-label={t("command.file.open")}
          onClick={() => props.panel.chooseFile()}
        />
      </TooltipKeybind>
      <div data-slot="side-panel-strip-end">
        {/* The classic design has this button in the title bar. */}
        <Show when={props.panel.hasBrowser}>
          <OpenInApp />
        </Show>
        <ToolButton icon="close" label={t("common.close")} onClick={() => view().reviewPanel.close()} />
      </div>
    </header>
  )
}

/**
 * Renders the review, the context and then the remaining tabs, and looks after scrolling, focus
 * and sorting of the row. The active tab is held by the panel controller; the tabs only report
 * clicks to it.
 */
function TabList(props: StripProps) {
  const file = useFile()
  const { t } = useLanguage()
  const review = () => props.panel.review
  // Loads the large drag library only after a pointer has entered the tabs.
  const [needsSorting, setNeedsSorting] = createSignal(false)
  // Set by `ref` while the markup is created, so it must not be read before that.
  let list!: HTMLDivElement
  // Waits for the mount because the sync observes and listens to the list element. Its cleanup is
  // tied to this component and runs when the tab bar is removed.
  onMount(() => createFileTabListSync(list, props.panel.activeTab))
  // Restores the focus when the focused tab was closed from the keyboard, or the review from which a file was opened.
  const takeFocus = () =>
    document.activeElement === document.body && list.querySelector<HTMLElement>('[aria-selected="true"]')?.focus()
  // Waits until another effect has selected the new tab.
  const takeFocusSoon = () => queueMicrotask(takeFocus)
  // `defer` skips the first run, so opening the panel doesn't take the focus. Later it is taken
  // only if it has fallen back to the body, as happens when the focused element is removed. Focus
  // in the prompt or elsewhere is left alone.
  createEffect(on(() => props.panel.panelTabs(), takeFocusSoon, { defer: true }))
  // Finds a tab's element by comparing attributes. A selector would need escaping, as a tab's
  // value can contain characters from a path. Gives undefined if the tab isn't in the row.
  const slotOf = (tab: string) => [...list.children].find((slot) => slot.getAttribute("data-value") === tab)

  // The review tab shows a count only when there are changes, and a plain label until then.
  // Sorting gets `openedTabs`, the list in which `move` looks up its index, so both must stay the
  // same list. The review and context tabs are rendered separately from the sorted ones.
  return (
    // Without `onChange`, which would also choose the first tab whenever none is active.
    <PanelTabs value={props.panel.activeTab()} activationMode="manual" onPointerEnter={() => setNeedsSorting(true)}>
      <PanelTabs.List ref={list} data-fade-ends="" aria-label={t("session.panel.tabs")}>
        <Show when={review().canReview()}>
          <Tab {...props} value="review">
            <Icon name="review" />
            {review().hasReview()
              ? t("session.review.filesChanged", { count: review().reviewCount() })
              : t("session.tab.review")}
          </Tab>
        </Show>
        <Show when={props.panel.contextOpen()}>
          <Tab {...props} value="context">
            <SessionContextUsage />
            {t("session.tab.context")}
          </Tab>
        </Show>
        <For each={props.panel.panelTabs()}>
          {(tab) => (
            <Tab {...props} value={tab} title={file.pathFromTab(tab)}>
              <Show when={tab === SESSION_OPEN_FILE_TAB}>
                <Icon name="folder-open" />
                {t("command.file.open")}
              </Show>
              <Show when={file.pathFromTab(tab)}>
                {(path) => (
                  <FileVisual
                    path={path()}
                    active={props.panel.activeTab() === tab}
                    temporary={props.panel.isTemporary(tab)}
                  />
                )}
              </Show>
            </Tab>
          )}
        </For>
      </PanelTabs.List>
      <Show when={needsSorting()}>
        <TabSorting keys={props.panel.openedTabs()} list={list} slotOf={slotOf} onMove={props.panel.move} />
      </Show>
    </PanelTabs>
  )
}

/**
 * One tab of the row. It keeps no state: whether it is active or temporary is read from the panel,
 * and each action goes back there.
 */
function Tab(props: ParentProps<StripProps & { value: string; title?: string | undefined }>) {
  const command = useCommand()
  const { t } = useLanguage()
  const isActive = () => props.panel.activeTab() === props.value
  // The review tab can't be closed, as it is shown for as long as the session can be reviewed.
  const isClosable = () => props.value !== "review"
  // Checks again, because a middle click calls this on the review tab too, which has no close
  // button.
  const close = () => isClosable() && props.panel.close(props.value)
  // Only the active tab names the content element, since that element shows just one tab's
  // content. The pointer handler reacts to the main button alone, so a middle click closes a tab
  // without activating it first. `onClick` is still needed for activation by keyboard; after a
  // pointer press it merely activates the same tab again. A double click opens a temporary tab for
  // good.
  return (
    <PanelTabs.Trigger
      value={props.value}
      title={props.title}
      aria-controls={isActive() ? props.contentID : undefined}
      // Activates on pointer down, because focusing the tab may scroll the row, and then no click event follows.
      onPointerDown={(event: PointerEvent) => event.button === 0 && props.panel.activate(props.value)}
      onClick={() => props.panel.activate(props.value)}
      onDblClick={() => props.panel.isTemporary(props.value) && props.panel.open(props.value)}
      onMiddleClick={close}
      hideCloseButton={!isActive()}
      closeButton={
        isClosable() && (
          <TooltipKeybind placement="bottom" title={t("common.closeTab")} keybind={command.keybind("tab.close")}>
            <PanelTabs.CloseButton aria-label={t("common.closeTab")} onClick={close} />
          </TooltipKeybind>
        )
      }
    >
      {props.children}
    </PanelTabs.Trigger>
  )
}

/** A ring that shows how much of the model's context the open session uses. */
function SessionContextUsage() {
  // There may be no metrics yet, hence the optional access below.
  const { metrics } = useSessionContext()
  const { t, intl } = useLanguage()
  // The text for screen readers, formatted for the current language. It is a function, so that it
  // follows changes of the language and the usage.
  const percent = () => createSessionContextFormatter(intl()).percent(metrics()?.usage)
  // The ring takes the unformatted number, and stays empty at 0 while the usage is unknown.
  return (
    <ProgressCircle
      role="img"
      aria-label={t("context.usage.label", { percent: percent() })}
      percentage={metrics()?.usage ?? 0}
      strokeWidth={2}
    />
  )
}
