import { join } from "node:path"
import { app } from "electron"
import { write } from "#desktop/shell/log/log.ts"

const NAMES = { documents: "Documents", downloads: "Downloads" }

/**
 * Returns the folder that the system uses. Windows can't name one that is gone, such as on a missing drive or in a
 * removed OneDrive. Then it is the folder of that name in the home folder.
 */
export function userFolder(kind: keyof typeof NAMES) {
  try {
    return app.getPath(kind)
  } catch (error) {
    const folder = join(app.getPath("home"), NAMES[kind])
    write("main", "the system names no such folder", { kind, folder, error }, "warn")
    return folder
  }
}
