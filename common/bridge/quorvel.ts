// The operations of the product, `api.quorvel`. Each row adds a function for the page, and requires a handler in the
// main process.

import type { AccountScope, DesktopAccount, DesktopInfo, DesktopServices, EntryStage } from "#common/bridge/account.ts"
import { APPROVAL_REQUESTS } from "#common/bridge/approval.ts"
import { BROWSER_EVENTS, BROWSER_REQUESTS } from "#common/bridge/browser.ts"
import { KNOWLEDGE_REQUESTS } from "#common/bridge/knowledge.ts"
import { LATEX_REQUESTS } from "#common/bridge/latex.ts"
import type { DesktopFailure, DesktopResult } from "#common/bridge/result.ts"
import { REVIEW_REQUESTS } from "#common/bridge/review.ts"
import { event, request, scoped } from "#common/bridge/row.ts"
import { TABS_EVENTS, TABS_REQUESTS } from "#common/bridge/tabs.ts"
import { TASK_EVENTS, TASK_REQUESTS } from "#common/bridge/tasks.ts"
import { VIEWS_EVENTS, VIEWS_REQUESTS } from "#common/bridge/views.ts"
import { WRITING_EVENTS, WRITING_REQUESTS } from "#common/bridge/writing.ts"
import type { Usage } from "#common/cloud/account.ts"
import type { BillingTurn, SessionBill } from "#common/cloud/billing.ts"
import type { CoinHistory } from "#common/cloud/coins.ts"
import type { DocumentImportMode, DocumentImportProgress, DocumentImportResult } from "#common/cloud/import.ts"
import type { PriceRow } from "#common/cloud/price.ts"
import type { ListedFile } from "#common/records/file.ts"

export interface ServedFile {
  name: string
  /** A web address, to be requested with these headers. */
  address: string
  headers: Record<string, string>
}

export const QUORVEL_REQUESTS = {
  /** Waits only for the settings, never for the network. */
  "quorvel.services": request<() => DesktopServices>("quorvel-services"),
  /** Rejects only if the sign-in can't be checked and there is no saved session either. */
  "quorvel.info": request<() => DesktopInfo>("quorvel-info"),
  /** After a change of the account every page is reloaded, the caller's once it has received the answer. */
  "quorvel.login": request<() => DesktopResult<DesktopAccount, { reload: boolean }>>("quorvel-login"),
  "quorvel.logout": request<() => DesktopResult<null, { reload: boolean }>>("quorvel-logout"),
  "quorvel.entryStage": request<(stage: EntryStage) => void>("entry-stage"),

  "quorvel.usage": request<(scope: AccountScope) => DesktopResult<Usage>>("quorvel-usage"),
  /** Pages are counted from 1. */
  "quorvel.billingHistory": request<(page: number) => DesktopResult<CoinHistory>>("quorvel-billing-history"),
  "quorvel.sessionBilling":
    request<(sessionID: string, turns?: readonly BillingTurn[]) => DesktopResult<SessionBill>>(
      "quorvel-session-billing"
    ),

  /** Empty without a gateway. */
  "quorvel.connection.modelPrices": request<() => PriceRow[]>("quorvel-model-prices"),
  "quorvel.connection.check": request<() => { ok: true } | DesktopFailure>("quorvel-connection-check"),

  /** Shows the open dialog, and asks for confirmations itself. Never rejects. */
  "quorvel.importDocuments": request<(mode: DocumentImportMode) => DocumentImportResult>("quorvel-import-documents"),

  "quorvel.managedWorkspace.ensure": scoped<(id: string) => string>("managed-workspace-ensure"),
  "quorvel.managedWorkspace.list": scoped<() => string[]>("managed-workspace-list"),
  "quorvel.managedWorkspace.inspect": scoped<(directory: string) => { managed: boolean }>("managed-workspace-inspect"),
  "quorvel.managedWorkspace.files": scoped<(directory: string) => readonly ListedFile[]>("managed-workspace-files"),
  "quorvel.managedWorkspace.read":
    scoped<(directory: string, path: string) => { type: "text"; content: string; encoding: "base64" }>(
      "managed-workspace-read"
    ),
  /** Returns false if the user has chosen no place. */
  "quorvel.managedWorkspace.save":
    scoped<(directory: string, path: string) => boolean | "file-in-use">("managed-workspace-save"),
  /** The same for a file that only an agent server on another computer can read. */
  "quorvel.managedWorkspace.saveFromServer": scoped<(file: ServedFile) => boolean | "file-in-use">(
    "managed-workspace-save-from-server"
  ),
  "quorvel.managedWorkspace.reveal": scoped<(directory: string, path?: string) => boolean>("managed-workspace-reveal"),

  ...APPROVAL_REQUESTS,
  ...BROWSER_REQUESTS,
  ...KNOWLEDGE_REQUESTS,
  ...LATEX_REQUESTS,
  ...REVIEW_REQUESTS,
  ...TASK_REQUESTS,
  ...TABS_REQUESTS,
  ...VIEWS_REQUESTS,
  ...WRITING_REQUESTS
}

export const QUORVEL_EVENTS = {
  /** Null after the sign-in was lost. The same account is sent again once its name is known. */
  "quorvel.subscribeAccount": event<DesktopAccount | null>("quorvel-account"),
  /** Sent to the window that imports, once the user has chosen what. */
  "quorvel.subscribeDocumentImport": event<DocumentImportProgress>("quorvel-document-import"),
  ...BROWSER_EVENTS,
  ...TABS_EVENTS,
  ...TASK_EVENTS,
  ...VIEWS_EVENTS,
  ...WRITING_EVENTS
}
