// The variables that make the agent server Quorvel's. The cloud's addresses are settings, and are left as they are.

import { existsSync } from "node:fs"
import { dirname, join } from "node:path"
import { withDesktopPlugin } from "#desktop/shell/environment/inline-config.ts"
import { AUTH_FOLDER } from "#desktop/shell/storage/account/layout.ts"

interface ApplicationPaths {
  userDataPath: string
  packaged: boolean
  resourcesPath: string
  /** The folder of the build, which lies beside `node_modules`. */
  appPath: string
}

export function configureQuorvel(paths: ApplicationPaths, environment = process.env) {
  environment["RZ_DESKTOP_ENV"] = "production"
  environment["RZ_AUTH_COOKIE_NAME"] ??= "supabase.auth.token"
  environment["QUORVEL_SESSION_MANAGED"] = "desktop"
  environment["QUORVEL_AUTH_DIR"] = join(paths.userDataPath, AUTH_FOLDER)
  // A gateway brings its own models. Without one, a catalogue that the user has named must work.
  if (environment["QUORVEL_MODEL_GATEWAY_URL"]) environment["KESTRUNE_DISABLE_MODELS_FETCH"] = "1"

  const bundle = join(paths.packaged ? paths.resourcesPath : join(paths.appPath, "resources"), "quorvel", "plugin.js")
  if (!existsSync(bundle)) throw new Error("Quorvel plugin bundle is missing; run the Quorvel build script")

  const computerUse = computerUsePath(paths)
  if (existsSync(computerUse)) environment["QUORVEL_COMPUTER_USE_PATH"] = computerUse
  else delete environment["QUORVEL_COMPUTER_USE_PATH"]

  const skills = join(dirname(bundle), "skills")
  if (!existsSync(join(skills, "academic-browser", "SKILL.md")))
    throw new Error("Bundled academic browser skill is missing")

  environment["KESTRUNE_CONFIG_CONTENT"] = withDesktopPlugin(environment["KESTRUNE_CONFIG_CONTENT"], bundle, skills)
  environment["QUORVEL_PLUGIN_PATH"] = bundle
}

function computerUsePath({ packaged, resourcesPath, appPath }: ApplicationPaths) {
  const folder = packaged
    ? join(resourcesPath, "quorvel", "computer-use")
    : join(appPath, "..", "node_modules", "open-computer-use", "dist")
  if (process.platform === "darwin") return join(folder, "Open Computer Use.app/Contents/MacOS/OpenComputerUse")
  const [system, suffix] = process.platform === "win32" ? (["windows", ".exe"] as const) : (["linux", ""] as const)
  const variant = packaged ? [] : [system, process.arch === "arm64" ? "arm64" : "amd64"]
  return join(folder, ...variant, `open-computer-use${suffix}`)
}
