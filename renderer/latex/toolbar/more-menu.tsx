import { Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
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
    <MenuV2 placement="bottom-end">
      <ControlHint value={t("quorvel.latex.ribbonMore")}>
        <MenuV2.Trigger as={IconButton} variant="ghost" icon="more" aria-label={t("quorvel.latex.ribbonMore")} />
      </ControlHint>
      <MenuV2.Portal>
        <MenuV2.Content>
          <Show when={props.onBackHome}>
            <MenuV2.Item deferSelect onSelect={() => props.onBackHome?.()}>
              <Icon name="back" />
              {t("quorvel.latex.backHome")}
            </MenuV2.Item>
            <MenuV2.Separator />
          </Show>
          <MenuV2.Item deferSelect disabled={!props.find || state().loading} onSelect={() => props.find?.()}>
            <Icon name="search" />
            {t("quorvel.latex.findReplace")}
          </MenuV2.Item>
          <MenuV2.Item
            deferSelect
            disabled={!props.toolbar.editable() || !props.controller.dirty()}
            onSelect={() => void props.controller.save()}
          >
            <Icon name="save" />
            {t("quorvel.latex.save")}
          </MenuV2.Item>
          <MenuV2.Sub>
            <MenuV2.SubTrigger disabled={props.toolbar.exporting() || !state().project}>
              <Icon name="download" />
              {t("quorvel.latex.download")}
            </MenuV2.SubTrigger>
            <MenuV2.Portal>
              <MenuV2.SubContent>
                <MenuV2.Item deferSelect disabled={!state().pdf} onSelect={() => void props.toolbar.download("pdf")}>
                  {t(hasFailed() ? "quorvel.latex.downloadEarlierPdf" : "quorvel.latex.downloadPdf")}
                </MenuV2.Item>
                <MenuV2.Item
                  deferSelect
                  disabled={props.toolbar.blocked()}
                  onSelect={() => void props.toolbar.download("zip")}
                >
                  {t("quorvel.latex.downloadZip")}
                </MenuV2.Item>
              </MenuV2.SubContent>
            </MenuV2.Portal>
          </MenuV2.Sub>
          <MenuV2.Separator />
          <MenuV2.Item
            deferSelect
            disabled={!props.toolbar.editable() || props.controller.transfers.busy()}
            onSelect={() => props.openTrash()}
          >
            <Icon name="trash" />
            {t("quorvel.latex.trash")}
          </MenuV2.Item>
          <MenuV2.Item deferSelect onSelect={() => props.openSettings()}>
            <Icon name="settings-gear" />
            {t("quorvel.latex.editorSettings")}
          </MenuV2.Item>
        </MenuV2.Content>
      </MenuV2.Portal>
    </MenuV2>
  )
}
