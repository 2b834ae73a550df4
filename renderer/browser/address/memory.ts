// What is kept of a conversation's browser: where its cookies lie, and which page was open.

import { readLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import { restorableBrowserURL } from "./address.ts"

const scopeKey = (conversation: string) => `quorvel.research-browser.session:${conversation || "default"}`
const addressKey = (conversation: string) => `quorvel.research-browser.address:${conversation || "default"}`

/** Names the folder of the tabs' cookies: the conversation's own, unless it has begun anew or was a draft. */
export function browserScope(conversation: string) {
  const stored = readLocal(scopeKey(conversation))
  return typeof stored === "string" && /^(recovery|draft)-[\da-f-]{36}$/.test(stored) ? stored : conversation
}

/** Leaves the old cookies behind. */
export function renewBrowserScope(conversation: string) {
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
  writeLocal(addressKey(session), savedURL(draft))
}
