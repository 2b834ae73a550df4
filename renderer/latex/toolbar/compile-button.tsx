import { For, untrack } from "solid-js"
import { LATEX_ENGINES, OFFERED_ENGINES } from "#common/latex/engine.ts"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import type { LatexToolbarController } from "#renderer/latex/toolbar/latex-toolbar-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Longer than the time in which the user notices the change, and than a double click. */
const REACTION_MS = 500

/** Starts a compile, or cancels the running one. Its menu has the options and the log. */
export function CompileButton(props: {
  controller: LatexController
  toolbar: LatexToolbarController
  openLog: () => void
}) {
  const { t } = useLanguage()
  const { state, compilation, compile, setEngine, writable } = untrack(() => props.controller)
  const running = () => props.toolbar.running()
  const canCancel = () => state.job !== "starting" && !compilation.job().cancelling && writable()

  /** A click just after the button has changed was meant to start a compile: an automatic one was faster. */
  const isCancelButton = createDelayedPending(running, REACTION_MS)

  function startOrCancel() {
    if (!running()) void compile()
    else if (canCancel() && isCancelButton()) void compilation.cancel()
  }

  return (
    <div data-slot="compile-button" role="group">
      <ControlHint value={t(running() ? "quorvel.latex.cancelCompile" : "quorvel.latex.compileSave")}>
        <Button
          size="compact"
          variant="contrast"
          icon={running() ? "stop" : "reload"}
          label={
            <span data-slot="compile-label" data-idle-label={t("quorvel.latex.compile")}>
              {t(running() ? "quorvel.latex.stop" : "quorvel.latex.compile")}
            </span>
          }
          aria-label={t(running() ? "quorvel.latex.cancelCompile" : "quorvel.latex.compile")}
          disabled={!running() && (!props.toolbar.editable() || !state.project)}
          // A disabled button would lose the focus when a compile starts.
          aria-disabled={running() && !canCancel()}
          onClick={startOrCancel}
        />
      </ControlHint>
      <Menu placement="bottom-end">
        <ControlHint value={t("quorvel.latex.compileOptions")}>
          <Menu.Trigger
            as={IconButton}
            variant="contrast"
            icon="chevron-down"
            iconSize="small"
            aria-label={t("quorvel.latex.compileOptions")}
          />
        </ControlHint>
        <Menu.Portal>
          <Menu.Content>
            <Menu.CheckboxItem
              closeOnSelect={false}
              checked={compilation.preference.autoCompile()}
              disabled={!props.toolbar.editable()}
              onChange={compilation.preference.setAutoCompile}
            >
              <Menu.ItemLabel>{t("quorvel.latex.autoCompile")}</Menu.ItemLabel>
              <Menu.ItemDescription>{t("quorvel.latex.autoCompileHint")}</Menu.ItemDescription>
            </Menu.CheckboxItem>
            <Menu.Separator />
            <Menu.Group>
              <Menu.GroupLabel>{t("quorvel.latex.engineChoice")}</Menu.GroupLabel>
              <Menu.RadioGroup value={state.project?.engine ?? ""} disabled={!props.toolbar.editable()}>
                <For each={OFFERED_ENGINES}>
                  {(engine) => (
                    <Menu.RadioItem value={engine} closeOnSelect={false} onSelect={() => void setEngine(engine)}>
                      <Menu.ItemLabel>{LATEX_ENGINES[engine].label}</Menu.ItemLabel>
                      <Menu.ItemDescription>{t(`quorvel.latex.engineUse.${engine}`)}</Menu.ItemDescription>
                    </Menu.RadioItem>
                  )}
                </For>
              </Menu.RadioGroup>
            </Menu.Group>
            <Menu.Separator />
            <Menu.Item deferSelect disabled={!compilation.job().lastID} onSelect={() => props.openLog()}>
              <Icon name="source" />
              {t("quorvel.latex.log")}
            </Menu.Item>
          </Menu.Content>
        </Menu.Portal>
      </Menu>
    </div>
  )
}
