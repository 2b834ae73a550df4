// Reads from Windows' registry where the user's folders are. OneDrive moves some of them, and the user can move all.

import { readRegistryKeySync } from "#common/node/windows-registry.ts"
import { logFailure } from "#desktop/host/failure.ts"

const KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders"
const registryNames = {
  DESKTOP: "Desktop",
  DOCUMENTS: "Personal",
  DOWNLOAD: "{374DE290-123F-4565-9164-39C4925E467B}",
  PICTURES: "My Pictures"
}

export type UserFolder = keyof typeof registryNames

let folders: Record<string, string> | undefined

export function windowsFolder(name: UserFolder): string | undefined {
  folders ??= readFolders()
  return folders[registryNames[name]]
}

function readFolders() {
  try {
    return readRegistryKeySync(KEY)
  } catch (error) {
    logFailure("find the user's folders")(error)
    return {}
  }
}
