// The handlers for requests about LaTeX projects.

import * as z from "zod/mini"
import type { Arguments } from "#common/bridge/bridge.ts"
import type { LATEX_REQUESTS, ProjectCommand } from "#common/bridge/latex.ts"
import type { CapabilityName } from "#common/cloud/capabilities.ts"
import { isRecord, optionalText, recordOf, textOf } from "#common/json.ts"
import { latexTransferPath } from "#common/latex/path.ts"
import { LATEX_TRASH_PAGE_SIZE } from "#common/latex/records.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { isReviewAction } from "#desktop/cloud/latex/review.ts"
import { localAddress } from "#desktop/cloud/local-name.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import { collaborationTicket } from "#desktop/workbench/latex/collaboration.ts"
import { exportProject, type SaveDialog } from "#desktop/workbench/latex/export.ts"
import { compiledPdf } from "#desktop/workbench/latex/pdf.ts"
import {
  type AccountRules,
  clientErrorCode,
  failure,
  runAsAccount,
  type SignedIn
} from "#desktop/workbench/run-as-account.ts"
import type { SignInSync } from "#desktop/workbench/sign-in/sync.ts"
import { translateLocalMessage } from "#desktop/workbench/translate-local-message.ts"

interface LatexRuntime extends SignedIn {
  client: QuorvelClient
  sync: Pick<SignInSync, "ensure" | "sharedSession">
}

/**
 * Used by `satisfies` at the end of the handlers, so a request that is declared but has no handler
 * here is a type error.
 */
type Name = keyof typeof LATEX_REQUESTS

/**
 * What a handler gets to work with. It is built anew for each request, since the window and the
 * user belong to that request.
 */
interface Scope extends LatexRuntime, Pick<Caller, "window"> {
  dialog: SaveDialog
  userID: string
  call: (name: CapabilityName, parameters: unknown) => Promise<unknown>
}

/**
 * A function instead of a fixed object, because some rules depend on the state of the runtime at
 * the moment of the request.
 */
type Rules = (runtime: LatexRuntime) => AccountRules

/** Reports the real error if the sign-in can't be confirmed, instead of "login". */
const reportErrorCode: Rules = () => ({ unconfirmed: clientErrorCode })
/**
 * Turns each failure of the work into "unavailable", for requests whose page has no use for the
 * reason.
 */
const hideErrorCode: Rules = () => ({ failed: () => "unavailable" })
/** Fails if the account changes while the sign-in is confirmed. */
const requireSameAccount: Rules = ({ adoption }) => ({ expected: adoption.current() ?? { userID: "" } })

/**
 * Takes the runtime as a promise, so the handlers can be registered before it is ready. A request
 * that comes early waits for it.
 */
