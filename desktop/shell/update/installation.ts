// What this installation can do by itself. What a package manager or a store has installed is left to them.

import { accessSync, constants } from "node:fs"
import { dirname } from "node:path"
import { macUpdatePaths } from "#desktop/shell/update/mac-bundle.ts"

interface Surroundings {
  platform: NodeJS.Platform
  /** Of an AppImage, the path of that file. */
  appImage: string | undefined
  environment: NodeJS.ProcessEnv
  isStoreBuild: boolean
  hasBundleUpdater: boolean
}

export function installationOf({ platform, appImage, environment, isStoreBuild, hasBundleUpdater }: Surroundings) {
  return {
    automatic:
      platform === "linux"
        ? appImage !== undefined && isWritable(dirname(appImage))
        : !isStoreBuild && !environment["PORTABLE_EXECUTABLE_FILE"],
    replacesBundle: platform === "darwin" && hasBundleUpdater && macUpdatePaths() !== undefined
  }
}

/**
 * The AppImage that this program runs from. A program inherits these variables from the AppImage that has started it,
 * such as a terminal, and an update must not take the place of that one.
 */
export function ownAppImage({ APPIMAGE, APPDIR } = process.env, program = process.execPath) {
  return APPIMAGE && APPDIR && program.startsWith(`${APPDIR}/`) ? APPIMAGE : undefined
}

function isWritable(folder: string) {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}
