// What this installation can do by itself. What a package manager or a store has installed is left to them.

import { accessSync, constants } from "node:fs"
import { dirname } from "node:path"
import { macUpdatePaths } from "./mac-bundle.ts"

interface Surroundings {
  platform: NodeJS.Platform
  environment: NodeJS.ProcessEnv
  isStoreBuild: boolean
  hasBundleUpdater: boolean
}

export function installationOf({ platform, environment, isStoreBuild, hasBundleUpdater }: Surroundings) {
  const appImage = platform === "linux" ? environment["APPIMAGE"] || undefined : undefined
  return {
    appImage,
    automatic:
      platform === "linux"
        ? appImage !== undefined && isWritable(dirname(appImage))
        : !isStoreBuild && !environment["PORTABLE_EXECUTABLE_FILE"],
    replacesBundle: platform === "darwin" && hasBundleUpdater && macUpdatePaths() !== undefined
  }
}

function isWritable(folder: string) {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}