export function latexOperations(pendingRuntime: Promise<LatexRuntime>, dialog: SaveDialog) {
  // Turns a piece of work into a handler: it waits for the runtime, lets runAsAccount establish
  // the user and then calls the work with a scope and the page's arguments. Work may simply throw,
  // because runAsAccount makes a failed result of it.
  const serve =
    <Values extends unknown[], Value>(work: (scope: Scope, ...values: Values) => Promise<Value>, rules?: Rules) =>
    async ({ window }: Pick<Caller, "window">, ...values: Values) => {
      const runtime = await pendingRuntime
      // The user is fixed here for the whole request. `call` sends this id along, so work that
      // uses it can't name another user by mistake.
      const scopeOf = (userID: string): Scope => ({
        ...runtime,
        window,
        dialog,
        userID,
        call: (name, parameters) => runtime.client.ecosystem(name, parameters, { userID })
      })
      // The rules are made before runAsAccount starts. requireSameAccount depends on this order:
      // it has to note the current account before the sign-in is confirmed, or it would compare
      // the new account with itself.
      return runAsAccount(runtime, ({ userID }) => work(scopeOf(userID), ...values), rules?.(runtime))
    }

  /** A handler that calls a capability with the project's id and further parameters. */
  const serveCapability = <Values extends unknown[] = []>(
    name: CapabilityName,
    parametersOf?: (...values: Values) => object
  ) =>
    serve(
      ({ call }, project_id: string, ...values: Values) => call(name, { project_id, ...parametersOf?.(...values) }),
      reportErrorCode
    )

  // This handler and the next are kept apart from the table, because their requests add a step
  // around them: one reshapes the answer, the other checks the file id first.
  const pdf = serve(({ client }, id: string) => compiledPdf(client, id), hideErrorCode)
  const ticket = serve(collaborationTicket, hideErrorCode)

  return {
    "quorvel.manageProject": serve(async ({ call }, command) => {
      // Converted inside the work, so an invalid command becomes a failed result and no capability
      // is called.
      const { name, parameters } = projectCommand(command)
      return call(name, parameters)
    }, reportErrorCode),

    "quorvel.latex.projects": serve(({ client, userID }, slice) => client.latexProjects(slice, { userID })),
    "quorvel.latex.project": serve(({ client, userID }, id) => client.latexProject(id, { userID })),
    "quorvel.latex.setMain": serveCapability("latex.set_main", (main_file) => ({ main_file })),
    "quorvel.latex.updateEngine": serve(
      ({ client, userID }, id, engine) => client.updateLatexEngine(id, engine, userID),
      requireSameAccount
    ),
    "quorvel.latex.exportProject": serve(exportProject, requireSameAccount),
    "quorvel.latex.deleteProject": serve(({ client }, id, account) => client.deleteLatexProject(id, account)),
    "quorvel.latex.trashedProjects": serve(({ client }, account) => client.latexTrashedProjects(account)),
    "quorvel.latex.restoreProject": serve(({ client }, id, account) => client.restoreLatexProject(id, account)),
    "quorvel.latex.purgeProject": serve(({ client }, id, account) => client.purgeLatexProject(id, account)),

    "quorvel.latex.files": serve(({ client, userID }, id) => client.latexFiles(id, { userID })),
    "quorvel.latex.read": serve(
      ({ client, userID }, id, path) => client.latexRead(id, path, { userID }).then(withReachableAddress),
      reportErrorCode
    ),
    "quorvel.latex.asset": serve(async ({ client, userID }, id, path) => {
      // Reading the file yields only its address and size. The bytes are fetched in a second
      // request, which gets both values.
      const { storage_url: url, size } = recordOf(await client.latexRead(id, path, { userID }))
      return new Uint8Array((await client.readLatexAsset(id, { url, size })).bytes)
    }),
    "quorvel.latex.save": serveCapability("latex.write", (path, content, expected_version) => ({
      path,
      content,
      expected_version
    })),
    "quorvel.latex.createFile": serveCapability("latex.create_file", (path) => ({
      path: requireNewPath(path),
      content: ""
    })),
    "quorvel.latex.createFolder": serve(({ client }, id, path, account) => client.createLatexFolder(id, path, account)),
    "quorvel.latex.uploadFile": serve(({ client }, id, file, account) => client.uploadLatexFile(id, file, account)),
    "quorvel.latex.renameFile": serveCapability("latex.rename_file", (old_path, path, version?) => ({
      old_path,
      new_path: requireNewPath(path),
      expected_version: version ?? undefined
    })),
    "quorvel.latex.deleteFile": serveCapability("latex.delete_file", (path) => ({ path })),
    "quorvel.latex.trash": serveCapability("latex.trash", (offset) => ({ offset, limit: LATEX_TRASH_PAGE_SIZE })),
    "quorvel.latex.restoreFile": serveCapability("latex.restore_file", (file_id) => ({ file_id })),
    "quorvel.latex.collaboration": (caller, fileID) =>
      /^[0-9a-f-]{20,}$/i.test(fileID) ? ticket(caller, fileID) : failure("unavailable"),

    "quorvel.latex.compile": serve(({ client, call }, project_id, mainFile?) =>
      mainFile ? client.compileReviewedLatex(project_id, mainFile) : call("latex.compile", { project_id })
    ),
    "quorvel.latex.status": serve(async ({ call }, project_id) => {
      // Anything but a list is passed on as it came, so an unexpected answer doesn't fail here.
      const jobs = await call("latex.status", { project_id })
      return Array.isArray(jobs) ? jobs.map(translateMessages) : jobs
    }, reportErrorCode),
    "quorvel.latex.log": serve(
      async ({ call }, project_id, job_id) => translateMessages(await call("latex.log", { project_id, job_id })),
      reportErrorCode
    ),
    "quorvel.latex.cancelCompile": serve(
      ({ client, userID }, id, job) => client.cancelLatexCompile(id, job, userID),
      requireSameAccount
    ),
    "quorvel.latex.pdf": async (caller, id) => {
      // The work returns the bytes and the job together, but the page expects the bytes as `value`
      // and the job beside it. A project that was never compiled has no value and is answered with
      // "unavailable". `job` is left out if the id is empty or undefined.
      const answer = await pdf(caller, id)
      if (!answer.ok) return answer
      if (!answer.value) return failure("unavailable")
      const { bytes, jobID } = answer.value
      return { ok: true, value: bytes, ...(jobID && { job: jobID }) }
    },
    "quorvel.latex.synctex": serve(({ client }, id, point, job?) => client.latexSynctex(id, point, optionalText(job))),
    "quorvel.latex.synctexView": serve(({ client }, id, source, job?) =>
      client.latexSynctexView(id, source, optionalText(job))
    ),

    "quorvel.latex.pending": serveCapability("latex.pending"),
    "quorvel.latex.reviewEdits": serve(({ client }, id, selection, action, accountID) =>
      client.reviewLatexEdits(id, { selection, action, accountID })
    ),
    "quorvel.latex.review": serve(async ({ call }, project_id, batch_id, action) => {
      // The action becomes part of the capability's name. Without this check, "compile" would call
      // `latex.compile` instead of a review.
      if (!isReviewAction(action)) throw new Error("Invalid review action")
      return call(`latex.${action}`, { project_id, batch_id })
    }, reportErrorCode),

    "quorvel.latex.select": serve(select, hideErrorCode)
  } satisfies Pick<Handlers, Name>
}

