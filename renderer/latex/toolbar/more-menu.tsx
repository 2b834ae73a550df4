import { Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import type { LatexToolbarController } from "#renderer/latex/toolbar/latex-toolbar-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export function MoreMenu(props: {
  controller: LatexController
  toolbar: LatexToolbarController
  find: (() => void) | undefined
  openTrash: () => void
  openSettings: () => void
  onBackHome: (() => void) | undefined
}) {
  const { t } = useLanguage()
  const state = () => props.controller.state
  const hasFailed = () => Boolean(props.controller.compilation.job().failure)
  return (
    <Menu placement="bottom-end">
      <ControlHint value={t("quorvel.latex.ribbonMore")}>
        <Menu.Trigger as={IconButton} variant="ghost" icon="more" aria-label={t("quorvel.latex.ribbonMore")} />
      </ControlHint>
      <Menu.Portal>
        <Menu.Content>
          <Show when={props.onBackHome}>
            <Menu.Item deferSelect onSelect={() => props.onBackHome?.()}>
              <Icon name="back" />
              {t("quorvel.latex.backHome")}
            </Menu.Item>
            <Menu.Separator />
          </Show>
          <Menu.Item deferSelect disabled={!props.find || state().loading} onSelect={() => props.find?.()}>
            <Icon name="search" />
            {t("quorvel.latex.findReplace")}
          </Menu.Item>
          <Menu.Item
            deferSelect
            disabled={!props.toolbar.editable() || !props.controller.dirty()}
            onSelect={() => void props.controller.save()}
          >
            <Icon name="save" />
            {t("quorvel.latex.save")}
          </Menu.Item>
          <Menu.Sub>
            <Menu.SubTrigger disabled={props.toolbar.exporting() || !state().project}>
              <Icon name="download" />
              {t("quorvel.latex.download")}
            </Menu.SubTrigger>
            <Menu.Portal>
              <Menu.SubContent>
                <Menu.Item deferSelect disabled={!state().pdf} onSelect={() => void props.toolbar.download("pdf")}>
                  {t(hasFailed() ? "quorvel.latex.downloadEarlierPdf" : "quorvel.latex.downloadPdf")}
                </Menu.Item>
                <Menu.Item
                  deferSelect
                  disabled={props.toolbar.blocked()}
                  onSelect={() => void props.toolbar.download("zip")}
                >
                  {t("quorvel.latex.downloadZip")}
                </Menu.Item>
              </Menu.SubContent>
            </Menu.Portal>
          </Menu.Sub>
          <Menu.Separator />
          <Menu.Item
            deferSelect
            disabled={!props.toolbar.editable() || props.controller.transfers.busy()}
            onSelect={() => props.openTrash()}
          >
            <Icon name="trash" />
            {t("quorvel.latex.trash")}
          </Menu.Item>
          <Menu.Item deferSelect onSelect={() => props.openSettings()}>
            <Icon name="settings-gear" />
            {t("quorvel.latex.editorSettings")}
          </Menu.Item>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}
