// The handlers for all requests of `api.quorvel`.

import { app, type BrowserWindow, dialog } from "electron"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import type { FileDialogs } from "#desktop/shell/files/dialogs.ts"
import { knowledgeOperations } from "#desktop/workbench/knowledge/operations.ts"
import { latexOperations } from "#desktop/workbench/latex/operations.ts"
import { login, logout, signedInAccount } from "#desktop/workbench/operations/account.ts"
import { billingHistory, sessionBilling, usage } from "#desktop/workbench/operations/billing.ts"
import { checkConnection, modelPrices } from "#desktop/workbench/operations/connection.ts"
import { createDesktopDocumentImport } from "#desktop/workbench/operations/import.ts"
import { reviewOperations } from "#desktop/workbench/operations/review.ts"
import { taskOperations } from "#desktop/workbench/operations/tasks.ts"
import type { DesktopRuntime } from "#desktop/workbench/runtime.ts"
import { workspaceTabs } from "#desktop/workbench/tabs/host.ts"
import { viewOperations } from "#desktop/workbench/view/operations.ts"
import { writingOperations } from "#desktop/workbench/writing/operations.ts"
import { createWritingViews } from "#desktop/workbench/writing/view.ts"

/** Takes a promise, because windows must open before the runtime is ready: it may wait for a slow login shell. */
export function createQuorvelDesktop(runtime: Promise<DesktopRuntime>, dialogs: FileDialogs) {
  // Turns an operation that takes the runtime first into a handler that takes the caller first.
  // The caller is dropped and the other values pass through, so a request with (caller, x) runs
  // operation(runtime, x). Requests that arrive early wait for the runtime, and if it fails to
  // start, each of them rejects.
  const serve =
    <Values extends unknown[], Answer>(operation: (runtime: DesktopRuntime, ...values: Values) => Promise<Answer>) =>
    async (_: Caller, ...values: Values) =>
      operation(await runtime, ...values)
  // Adds a message box to the given file dialogs, and sends progress to the window that the import
  // was started from.
  const importDocuments = createDesktopDocumentImport<BrowserWindow>(
    runtime,
    { ...dialogs, showMessageBox: (window, options) => dialog.showMessageBox(window, options) },
    (window, progress) => pushEvent(window, "quorvel.subscribeDocumentImport", progress)
  )
  // The views work with the same handler object that is spread into the result below.
  const writing = writingOperations(runtime)
  const writingViews = createWritingViews(writing)

  // Operations that need the window, such as login, are written out, since serve drops the caller.
  // In an object literal the later entry wins, so a group that repeats the name of an earlier one
  // replaces that handler. The writing views are a single instance: followWriting configures the
  // same one that viewOperations receives.
  return {
    "quorvel.services": serve(services),
    "quorvel.info": serve(info),
    "quorvel.login": async ({ window }) => login(await runtime, window),
    "quorvel.logout": serve(logout),

    "quorvel.usage": serve(usage),
    "quorvel.billingHistory": serve(billingHistory),
    "quorvel.sessionBilling": serve(sessionBilling),

    "quorvel.connection.check": serve(checkConnection),
    "quorvel.connection.modelPrices": serve(modelPrices),

    ...knowledgeOperations(runtime),
    ...taskOperations(runtime),
    ...latexOperations(runtime, dialogs),
    ...reviewOperations(runtime, app),
    ...workspaceTabs(runtime),
    ...writing,
    "bridge.followWriting": ({ window }, labels) => writingViews.configure(window, labels),
    ...viewOperations(runtime, writingViews),
    "quorvel.importDocuments": ({ window }, mode) => importDocuments(window, mode)
  } satisfies Partial<Handlers>
}

/**
 * Reduces both settings to booleans, so the page learns whether they exist but not what they
 * contain. A gateway that is undefined gives false.
 */
const services = async ({ local, client }: DesktopRuntime) => ({ local: !!local, gateway: !!client.config.gateway })

/**
 * The properties are evaluated in order, so signInLost is read after the account lookup has
 * finished and includes a loss that was noticed during it.
 */
const info = async (runtime: DesktopRuntime) => ({
  environment: runtime.environment,
  urls: runtime.products.urls,
  account: await signedInAccount(runtime),
  signInLost: runtime.adoption.wasLost(),
  release: { version: app.getVersion() }
})
