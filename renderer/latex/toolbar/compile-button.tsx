import { For, untrack } from "solid-js"
import { LATEX_ENGINES, OFFERED_ENGINES } from "#common/latex/engine.ts"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import type { LatexToolbarController } from "#renderer/latex/toolbar/latex-toolbar-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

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
  const cancelLabel = () => t(compilation.job().cancelling ? "quorvel.latex.cancelling" : "quorvel.latex.cancelCompile")

  /** The second click of a double click must not cancel the compile that the first has started. */
  function press(event: MouseEvent) {
    if (!running()) void compile()
    else if (canCancel() && event.detail < 2) void compilation.cancel()
  }

  return (
    <div data-slot="compile-button" role="group">
      <ControlHint value={t(running() ? "quorvel.latex.cancelCompile" : "quorvel.latex.compileSave")}>
        <Button
          size="compact"
          variant="contrast"
          icon={running() ? "stop" : "reload"}
          label={running() ? cancelLabel() : t("quorvel.latex.compile")}
          responsiveLabel={running()}
          disabled={!running() && (!props.toolbar.editable() || !state.project)}
          // A disabled button would lose the focus when a compile starts.
          aria-disabled={running() && !canCancel()}
          onClick={press}
        />
      </ControlHint>
      <MenuV2 placement="bottom-end">
        <ControlHint value={t("quorvel.latex.compileOptions")}>
          <MenuV2.Trigger
            as={IconButton}
            variant="contrast"
            icon="chevron-down"
            iconSize="small"
            aria-label={t("quorvel.latex.compileOptions")}
          />
        </ControlHint>
        <MenuV2.Portal>
          <MenuV2.Content>
            <MenuV2.CheckboxItem
              closeOnSelect={false}
              checked={compilation.preference.autoCompile()}
              disabled={!props.toolbar.editable()}
              onChange={compilation.preference.setAutoCompile}
            >
              <MenuV2.ItemLabel>{t("quorvel.latex.autoCompile")}</MenuV2.ItemLabel>
              <MenuV2.ItemDescription>{t("quorvel.latex.autoCompileHint")}</MenuV2.ItemDescription>
            </MenuV2.CheckboxItem>
            <MenuV2.Separator />
            <MenuV2.Group>
              <MenuV2.GroupLabel>{t("quorvel.latex.engineChoice")}</MenuV2.GroupLabel>
              <MenuV2.RadioGroup value={state.project?.engine ?? ""} disabled={!props.toolbar.editable()}>
                <For each={OFFERED_ENGINES}>
                  {(engine) => (
                    <MenuV2.RadioItem value={engine} closeOnSelect={false} onSelect={() => void setEngine(engine)}>
                      <MenuV2.ItemLabel>{LATEX_ENGINES[engine].label}</MenuV2.ItemLabel>
                      <MenuV2.ItemDescription>{t(`quorvel.latex.engineUse.${engine}`)}</MenuV2.ItemDescription>
                    </MenuV2.RadioItem>
                  )}
                </For>
              </MenuV2.RadioGroup>
            </MenuV2.Group>
            <MenuV2.Separator />
            <MenuV2.Item deferSelect disabled={!compilation.job().lastID} onSelect={() => props.openLog()}>
              <Icon name="source" />
              {t("quorvel.latex.log")}
            </MenuV2.Item>
          </MenuV2.Content>
        </MenuV2.Portal>
      </MenuV2>
    </div>
  )
}
