import { useLazyDialog } from "#renderer/dialogs/lazy.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"

/** The project is asked for once the dialog has loaded, by when its stored settings have been read. */
export function useProjectDialog() {
  const show = useLazyDialog()
  return (server: ServerConnection, find: () => LocalProject | undefined) =>
    show(import("#renderer/dialogs/project/project-dialog.tsx"), ({ DialogEditProject }) => {
      const project = find()
      return project && <DialogEditProject server={server} project={project} />
    })
}
