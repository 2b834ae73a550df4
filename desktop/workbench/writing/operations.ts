// The handlers for requests about writing documents.

import type { DesktopAccount } from "#common/bridge/account.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { WRITING_REQUESTS, WritingCommand, WritingTicket } from "#common/bridge/writing.ts"
import { isRecord, type JsonRecord, optionalText, recordOf } from "#common/json.ts"
import { recordsOf, resourceRows, uniqueBy } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import { collaborationURL } from "#desktop/workbench/latex/collaboration.ts"
import { runAsAccount, type SignedIn } from "#desktop/workbench/run-as-account.ts"
import type { SignInSync } from "#desktop/workbench/sign-in/sync.ts"
import { isWritingID, uploadWriting, writingFile } from "#desktop/workbench/writing/files.ts"
import { writingFailureCode, WritingRefusal } from "#desktop/workbench/writing/refusal.ts"
import { writingPath, type WritingRequest, writingRoutes } from "#desktop/workbench/writing/routes.ts"

interface WritingRuntime extends SignedIn {
  client: QuorvelClient
  sync: Pick<SignInSync, "ensure" | "sharedSession">
}

/**
 * What a handler works with once the account is confirmed. `userID` is the account's, and `send`
 * passes it with each request.
 */
interface Scope extends WritingRuntime {
  account: DesktopAccount
  userID: string
  send: (request: WritingRequest) => Promise<unknown>
}

type Page = Pick<Caller, "folder">
type Name = Exclude<keyof typeof WRITING_REQUESTS, `bridge.${string}`>

/**
 * The long limit applies to requests that don't set their own.
 */
const TIMEOUT_MS = 300_000
const LIST_TIMEOUT_MS = 30_000
const TICKET_TIMEOUT_MS = 10_000

/**
 * Takes a promise, so the handlers can be registered before the runtime is ready, and a call waits
 * for it. Nearly all of them go through `run`, which confirms the account, builds the scope and
 * turns failures into codes.
 */
export function writingOperations(pendingRuntime: Promise<WritingRuntime>) {
  async function run<Value>({ folder }: Page, work: (scope: Scope) => Promise<Value>): Promise<DesktopResult<Value>> {
    const runtime = await pendingRuntime
    async function begin(account: DesktopAccount) {
      // Throws if the account has changed while it was confirmed.
      folder()
      const { userID } = account
      // Binds the confirmed user to the request, so routes needn't know about accounts.
      const send = ({ method, path, payload, timeoutMs = TIMEOUT_MS }: WritingRequest) =>
        runtime.client.request(method, path, { payload, userID, timeoutMs })
      return work({ ...runtime, account, userID, send })
    }
    return runAsAccount(runtime, begin, { failed: writingFailureCode })
  }

  // Turns a function of a scope and values into a handler of a page and the same values. The types
  // of the values are inferred from the function.
  const serve =
    <Values extends unknown[], Value>(work: (scope: Scope, ...values: Values) => Promise<Value>) =>
    (page: Page, ...values: Values) =>
      run(page, (scope) => work(scope, ...values))

  const executeAsAccount = serve(execute)
  // Gets `run` itself instead of going through `serve`, because it has to queue its calls before
  // the account is confirmed.
  const select = createWritingSelect(run<null>)

  // "capabilities" is answered at once, without a runtime or an account. The other commands need
  // both.
  return {
    "quorvel.word.execute": async (page, command) =>
      command.op === "capabilities" ? { ok: true, value: { projectTrash: true } } : executeAsAccount(page, command),
    "quorvel.word.select": select,
    "quorvel.word.collaboration": serve(writingTicket),
    "quorvel.word.upload": serve(uploadWriting),
    "quorvel.word.file": serve(writingFile),

    "quorvel.writing.projects": serve(({ client, userID }) => client.writingProjects({ userID })),
    "quorvel.writing.documents": serve(({ client, userID }, projectID) =>
      client.writingDocuments(projectID, { userID })
    ),
    "quorvel.writing.document": serve(({ client, userID }, id) => client.writingDocument(id, { userID })),
    "quorvel.writing.select": (page: Page, documentID: string | null) => select(page, documentID),
    "quorvel.writing.pending": serve(({ send }, documentID) => send(writingRoutes.pending({ documentID }))),
    "quorvel.writing.review": serve(({ client, userID }, document_id, batch_id, action, block_ids) =>
      client.ecosystem("writing.review", { document_id, action, batch_id, block_ids }, { userID })
    )
  } satisfies Pick<Handlers, Name>
}

/**
 * Handles the commands that need more than one request or a method of the client first, and sends
 * the rest through the route table.
 */
