// What answers each of the pages' operations on writing documents.

import type { DesktopAccount } from "#common/bridge/account.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { WRITING_REQUESTS, WritingCommand, WritingRow } from "#common/bridge/writing.ts"
import type { CapabilityName } from "#common/cloud/capabilities.ts"
import { recordOf, resourceRows, uniqueBy } from "#desktop/cloud/answer.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import { asAccount, type SignedIn } from "../as-account.ts"
import type { SignInSync } from "../sign-in/sync.ts"
import { writingTicket } from "./collaboration.ts"
import { uploadWriting, writingFile } from "./files.ts"
import { WritingRefusal, writingFailureCode } from "./refusal.ts"
import { type WritingRequest, writingRoutes } from "./routes.ts"
import { createWritingSelect } from "./selection.ts"

export interface WritingRuntime extends SignedIn {
  client: QuorvelClient
  sync: Pick<SignInSync, "ensure" | "sharedSession">
}

interface Scope extends WritingRuntime {
  account: DesktopAccount
  userID: string
  send: (request: WritingRequest) => Promise<unknown>
  call: (name: CapabilityName, parameters: unknown) => Promise<unknown>
}

type Page = Pick<Caller, "folder">
type Name = Exclude<keyof typeof WRITING_REQUESTS, `bridge.${string}`>

const TIMEOUT_MS = 300_000
const LIST_TIMEOUT_MS = 30_000
const MOST_ROWS = 100

export function writingOperations(started: Promise<WritingRuntime>) {
  async function run<Value>({ folder }: Page, work: (scope: Scope) => Promise<Value>): Promise<DesktopResult<Value>> {
    const runtime = await started
    const { client } = runtime
    const begin = (account: DesktopAccount) => {
      // The account may have changed while it was confirmed.
      folder()
      const { userID } = account
      return work({
        ...runtime,
        account,
        userID,
        send: ({ method, path, payload, timeoutMs = TIMEOUT_MS }) =>
          client.request(method, path, { payload, userID, timeoutMs }),
        call: (name, parameters) => client.ecosystem(name, parameters, { userID })
      })
    }
    return asAccount(runtime, async (account) => begin(account), { failed: writingFailureCode })
  }

  const serve =
    <Values extends unknown[], Value>(work: (scope: Scope, ...values: Values) => Promise<Value>) =>
    (page: Page, ...values: Values) =>
      run(page, (scope) => work(scope, ...values))

  const executeAsAccount = serve(execute)
  const select = createWritingSelect(run<null>)

  return {
    "quorvel.word.execute": async (page, command) =>
      command.op === "capabilities" ? { ok: true, value: { projectTrash: true } } : executeAsAccount(page, command),
    "quorvel.word.select": select,
    "quorvel.word.collaboration": serve(writingTicket),
    "quorvel.word.upload": serve(uploadWriting),
    "quorvel.word.file": serve(writingFile),

    "quorvel.writing.projects": serve(async ({ call }) =>
      rowsOf(await call("writing.projects", { limit: MOST_ROWS }), "projects")
    ),
    "quorvel.writing.documents": serve(async ({ call }, project_id) =>
      rowsOf(await call("writing.documents", { project_id, limit: MOST_ROWS }), "documents")
    ),
    "quorvel.writing.document": serve(async ({ call }, document_id) => {
      const answer = recordOf(await call("writing.document", { document_id }))
      const document = recordOf(answer["document"] ?? answer)
      if (document["id"] !== document_id) throw new Error("The service has answered with another document")
      return { ...document, id: document_id }
    }),
    "quorvel.writing.select": (page: Page, documentID: string | null) => select(page, documentID),
    "quorvel.writing.pending": serve(({ send }, documentID) => send(writingRoutes.pending({ documentID }))),
    "quorvel.writing.review": serve(({ call }, document_id, batch_id, action, block_ids) =>
      call("writing.review", { document_id, action, batch_id, block_ids })
    )
  } satisfies Pick<Handlers, Name>
}

async function execute({ client, userID, send }: Scope, command: WritingCommand) {
  if (command.op === "projects") return { projects: await projects(send) }
  if (command.op === "adoptSessionProject") {
    await client.adoptSessionProject(command.from, command.to, userID)
    return {}
  }
  if (command.op === "createDocument" && command.content === undefined) {
    const { title, docType = "prose", sessionID, projectID } = command
    return client.createSessionDocument({ title, docType, sessionID, projectID, userID })
  }
  if (!Object.hasOwn(writingRoutes, command.op)) throw new WritingRefusal("unavailable")
  const route = writingRoutes[command.op as keyof typeof writingRoutes] as (given: WritingCommand) => WritingRequest
  return send(route(command))
}

/** A project that is in both lists keeps its place among her own, with the role that she was given. */
async function projects(send: Scope["send"]) {
  const list = async (name: string) => {
    const answer = await send({ method: "GET", path: `/writing/${name}?limit=200`, timeoutMs: LIST_TIMEOUT_MS })
    return rowsOf(answer, "projects")
  }
  const [own, shared] = [await list("projects"), await list("shared-projects")]
  const withRoles = [
    ...own.map((project) => ({ ...project, my_role: "owner" })),
    ...shared.map((project) => ({ ...project, my_role: project["my_role"] ?? project["collaborate_role"] ?? "viewer" }))
  ]
  return uniqueBy(withRoles, ({ id }) => id)
}

const rowsOf = (answer: unknown, member: string): WritingRow[] =>
  resourceRows(answer, member, "items").flatMap((row) => {
    const { id, ...rest } = recordOf(row)
    return typeof id === "string" ? [{ ...rest, id }] : []
  })
