// Determines whether this installation can update itself. One that a package manager or a store has installed can't.

import { accessSync, constants, realpathSync } from "node:fs"
import { basename, dirname, join } from "node:path"

interface InstallationInput {
  platform: NodeJS.Platform
  /** The path of the AppImage, if the app runs from one. */
  appImage: string | undefined
  environment: NodeJS.ProcessEnv
  isStoreBuild: boolean
  hasBundleUpdater: boolean
}

export function installationOf({ platform, appImage, environment, isStoreBuild, hasBundleUpdater }: InstallationInput) {
  return {
    automatic:
      platform === "linux"
        ? appImage !== undefined && isWritable(dirname(appImage))
        : !isStoreBuild && !environment["PORTABLE_EXECUTABLE_FILE"],
    replacesBundle: platform === "darwin" && hasBundleUpdater && macUpdatePaths() !== undefined
  }
}

/**
 * Returns the AppImage from which this program runs. Its environment variables may be inherited from another AppImage
 * that has started this program, such as a terminal. An update must not replace that one.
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

/**
 * Returns the paths for an update of the application's bundle, or undefined if the bundle or the program that replaces
 * it isn't where it belongs.
 */
export function macUpdatePaths(executable = process.execPath) {
  try {
    const program = realpathSync(executable)
    const bundle = dirname(dirname(dirname(program)))
    if (!bundle.endsWith(".app")) return undefined
    const swap = join(dirname(program), "quorvel-swap-update")
    accessSync(swap, constants.X_OK)
    accessSync(dirname(bundle), constants.W_OK)
    return { bundle, swap, staging: join(dirname(bundle), `.${basename(bundle)}.update`) }
  } catch {
    return undefined
  }
}