async function execute({ client, userID, send }: Scope, command: WritingCommand) {
  if (command.op === "projects") return { projects: await listProjects(send) }
  if (command.op === "adoptSessionProject") {
    await client.adoptSessionProject(command.from, command.to, userID)
    return {}
  }
  // Only a document without content is created this way. An empty object counts as content and
  // goes to the route table.
  if (command.op === "createDocument" && command.content === undefined) {
    const { title, docType = "prose", sessionID, projectID } = command
    return client.createSessionDocument({ title, docType, sessionID, projectID, userID })
  }
  // The command comes from a page, so its name is checked at run time. Own properties only:
  // "toString" must not be taken for a route.
  if (!Object.hasOwn(writingRoutes, command.op)) throw new WritingRefusal("unavailable")
  const route = writingRoutes[command.op as keyof typeof writingRoutes] as (given: WritingCommand) => WritingRequest
  const answer = await send(route(command))
  // The pages rely on these properties, so they are checked here.
  if (command.op === "documents") return { documents: resourceRows(answer, "documents", "items") }
  if (command.op === "trashedProjects") return { projects: resourceRows(answer, "projects", "items") }
  // Without this check, a response such as a maintenance message would reach the page as if it
  // were a document.
  if (command.op === "document" && !isRecord(recordOf(answer)["document"])) throw new Error("Lambrek文稿格式异常")
  return answer
}

/**
 * Returns the user's own and shared projects. One that is in both lists appears once, with the role of the shared one.
 */
async function listProjects(send: Scope["send"]) {
  // A response without the expected list makes the whole command fail, so a page can't mistake it
  // for having no projects.
  const list = async (name: string) => {
    const answer = await send({ method: "GET", path: `/writing/${name}?limit=200`, timeoutMs: LIST_TIMEOUT_MS })
    return recordsOf(resourceRows(answer, "projects", "items"))
  }
  const ownProjects = await list("projects")
  const sharedProjects = await list("shared-projects")
  // The shared projects come last because the later entry wins for an id that is in both lists. An
  // own role of a shared project has priority over `collaborate_role`, and without either the user
  // is taken for a viewer.
  const withRoles = [
    ...ownProjects.map((project) => ({ ...project, my_role: "owner" })),
    ...sharedProjects.map((project) => ({
      ...project,
      my_role: project["my_role"] ?? project["collaborate_role"] ?? "viewer"
    }))
  ]
  return uniqueBy(withRoles, (project: JsonRecord) => project["id"])
}

/**
 * Returns what a page needs to join the shared text of a document, or null if no collaboration server is configured.
 */
async function writingTicket({ client, sync, account }: Scope, documentID: string): Promise<WritingTicket | null> {
  // Refuses a malformed id before the session is read or a request is sent.
  if (!isWritingID(documentID)) throw new WritingRefusal("invalid")
  const url = collaborationURL()
  if (!url) return null
  const token = (await sync.sharedSession())?.access_token
  if (!token) throw new WritingRefusal("login")

  const { userID } = account
  const read = async (path: string) =>
    recordOf(await client.request("GET", path, { userID, timeoutMs: TICKET_TIMEOUT_MS }))
  const { role } = await read(`/writing/hocuspocus/auth?document_id=${encodeURIComponent(documentID)}`)
  const { name, color_idx: colorIndex } = await read(writingPath("documents", documentID, "collab-identity"))
  // An empty name is skipped too: the account's name is next, then the user ID.
  return { url, token, documentID, userID, name: optionalText(name) || account.name || userID, role, colorIndex }
}

/**
 * Selects the document on which the agent works, either for one conversation or for all others. If there are several
 * calls at once, only the last one is executed.
 */
function createWritingSelect(run: (page: Page, work: (scope: Scope) => Promise<null>) => Promise<DesktopResult<null>>) {
  /** The latest call for each conversation. */
  const newest = new Map<string, Promise<DesktopResult<null>>>()

  return (page: Page, documentID: string | null | undefined, sessionID?: string | null, accountID?: string) => {
    // All calls without a conversation share the empty key, so they queue among themselves and
    // don't hold up those of a conversation.
    const key = sessionID ?? ""
    // `call` is assigned below, but this is first called in a later microtask, when it has its
    // value.
    const isNewest = () => newest.get(key) === call
    // allSettled waits for the previous call and ignores its failure, so a refused selection
    // doesn't block the next one. Without a previous call it resolves with undefined.
    const call = Promise.allSettled([newest.get(key)]).then(() =>
      // Checked after the account is confirmed, because concurrent calls arrive one after another.
      run(page, (scope) => {
        if (!isNewest()) throw new WritingRefusal("superseded")
        return select(scope, documentID, sessionID, accountID)
      })
    )
    // Stored in the same tick as the call, so the next call finds it and queues behind it.
    newest.set(key, call)
    // Only the newest call removes the entry. If an earlier one did, the call waiting behind it
    // would no longer find itself in the map and would be refused as superseded.
    return call.finally(() => isNewest() && newest.delete(key))
  }
}

async function select(
  { client, userID }: Scope,
  documentID: string | null | undefined,
  sessionID?: string | null,
  accountID?: string
) {
  // A page can name the account for which it makes the selection. If another one is signed in,
  // nothing is written.
  if (accountID && accountID !== userID) throw new WritingRefusal("login")
  // For a conversation, the client returns the resulting selection, which must be the requested
  // document. When the selection is cleared there is nothing to compare, so a different empty
  // value isn't an error.
  if (!sessionID) await client.writingSelection(documentID)
  else if ((await client.wordSelection(sessionID, documentID, userID)) !== documentID && documentID)
    throw new WritingRefusal("invalid")
  return null
}
