import { Show } from "solid-js"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"

/** Adds a server: by its address, or on Windows also one inside a Linux distribution. */
export function AddServerMenu(props: { onAddServer: () => void }) {
  const [{ wslServers }, dialog, { t }, report] = [usePlatform(), useDialog(), useLanguage(), useRequestFailure()]

  /** Above the dialog that shows this menu, so that closing it returns there. */
  async function addWslServer() {
    const { DialogAddWslServer } = await import("#renderer/dialogs/wsl/wsl-dialog.tsx")
    await dialog.push(() => <DialogAddWslServer />)
  }

  return (
    <Show
      when={wslServers}
      fallback={
        <Button size="small" icon="plus" onClick={() => props.onAddServer()}>
          {t("dialog.server.add.button")}
        </Button>
      }
    >
      <MenuV2 placement="bottom-end">
        <MenuV2.Trigger as={Button} size="small" icon="plus">
          {t("dialog.server.add.button")}
        </MenuV2.Trigger>
        <MenuV2.Portal>
          <MenuV2.Content>
            <MenuV2.Item deferSelect onSelect={() => props.onAddServer()}>
              {t("dialog.server.add.button")}
            </MenuV2.Item>
            <MenuV2.Item deferSelect onSelect={() => void addWslServer().catch(report)}>
              {t("wsl.server.add")}
            </MenuV2.Item>
          </MenuV2.Content>
        </MenuV2.Portal>
      </MenuV2>
    </Show>
  )
}
