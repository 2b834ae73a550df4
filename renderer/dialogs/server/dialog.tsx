import { Show } from "solid-js"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useServerManagementController } from "./controller.ts"
import { ServerConnectionForm } from "./form.tsx"
import { ServerConnectionList } from "./list.tsx"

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