/**
 * The selection itself may be null, but both ids have to be present, or the request is refused
 * before it reaches the client. A missing answer becomes null, so the page never gets undefined.
 */
async function select({ client }: Scope, ...[selection, sessionID, accountID]: Arguments<"quorvel.latex.select">) {
  if (!sessionID || !accountID) throw new Error("A selection needs its session and its account")
  return (await client.latexSelection(sessionID, selection, accountID)) ?? null
}

/** Translates the messages of a compile job. */
function translateMessages(record: unknown) {
  // Works on a copy and leaves values that aren't records as they are. `error_message` is replaced
  // only if it is text, and `errors` only if it is a list. Entries of that list that aren't
  // records are dropped, so each one that the page gets is an object with a message.
  if (!isRecord(record)) return record
  const { error_message: message, errors } = record
  return {
    ...record,
    ...(typeof message === "string" && { error_message: translateLocalMessage(message) }),
    ...(Array.isArray(errors) && {
      errors: errors
        .filter(isRecord)
        .map((error) => ({ ...error, message: translateLocalMessage(textOf(error["message"])) }))
    })
  }
}

/** Replaces the local services' placeholder name by their real address, which an <img> needs. */
function withReachableAddress(file: unknown) {
  // Only an address that localAddress resolves is replaced. A file with another address, or with
  // none, is returned unchanged.
  if (!isRecord(file)) return file
  const address = localAddress(textOf(file["storage_url"]))
  return address ? { ...file, storage_url: address } : file
}

/**
 * For paths that a page wants to create or rename to. Returns the normalized form, so "章节\一.tex"
 * is stored as "章节/一.tex". Callers have to send the returned path instead of the typed one. It
 * throws while the parameters are built, thus before the request.
 */
function requireNewPath(typed: string) {
  const path = latexTransferPath(typed)
  if (!path) throw new Error("项目或文件路径不合法")
  return path
}

/** Only the properties that choose the capability. Its own schema checks the others. */
const Command = z.object({
  product: z.enum(["writing", "latex"]),
  action: z.enum(["create", "rename", "document"])
})

/** Converts a command of the documents page to a capability call. */
function projectCommand(command: ProjectCommand): { name: CapabilityName; parameters: object } {
  // Throws for an unknown product or action, so the branches below have to tell apart only two
  // products and three actions.
  const { product, action } = Command.parse(command)
  const { projectID: project_id, title, engine } = command

  // Comes before the check of the project's id, because a new project has none yet. The two
  // products name the title differently: "writing" expects `name`, "latex" expects `title` and
  // also an engine.
  if (action === "create") {
    if (product === "writing") return { name: "writing.project_create", parameters: { name: title } }
    if (!engine) throw new Error("请先选择 LaTeX 编译引擎")
    return { name: "latex.create", parameters: { title, engine } }
  }
  if (!project_id) throw new Error("Project ID is required")
  if (action === "rename") {
    if (product === "writing") return { name: "writing.project_rename", parameters: { project_id, name: title } }
    return { name: "latex.project_rename", parameters: { project_id, title } }
  }
  // Only "document" is left here. It adds a document to a writing project, and LaTeX projects have
  // no counterpart.
  if (product !== "writing") throw new Error("Unsupported project action")
  return { name: "writing.document_create", parameters: { project_id, title } }
}
