// What the documents home calls in the main process, and the records that it gets.

import type { QuorvelApi } from "#common/bridge.ts"
import type { DesktopFailure, DesktopResult } from "#common/bridge/result.ts"
import { failed } from "#renderer/platform/failed.ts"

export interface DocumentsBridge extends Pick<QuorvelApi, "manageProject" | "importDocuments"> {
  latex: Pick<QuorvelApi["latex"], "projects" | "project" | "trashedProjects" | "restoreProject" | "purgeProject">
  /** Without it the home shows nothing of writing documents, spreadsheets and decks. */
  word?: WritingBridge
}

export type WritingBridge = Pick<QuorvelApi["word"], "execute">

export const UNAVAILABLE: DesktopFailure = { ok: false, code: "unavailable" }

/** A call that is rejected, or that the bridge lacks, is a failure like any other. */
export const answerOf = async <Value>(call: Promise<DesktopResult<Value>> | undefined) =>
  (await call?.catch(failed("ask for the account's documents"))) ?? UNAVAILABLE
