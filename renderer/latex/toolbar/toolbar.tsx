// The toolbar of a LaTeX tab: the open file and its state, and the commands of the project.

import { type Component, createEffect, createMemo, createSignal, Match, on, Show, Switch, untrack } from "solid-js"
import { Dynamic } from "solid-js/web"
import { Button } from "#renderer/kit/control/button.tsx"
import { Toolbar } from "#renderer/kit/control/toolbar.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import { LatexCompileLogDialog } from "#renderer/latex/failure/log-dialog.tsx"
import { LatexNotice } from "#renderer/latex/notice.tsx"
import type { LatexBridge } from "#renderer/latex/source/props.ts"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { CompileButton } from "#renderer/latex/toolbar/compile-button.tsx"
import { createLatexToolbar } from "#renderer/latex/toolbar/latex-toolbar-controller.ts"
import { MoreMenu } from "#renderer/latex/toolbar/more-menu.tsx"
import { LatexRibbonSettings } from "#renderer/latex/toolbar/settings.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import "./toolbar.css"

export interface ManuscriptReviewWindowProps {
  controller: LatexController
  active: boolean
  /** The same as `locked` in the toolbar's props. */
  locked: boolean
  open: boolean
  onOpenChange: (open: boolean) => void
}

export type ManuscriptReviewWindow = Component<ManuscriptReviewWindowProps>

interface ToolbarProps {
  controller: LatexController
  bridge: LatexBridge
  active: boolean
  /** Whether the project is being deleted or reviewed, or a proposed new file is shown. */
  locked: boolean
  filesOpen: boolean
  toggleFiles: () => void
  /** Undefined while there is no editor to search in. */
  find: (() => void) | undefined
  openTrash: () => void
  showPreview: () => void
  onBackHome: (() => void) | undefined
  /** If undefined, the toolbar offers no manuscript review. */
  manuscriptReview: ManuscriptReviewWindow | undefined
}

export function LatexToolbar(props: ToolbarProps) {
  const { t } = useLanguage()
  const { webProducts } = usePlatform()
  const [controller, bridge] = untrack(() => [props.controller, props.bridge] as const)
  const { state, compilation } = controller
  const toolbar = createLatexToolbar(controller, bridge, () => props.locked)
  const [dialog, setDialog] = createSignal<"settings" | "log" | "review">()
  const closeDialog = (open: boolean) => void (open || setDialog(undefined))
  const filesLabel = () => t(props.filesOpen ? "quorvel.writing.collapseFiles" : "quorvel.writing.expandFiles")
  const review = () => t("quorvel.latex.reviewEntry")
  const fileCount = () => state.files.filter((file) => !file.directory).length

  // Closes the log when another compile starts or the tab is hidden, because it belongs to one compile.
  const logKey = createMemo(() => `${compilation.job().generation} ${props.active}`)
  createEffect(on(logKey, () => dialog() === "log" && setDialog(undefined)))

  return (
    <>
      <Toolbar class="qv-latex-toolbar" aria-label={t("quorvel.latex.toolbar")}>
        <ControlHint value={filesLabel()}>
          <Button
            size="compact"
            variant="ghost"
            icon="files"
            aria-label={`${filesLabel()} ${fileCount()}`}
            aria-pressed={props.filesOpen}
            onClick={() => props.toggleFiles()}
          >
            {fileCount()}
          </Button>
        </ControlHint>
        <Show when={state.path}>
          <span data-slot="open-file" title={state.path}>
            {getFilename(state.path)}
          </span>
          <span data-slot="save-status">{t(toolbar.saveStatus())}</span>
        </Show>
        <span data-slot="compile-status" data-outcome={compilation.outcome() || undefined} role="status">
          <Switch>
            <Match when={compilation.hasWaitingChange()}>{t("quorvel.latex.awaitingCompile")}</Match>
            <Match when={compilation.job().cancelling}>{t("quorvel.latex.cancelling")}</Match>
            <Match when={toolbar.running()}>{t("quorvel.latex.compiling")}</Match>
            <Match when={compilation.isPostponed()}>{t("quorvel.latex.compilePostponed")}</Match>
            <Match when={compilation.job().status === "cancelled"}>{t("quorvel.latex.cancelled")}</Match>
            {/* The compile result is in the pane that this mode hides. */}
            <Match when={state.mode === "source" && compilation.outcome()}>
              {(outcome) => {
                const label = () => t(outcome() === "failure" ? "quorvel.latex.showFailure" : "quorvel.latex.showPdf")
                return (
                  <ControlHint value={label()}>
                    <Button
                      size="compact"
                      variant="ghost"
                      icon={outcome() === "failure" ? "circle-alert" : "preview"}
                      label={label()}
                      responsiveLabel
                      onClick={() => props.showPreview()}
                    />
                  </ControlHint>
                )
              }}
            </Match>
          </Switch>
        </span>
        <Show when={props.manuscriptReview}>
          <ControlHint value={webProducts ? review() : t("quorvel.mode.needsCloud", { name: review() })}>
            <Button
              size={webProducts ? "compact" : "compact-icon"}
              variant={webProducts ? "ghost" : "ghost-muted"}
              icon="file-check"
              label={webProducts && review()}
              responsiveLabel
              aria-label={review()}
              disabled={!controller.writable()}
              onClick={() => setDialog("review")}
            />
          </ControlHint>
        </Show>
        <MoreMenu
          controller={controller}
          toolbar={toolbar}
          find={props.find}
          openTrash={props.openTrash}
          openSettings={() => setDialog("settings")}
          onBackHome={props.onBackHome}
        />
        <CompileButton controller={controller} toolbar={toolbar} openLog={() => setDialog("log")} />
      </Toolbar>
      <Show when={state.project?.myRole === "viewer"}>
        <LatexNotice tone="info">{t("quorvel.latex.readOnly")}</LatexNotice>
      </Show>
      <Show when={toolbar.exportFailure()}>
        {(failure) => <LatexNotice tone="error">{t(`quorvel.latex.${failure()}`)}</LatexNotice>}
      </Show>
      <LatexRibbonSettings
        preference={compilation.preference}
        open={dialog() === "settings"}
        onOpenChange={closeDialog}
      />
      <LatexCompileLogDialog
        open={dialog() === "log"}
        onOpenChange={closeDialog}
        log={state.log}
        state={compilation.job().logState}
        onRetry={compilation.retryLog}
      />
      <Dynamic
        component={props.manuscriptReview}
        controller={controller}
        active={props.active}
        locked={props.locked}
        open={dialog() === "review"}
        onOpenChange={closeDialog}
      />
    </>
  )
}
