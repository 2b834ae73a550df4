// Stores, for each conversation, which cookie scopes its browser has used and which page was open.

import { restorableBrowserURL } from "#renderer/browser/address.ts"
import { readLocal, removeLocal, writeLocal } from "#renderer/platform/storage/local.ts"

const scopeKey = (conversation: string) => `quorvel.research-browser.session:${conversation || "default"}`
/** Scopes that the conversation used before it reconnected. Their folders are deleted together with it. */
const earlierScopesKey = (conversation: string) => `quorvel.research-browser.left:${conversation || "default"}`
const addressKey = (conversation: string) => `quorvel.research-browser.address:${conversation || "default"}`

/** Returns the scope of the tabs' cookies: the conversation's own id, unless it has reconnected or began as a draft. */
export function browserScope(conversation: string) {
  const stored = readLocal(scopeKey(conversation))
  return typeof stored === "string" && /^(recovery|draft)-[\da-f-]{36}$/.test(stored) ? stored : conversation
}

function earlierScopes(conversation: string) {
  const stored = readLocal(earlierScopesKey(conversation))
  return Array.isArray(stored) ? stored.filter((scope) => typeof scope === "string") : []
}

/** Starts a new scope, and thus without the old cookies. */
export function renewBrowserScope(conversation: string) {
  writeLocal(earlierScopesKey(conversation), [...earlierScopes(conversation), browserScope(conversation)])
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

/** Hands the draft's tabs and sign-ins over to the session that the draft has become. */
export function adoptBrowser(draft: string, session: string) {
  const address = readLocal(addressKey(draft))
  // The browser was never opened for this draft.
  if (address === undefined) return
  writeLocal(scopeKey(session), browserScope(draft))
  writeLocal(earlierScopesKey(session), earlierScopes(draft))
  writeLocal(addressKey(session), address)
}

/** Returns the scopes whose folders can be deleted; none if the browser was never opened. */
export function forgetBrowser(conversation: string) {
  if (readLocal(addressKey(conversation)) === undefined) return []
  const scopes = [...earlierScopes(conversation), browserScope(conversation)]
  for (const key of [scopeKey, earlierScopesKey, addressKey]) removeLocal(key(conversation))
  return scopes
}
