// The knowledge pages of the chat product, which have to be prepared before they can be shown.

import { setTimeout as sleep } from "node:timers/promises"
import type { WebContents } from "electron"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import type { KnowledgeSource } from "#desktop/workbench/injected/contract.ts"
import { runInWorld } from "#desktop/workbench/view/inject.ts"

const READY_TIMEOUT_MS = 15_000
const CHECK_INTERVAL_MS = 150

export function knowledgeSource(address: string): KnowledgeSource | undefined {
  const { pathname = "" } = URL.parse(address) ?? {}
  if (pathname === "/subscription/requests") return "expo"
  return /^\/journal(\/|$)/.test(pathname) ? "journal" : undefined
}

/** A knowledge page requests to be closed by navigating to "/". */
export function closesKnowledgeSource(requested: string, next: string) {
  const url = URL.parse(next)
  return url?.pathname === "/" && url.origin === URL.parse(requested)?.origin && !!knowledgeSource(requested)
}

/** Returns false after a time limit, or if the page is no longer wanted. */
export async function waitKnowledge(page: WebContents, source: KnowledgeSource, isWanted: () => boolean) {
  const end = Date.now() + READY_TIMEOUT_MS
  while (isWanted() && Date.now() < end) {
    // The script fails if the page navigates, and gets no result if the page hangs.
    const isReady = runInWorld(page, "knowledge", "knowledge-ready", source).catch(() => false)
    if ((await resolvesWithin(end - Date.now(), isReady)) && (await isReady)) return true
    await sleep(CHECK_INTERVAL_MS)
  }
  return false
}
