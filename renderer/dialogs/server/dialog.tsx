import { Show } from "solid-js"
import { useServerManagementController } from "#renderer/dialogs/server/controller.ts"
import { ServerConnectionForm } from "#renderer/dialogs/server/form.tsx"
import { ServerConnectionList } from "#renderer/dialogs/server/list.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"

export function DialogSelectServer() {
  const controller = useServerManagementController({ onSelect: useDialog().close })
  return (
    <DialogFrame fit>
      <DialogHeader>
        <DialogTitle>{controller.formTitle()}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <Show when={controller.isFormMode()} fallback={<ServerConnectionList controller={controller} />}>
          <ServerConnectionForm controller={controller} />
        </Show>
      </DialogBody>
    </DialogFrame>
  )
}
