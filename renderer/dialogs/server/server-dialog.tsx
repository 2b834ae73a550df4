/*
 * Shows the list of servers or the form for one of them within a single dialog. The controller
 * holds the mode, and the title and the body follow it, so going from list to form opens no second
 * dialog.
 */
import { Show, untrack } from "solid-js"
import { ServerConnectionForm } from "#renderer/dialogs/server/form.tsx"
import { useServerManagementController } from "#renderer/dialogs/server/server-controller.ts"
import { ServerConnectionList } from "#renderer/dialogs/server/server-list.tsx"
import { DialogBody, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import type { HttpConnection } from "#renderer/sync/server/connection.ts"

/** With `edit`, shows only the form of this server. */
export function DialogSelectServer(props: { edit?: HttpConnection | undefined }) {
  // The controller takes `edit` only once, when it is created, so the prop is read untracked.
  // Closing is also what happens when a form opened through `edit` is left.
  const controller = useServerManagementController({ onSelect: useDialog().close, edit: untrack(() => props.edit) })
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
