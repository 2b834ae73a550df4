// The keys under which the tools, prompts and resources of all servers are offered.

import { Hash } from "#server/runtime/hash.ts"

/** Providers reject the whole request if one tool name is longer. */
const maxToolName = 64

/**
 * Replaces characters that tool names may not contain. Letters outside ASCII become a hash, because with underscores
 * all Chinese names would be the same.
 */
export const sanitize = (name: string) =>
  name.replace(/\P{ASCII}+/gu, (letters) => `u${Hash.fast(letters).slice(0, 6)}`).replace(/[^\w-]/g, "_")

/** Whether `sanitize` replaces letters of the key by a hash. */
export const hasNonAscii = (originalKey: string) => /\P{ASCII}/u.test(originalKey)

export function toolName(name: string) {
  const key = sanitize(name)
  if (key.length <= maxToolName) return key
  const ending = `_${Hash.fast(key).slice(0, 6)}`
  return key.slice(0, maxToolName - ending.length) + ending
}

export const toolKey = (server: string, tool: string) => toolName(`${server}_${tool}`)

/** The name of a slash command. It keeps the letters of all scripts, because the user reads and types it. */
export const promptKey = (...names: readonly [server: string, prompt: string]) =>
  names.map((name) => name.replace(/[^\p{L}\p{M}\p{N}_-]/gu, "_")).join(":")

export const resourceKey = (server: string, uri: string) =>
  `${server.replaceAll("%", "%25").replaceAll(":", "%3A")}:${uri}`
