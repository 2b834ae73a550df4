// Adds the desktop's plugin and skills to whatever inline configuration the user has set for the agent server.

import { pathToFileURL } from "node:url"
import { parse, type ParseError } from "jsonc-parser"
import { isRecord } from "#common/json.ts"

/** A second pass over its own output changes nothing: a relaunched app inherits that output. */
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
