// Recognises the files of a cloud drive whose content isn't on this computer, such as OneDrive's and iCloud's. To read one
// means to download it.

import { type Stats, statSync } from "node:fs"
import { Path } from "#server/runtime/global.ts"

/** Disks keep the content of smaller files beside their names, and report no space for it. */
const maxInlineBytes = 4096

/** OneDrive tells all programs of Windows where its folders are. */
const cloudVariables = ["OneDrive", "OneDriveCommercial", "OneDriveConsumer"]

/**
 * Other disks may report no space for any file, above all network drives, so only that of the server's data counts, and
 * those on which OneDrive works.
 */
export const isOnlyInCloud = ({ blocks, size, dev }: Pick<Stats, "blocks" | "size" | "dev">) =>
  blocks === 0 &&
  size > maxInlineBytes &&
  (process.platform === "win32" || process.platform === "darwin") &&
  [Path.data, ...cloudVariables.map((name) => process.env[name])].some((folder) => folder && dev === diskOf(folder))

function diskOf(folder: string) {
  try {
    return statSync(folder).dev
  } catch {
    // The disk may be disconnected.
    return undefined
  }
}
