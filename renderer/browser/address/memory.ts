// What is kept of a conversation's browser: where its cookies lie, and which page was open.

import { restorableBrowserURL } from "#renderer/browser/address/address.ts"
import { readLocal, removeLocal, writeLocal } from "#renderer/platform/storage/local.ts"

const scopeKey = (conversation: string) => `quorvel.research-browser.session:${conversation || "default"}`
/** The folders that a conversation has left for a new one. */
const leftKey = (conversation: string) => `quorvel.research-browser.left:${conversation || "default"}`
const addressKey = (conversation: string) => `quorvel.research-browser.address:${conversation || "default"}`

/** Names the folder of the tabs' cookies: the conversation's own, unless it has begun anew or was a draft. */
export function browserScope(conversation: string) {
  const stored = readLocal(scopeKey(conversation))
  return typeof stored === "string" && /^(recovery|draft)-[\da-f-]{36}$/.test(stored) ? stored : conversation
}

function leftScopes(conversation: string) {
  const stored = readLocal(leftKey(conversation))
  return Array.isArray(stored) ? stored.filter((scope) => typeof scope === "string") : []
}

/** Leaves the old cookies behind. */
export function renewBrowserScope(conversation: string) {
  writeLocal(leftKey(conversation), [...leftScopes(conversation), browserScope(conversation)])
  const scope = `recovery-${crypto.randomUUID()}`
  writeLocal(scopeKey(conversation), scope)
  return scope
}

export function savedURL(conversation: string) {
  const stored = readLocal(addressKey(conversation))
  return restorableBrowserURL(typeof stored === "string" ? stored : undefined)
}

export function saveURL(conversation: string, address: string) {
  if (restorableBrowserURL(address) === address) writeLocal(addressKey(conversation), address)
}

/** The session goes on with the draft's tabs and sign-ins. */
export function adoptBrowser(draft: string, session: string) {
  // Nothing was opened beside this draft.
  if (readLocal(addressKey(draft)) === undefined) return
  writeLocal(scopeKey(session), browserScope(draft))
  writeLocal(leftKey(session), leftScopes(draft))
  writeLocal(addressKey(session), savedURL(draft))
}

/** Gives the folders of a conversation that is gone, if anything was opened beside it. */
export function forgetBrowser(conversation: string) {
  if (readLocal(addressKey(conversation)) === undefined) return []
  const scopes = [...leftScopes(conversation), browserScope(conversation)]
  for (const key of [scopeKey, leftKey, addressKey]) removeLocal(key(conversation))
  return scopes
}
