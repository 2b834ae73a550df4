// The panel region beside the conversation: its tabs, and the content of the selected one.

import { createSignal, For, Match, type ParentProps, Show, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { KnowledgeResultsView } from "#renderer/knowledge/results-view.tsx"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { useBodies } from "#renderer/workbench/bodies.ts"
import { ProductWorkspace } from "#renderer/workbench/frame/native/product.tsx"
import { WritingCanvas } from "#renderer/workbench/frame/native/writing.tsx"
import { CloudOnly, PanelBoundary } from "#renderer/workbench/frame/panel/panel-notices.tsx"
import { WorkspacePanel } from "#renderer/workbench/frame/panel/workspace.tsx"
import { RoundtableForm } from "#renderer/workbench/frame/roundtable.tsx"
import { WorkspaceTabsBar } from "#renderer/workbench/frame/tabs/bar.tsx"
import { isWorkspaceModule, type Panel } from "#renderer/workbench/shell/modules.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { SCHOLAR_PATH } from "#renderer/workbench/shell/state/shell-state.ts"
import "./region.css"

/** These panels stay mounted while they have a tab, and so keep their search, selection and scroll position. */
const PERSISTENT_PANELS = ["files", "documents", "knowledge"] as const

/**
 * `body` reduces the shell state to one name, and the parts below compare themselves with it.
 * Persistent panels and document tabs are only hidden when another part is selected, while
 * `NativeBody` mounts just the part that matches and removes it afterwards.
 */
export default function PanelRegion(props: { panel: Panel | null }) {
  const { state, setState, native, workspace } = useShell()
  const bodies = useBodies()
  // Set by the ref in `PanelControls` and handed to the native bodies, which are siblings of that
  // row and couldn't reach its element otherwise. It is undefined until the row has been mounted
  // for the first time.
  const [toolbar, setToolbar] = createSignal<HTMLElement>()
  // Document tabs need native tab views, except for LaTeX and manuscript reviews, which this page
  // draws itself. For example, "writing" without native tab views and without a review gives
  // false, so `body` returns "writing" and `NativeBody` shows the single canvas.
  const showsTabs = () =>
    isWorkspaceModule(props.panel) &&
    Boolean(native?.workspaceTabs || props.panel === "latex" || workspace.activeTab()?.manuscriptReview)
  // The three excluded panels get no row at all, so a running activity isn't shown above them
  // either.
  const hasControls = () => props.panel !== "files" && props.panel !== "documents" && props.panel !== "writing"
  // The selected panel counts even without a tab, and knowledge can also be kept by its own flag.
  // The filter returns the same strings in the same order, so `For` keeps the existing elements
  // when another panel is added or removed.
  const staysMounted = (panel: (typeof PERSISTENT_PANELS)[number]) =>
    props.panel === panel || state.utilityTabs.includes(panel) || (panel === "knowledge" && state.keepsKnowledge)
  // Without a knowledge panel there is nothing to go back to, so the results view gets undefined
  // instead of a handler. Clearing the detail is enough to go back, because `body` then falls
  // through to the selected panel.
  const backToKnowledge = () => (bodies.hasPanel("knowledge") ? () => setState({ panelDetail: null }) : undefined)
  // The order decides what covers what: a tool's result covers every panel, and tabs come before
  // single panels. With "knowledge" selected, a source path and a native `show`, the answer is
  // "source". The knowledge panel is then hidden but still mounted, because `staysMounted` looks
  // at the selected panel and not at this name.
  const body = () => {
    if (props.panel && state.panelDetail) return "result"
    if (showsTabs()) return "tabs"
    return props.panel === "knowledge" && state.sourcePath && native?.show ? "source" : props.panel
  }

  return (
    // An element, because in a fragment, siblings that come and go would move the others and reset their scroll position.
    <div data-slot="panel-content">
      <WorkspaceTabsBar />
      <Show when={props.panel && hasControls() && !showsTabs()}>
        <PanelControls toolbarRef={setToolbar} />
      </Show>
      <Show when={(state.scholarRunning || state.scholarInterjection.trim()) && body() === "question"}>
        <RoundtableForm />
      </Show>
      <Show when={props.panel && state.panelDetail}>
        {(detail) => (
          <Body>
            <Show when={detail().knowledge} fallback={<ToolResult detail={detail()} />}>
              {(result) => <KnowledgeResultsView result={result()} onBack={backToKnowledge()} />}
            </Show>
          </Body>
        )}
      </Show>
      <WorkspacePanel visible={body() === "tabs"} />
      <For each={PERSISTENT_PANELS.filter(staysMounted)}>
        {(panel) => (
          <Body hidden={body() !== panel}>
            <Dynamic component={bodies[panel]} />
          </Body>
        )}
      </For>
      <NativeBody body={body()} toolbar={toolbar()} />
    </div>
  )
}

/**
 * Each body has its own boundary, so a failure in one leaves its siblings mounted. Without
 * `hidden` the body is visible, which suits callers that mount it only when it is needed.
 */
const Body = (props: ParentProps<{ hidden?: boolean }>) => (
  <div data-slot="panel-body" hidden={props.hidden}>
    <PanelBoundary>{props.children}</PanelBoundary>
  </div>
)

/**
 * Solid reads `children` lazily, so without a cloud the product component is never created and
 * can't ask for a native view.
 */
const ProductBody = (props: ParentProps) => (
  <Body>
    <CloudOnly>{props.children}</CloudOnly>
  </Body>
)

/** The main process draws these panels over the page while they are mounted. */
function NativeBody(props: { body: string | null; toolbar: HTMLElement | undefined }) {
  // `Switch` renders one match at a time, so moving from one product to another unmounts the
  // first. The browser match is keyed by the conversation, or by the draft ID if there is no
  // conversation yet: a new ID creates a new browser body, and with neither ID nothing is
  // rendered.
  const { state, setState, closePanel, elsewhere } = useShell()
  // For a conversation that is elsewhere, the browser body gets that place's local path, or an
  // empty string if it has none. It doesn't fall back to `state.projectDirectory`, which would
  // name the wrong project.
  const bodies = useBodies()
  const { t } = useLanguage()
  // An empty path makes `body` return "knowledge" again, which reveals the panel that stayed
  // mounted underneath. Both the back button and the view's own close request end here.
  const leaveSource = () => setState({ sourcePath: "" })
  return (
    <Switch>
      <Match when={props.body === "browser" && (state.conversationID || state.browserDraftID)} keyed>
        {(scope) => (
          <Body>
            <Dynamic
              component={bodies.browser}
              scope={scope}
              projectDirectory={elsewhere() ? (elsewhere()?.localPath ?? "") : state.projectDirectory}
              computer={elsewhere()?.computer}
              url={state.browserURL}
              toolbar={props.toolbar}
            />
          </Body>
        )}
      </Match>
      <Match when={props.body === "writing"}>
        <ProductBody>
          <WritingCanvas
            documentID={state.writingDocumentID}
            projectID={state.writingProjectID}
            revision={state.writingRevision}
            onClose={closePanel}
          />
        </ProductBody>
      </Match>
      <Match when={props.body === "review"}>
        <ProductBody>
          <ProductWorkspace
            id="orrinford"
            path={state.reviewProjectID ? `/project/${encodeURIComponent(state.reviewProjectID)}` : "/"}
            toolbar={props.toolbar}
            onClose={closePanel}
          />
        </ProductBody>
      </Match>
      <Match when={props.body === "question"}>
        <ProductBody>
          <ProductWorkspace
            id="chat"
            path={state.scholarPath || SCHOLAR_PATH}
            toolbar={props.toolbar}
            onClose={closePanel}
          />
        </ProductBody>
      </Match>
      <Match when={props.body === "source"}>
        <div data-slot="panel-head">
          <Button variant="ghost" size="compact" icon="back" onClick={leaveSource}>
            {t("quorvel.knowledge.backToPanel")}
          </Button>
        </div>
        <ProductBody>
          <ProductWorkspace id="chat" path={state.sourcePath} onClose={leaveSource} />
        </ProductBody>
      </Match>
    </Switch>
  )
}

/** The row below the tabs: the panel's own toolbar, and the agent's current activity. Takes no space while empty. */
function PanelControls(props: { toolbarRef: (element: HTMLElement) => void }) {
  // The child of `Show` gets an accessor, so the activity button stays in place while its label
  // follows the steps. The label is the translated last step, or the title if there are no steps
  // yet or the text is empty.
  const shell = useShell()
  const { t } = useLanguage()
  const { state } = shell
  // Other panels use the tabs bar for this. Closing here also stops the tool from opening the panel again.
  const isFromTool = () => state.panel !== "browser" && Boolean(state.panelOperationID || state.panelDetail)
  // The toolbar element has no condition, unlike the buttons after it, because a native body may
  // be holding it while they come and go.
  return (
    <div data-slot="panel-head">
      <div ref={(element) => props.toolbarRef(element)} data-slot="panel-toolbar" />
      <Show when={shell.running()}>
        {(activity) => (
          <Button
            data-slot="panel-activity"
            variant="ghost"
            size="compact"
            label={translateMessage(t, activity().steps.at(-1) ?? "") || activity().title}
            onClick={() => shell.focusActivity()}
          >
            <span data-slot="dot" />
          </Button>
        )}
      </Show>
      <Show when={isFromTool()}>
        <ToolButton
          icon="dock"
          label={t(state.dockCollapsed ? "quorvel.layout.showAgent" : "quorvel.layout.hideAgent")}
          hintPlacement="top"
          onClick={() => shell.toggleDock()}
        />
        <ToolButton
          icon="equal"
          label={t("quorvel.layout.reset")}
          hintPlacement="top"
          onClick={() => shell.resetLayout()}
        />
        <Button variant="ghost" size="compact" onClick={() => shell.closePanel()}>
          {t("quorvel.close")}
        </Button>
      </Show>
    </div>
  )
}

/** The answer of a tool that has no panel of its own. */
function ToolResult(props: { detail: { title: string; summary?: ToolSummary | undefined } }) {
  // The summary is optional, and each list accepts undefined. A tool that reports only a title
  // therefore gives two headings and empty lists, and an empty note adds no paragraph.
  const { t } = useLanguage()
  return (
    <article data-component="tool-result">
      <header>
        <h2>{t("quorvel.sessionTool.result")}</h2>
        <h3>{props.detail.title}</h3>
      </header>
      <dl>
        <For each={props.detail.summary?.fields}>
          {(field) => (
            <>
              <dt>{field.label}</dt>
              <dd>{field.value}</dd>
            </>
          )}
        </For>
      </dl>
      <ul>
        <For each={props.detail.summary?.items}>{(item) => <li>{item}</li>}</For>
      </ul>
      <Show when={props.detail.summary?.note}>{(note) => <p>{note()}</p>}</Show>
    </article>
  )
}
