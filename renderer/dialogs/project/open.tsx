import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useLazyDialog } from "../lazy.ts"

/** The project is asked for once the dialog has loaded, by when its stored settings have been read. */
export function useProjectDialog() {
  const show = useLazyDialog()
  return (server: ServerConnection, find: () => LocalProject | undefined) =>
    show(import("./dialog.tsx"), ({ DialogEditProject }) => {
      const project = find()
      return project && <DialogEditProject server={server} project={project} />
    })
}
