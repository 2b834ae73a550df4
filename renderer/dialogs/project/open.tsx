import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"

/** `findProject` is called once the dialog is loaded, as the project's stored settings have been read by then. */
export function useProjectDialog() {
  const show = useLazyDialog()
  return (server: ServerConnection, findProject: () => LocalProject | undefined) =>
    show(import("#renderer/dialogs/project/project-dialog.tsx"), ({ DialogEditProject }) => {
      const project = findProject()
      return project && <DialogEditProject server={server} project={project} />
    })
}
