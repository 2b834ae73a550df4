// Sets the variables that configure the agent server for this product. The cloud's addresses are settings, and stay
// unchanged.

import { existsSync } from "node:fs"
import { dirname, join } from "node:path"
import { pathToFileURL } from "node:url"
import { parse, type ParseError } from "jsonc-parser"
import { isRecord } from "#common/json.ts"
import { AUTH_FOLDER } from "#desktop/shell/storage/account/layout.ts"

interface ApplicationPaths {
  userDataPath: string
  packaged: boolean
  resourcesPath: string
  /** The folder of the build. `node_modules` is beside it. */
  appPath: string
}

export function configureQuorvel(paths: ApplicationPaths, environment = process.env) {
  environment["RZ_DESKTOP_ENV"] = "production"
  environment["RZ_AUTH_COOKIE_NAME"] ??= "supabase.auth.token"
  environment["QUORVEL_SESSION_MANAGED"] = "desktop"
  environment["QUORVEL_AUTH_DIR"] = join(paths.userDataPath, AUTH_FOLDER)
  // A gateway has its own list of models. Without one, the user's own catalogue must work.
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

/**
 * Adds the desktop's plugin and skills to the user's inline configuration for the agent server. Applying this to its
 * own output changes nothing, which is needed because a relaunched app inherits the output.
 */
export function withDesktopPlugin(text: string | undefined, bundle: string, skillsFolder: string) {
  const errors: ParseError[] = []
  const config: unknown = parse(text || "{}", errors, { allowTrailingComma: true })
  if (errors.length > 0 || !isRecord(config)) throw new Error("Invalid KESTRUNE_CONFIG_CONTENT")
  const plugin = withPlugin(config["plugin"], pathToFileURL(bundle).href)
  const skills = withSkills(config["skills"], skillsFolder)
  const permission = withBrowserPermission(config["permission"])
  return JSON.stringify({ ...config, skills, permission, share: "disabled", plugin })
}

function withPlugin(plugins: unknown = [], specifier: string): unknown[] {
  if (!Array.isArray(plugins)) throw new Error("Invalid Kestrune plugin list")
  const isListed = plugins.some((entry) => (Array.isArray(entry) ? entry[0] : entry) === specifier)
  return isListed ? plugins : [...plugins, specifier]
}

function withSkills(skills: unknown = {}, folder: string) {
  if (isTextList(skills)) return [...new Set([...skills, folder])]
  if (!isRecord(skills)) throw new Error("Invalid Kestrune skills configuration")
  const { paths = [] } = skills
  if (!isTextList(paths)) throw new Error("Invalid Kestrune skill paths")
  return { ...skills, paths: [...new Set([...paths, folder])] }
}

function withBrowserPermission(permission: unknown = {}) {
  const rules = typeof permission === "string" ? { "*": permission } : permission
  if (!isRecord(rules)) throw new Error("Invalid Kestrune permission configuration")
  return { ...rules, quorvel_browser: rules["quorvel_browser"] ?? (rules["*"] === "deny" ? "deny" : "ask") }
}

const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === "string")
