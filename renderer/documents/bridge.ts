// The part of the desktop bridge that the documents home uses.

import type { QuorvelApi } from "#common/bridge/bridge.ts"
import type { DesktopFailure, DesktopResult } from "#common/bridge/result.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export interface DocumentsBridge extends Pick<
  QuorvelApi,
  "manageProject" | "importDocuments" | "subscribeDocumentImport"
> {
  latex: Pick<QuorvelApi["latex"], "projects" | "project" | "trashedProjects" | "restoreProject" | "purgeProject">
  /** If missing, the home shows only LaTeX projects: no writing documents, spreadsheets or decks. */
  word?: WritingBridge
}

export type WritingBridge = Pick<QuorvelApi["word"], "execute">

export const UNAVAILABLE: DesktopFailure = { ok: false, code: "unavailable" }

/** Turns a rejected call, or one that the bridge doesn't offer, into a failure result. */
export const answerOf = async <Value>(call: Promise<DesktopResult<Value>> | undefined) =>
  (await call?.catch(logFailure("ask for the account's documents"))) ?? UNAVAILABLE
