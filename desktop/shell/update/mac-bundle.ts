import { accessSync, constants, realpathSync } from "node:fs"
import { basename, dirname, join } from "node:path"

/** The application's bundle, if it and the program that replaces it are where they belong. */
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
