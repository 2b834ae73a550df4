// The names under which the items of all servers are offered side by side.

import { Hash } from "#server/runtime/hash.ts"

/** Providers refuse a whole request for one longer tool name. */
const maxToolName = 64

/** Fit for a tool's name. Letters outside ASCII become a digest: as underscores, Chinese names would all be alike. */
export const sanitize = (name: string) =>
  name.replace(/\P{ASCII}+/gu, (letters) => `u${Hash.fast(letters).slice(0, 6)}`).replace(/[^\w-]/g, "_")

/** Whether a key has digests where the written name has letters that a person would want to read. */
export const hidesLetters = (writtenKey: string) => /\P{ASCII}/u.test(writtenKey)

export function toolName(name: string) {
  const key = sanitize(name)
  return key.length <= maxToolName ? key : `${key.slice(0, maxToolName - 7)}_${Hash.fast(key).slice(0, 6)}`
}

export const toolKey = (server: string, tool: string) => toolName(`${server}_${tool}`)

/** The name of a slash command. The user reads and types it, so letters of every script stay. */
export const promptKey = (...names: readonly [server: string, prompt: string]) =>
  names.map((name) => name.replace(/[^\p{L}\p{M}\p{N}_-]/gu, "_")).join(":")

export const resourceKey = (server: string, uri: string) =>
  `${server.replaceAll("%", "%25").replaceAll(":", "%3A")}:${uri}`
