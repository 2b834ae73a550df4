// The operations under "/api/": `client.v2.session.get` is the row `session.get`. Each call names its own location.

import { atLocation, onServer } from "#common/client/operation.ts"
import type { EntryType, FileEntry } from "#common/records/file.ts"
import type { PermissionReply } from "#common/records/permission.ts"
import type { ProjectCopyInput, ProjectCopyRemoval, ProjectDirectory } from "#common/records/project.ts"
import type { Pty, PtyCreateInput, PtyUpdateInput } from "#common/records/pty.ts"
import type { QuestionReply, QuestionRequest } from "#common/records/question.ts"
import type { GlobalHealth } from "#common/records/server.ts"
import type { SessionModel } from "#common/records/session.ts"
import type { SkillInfo } from "#common/records/skill.ts"
import type { AgentInfoV2 } from "#common/records/v2/agent.ts"
import type { CommandInfoV2 } from "#common/records/v2/command.ts"
import type {
  PermissionAskResult,
  PermissionAssertInput,
  PermissionRequestV2,
  SavedPermission
} from "#common/records/v2/permission.ts"
import type { PromptPayload, SessionAdmission } from "#common/records/v2/prompt-payload.ts"
import type {
  IntegrationAttempt,
  IntegrationAttemptStatus,
  IntegrationInfo,
  IntegrationInputs,
  ModelV2,
  ProviderV2
} from "#common/records/v2/provider.ts"
import type { ReferenceInfo } from "#common/records/v2/reference.ts"
import type { LocationRef, RevertState, SessionInfoV2 } from "#common/records/v2/session.ts"
import type { WireEvent, WireMessage } from "#common/records/v2/wire.ts"

/**
 * Declared here again rather than imported, so a change to the type of the same name in
 * `operations.ts` doesn't reach these rows.
 */
type List<Item> = readonly Item[]
/** The data of a call whose response has no content. */
type Nothing = Readonly<Record<string, never>>
/**
 * The payload is one level down: the session from `session.get` is in the `data` of the answer. No
 * row unwraps it, and a few answers, such as those of `health.get`, `location.get` and `fs.read`,
 * have no such envelope, so callers must look at the type of the row.
 */
interface Data<Value> {
  readonly data: Value
}
/**
 * Adds the location that the answer belongs to. `data` is required here. `model.default` and
 * `integration.get` may answer without it, so they spell out their own type instead of using this
 * one.
 */
interface Located<Value> extends Data<Value> {
  readonly location: LocationRef
}
/**
 * `cursor` itself is required, but either direction may be missing. Both strings fit the `cursor`
 * parameter of `session.list` and `session.messages`. A loop over pages has to stop when `next` is
 * missing: an undefined cursor is skipped by `placeParameters`, so the call would be sent without
 * one. `session.history` works differently, with the number `after` and the flag `hasMore`.
 */
interface Page<Item> extends Data<List<Item>> {
  readonly cursor: { readonly previous?: string; readonly next?: string }
}
/**
 * Optional wherever it is used. If it is left out, nothing is sent and the server decides.
 */
type Order = "asc" | "desc"
/**
 * `session.list` starts with `onServer`, so `directory` and `workspace` are ordinary filters here
 * and not members of a `location` parameter. The row must repeat each field by name, because one
 * that is declared only here would be accepted by the compiler and then dropped. For GET requests,
 * `rewrite` fills these two from the headers only if the query doesn't have them yet, so a value
 * given in the call wins.
 */
interface SessionQuery {
  directory?: string
  project?: string
  subpath?: string
  workspace?: string
  parentID?: string
  search?: string
  order?: Order
  limit?: number
  cursor?: string
}
/**
 * What a prompt and a command have in common. `session.command` adds its own two fields, and
 * `session.compact` picks `id` and `model`.
 */
type PromptOptions = Omit<PromptPayload, "text" | "agents">

/**
 * The rows built on this start with `onServer`, so they take no `location`: the ID has to suffice,
 * and a `location` that is passed anyway finds no place and is dropped.
 */
const session = "/api/session/{sessionID}"
/**
 * Needs `as const` so that both IDs stay visible in the type. `list` and `create` use the shorter
 * path under `session`, as they have no request ID to give.
 */
const permission = `${session}/permission/{requestID}` as const
/**
 * Takes two IDs in the path. In `reply`, the answer to the question is the separate parameter
 * `questionV2Reply`, whose value is the whole body.
 */
const question = `${session}/question/{requestID}` as const
/**
 * Unlike the rows of a session, those of a terminal take a `location` in addition to the ID.
 */
const pty = "/api/pty/{ptyID}"
/**
 * For `get` and the two ways to connect. Both of these send their fields in the body, and the ID
 * remains in the path.
 */
const integration = "/api/integration/{integrationID}"
/**
 * Not built on `integration`, because the path has "attempt" where that one has the ID. A caller
 * who follows an attempt needs only `attemptID`.
 */
const attempt = "/api/integration/attempt/{attemptID}"
/**
 * Lies outside "/api/", but its rows still take `location`. Their query list holds only that name,
 * so a plain `directory` goes to the body: `{ projectID: "p1", directory: "/b", location: {
 * directory: "/a" } }` sends "/b" in the body and "/a" in the query.
 */
const copy = "/experimental/project/{projectID}/copy"
/**
 * The run-time names for `PromptOptions`; a new option has to be added here, or `prompt` and
 * `command` drop it. `prompt` appends "text" and "agents", which that type omits.
 */
const promptFieldNames = ["id", "agent", "model", "variant", "files", "delivery"] as const

/**
 * The scope decides how a call names its place. Rows from `atLocation` take one `location` object
 * in the query, and those from `onServer` take none. Under `session`, only `create` uses the
 * former, since there is no ID yet. The path of `fs.read` ends with `*`, so the file is passed as
 * a parameter that is literally called "*", which `placeOf` accepts only for such a path.
 */
export const secondOperations = {
  health: { get: onServer("GET", "/api/health").answers<GlobalHealth>() },
  location: { get: atLocation("GET", "/api/location").answers<LocationRef>() },
  agent: { list: atLocation("GET", "/api/agent").answers<Located<List<AgentInfoV2>>>() },
  command: { list: atLocation("GET", "/api/command").answers<Located<List<CommandInfoV2>>>() },
  skill: { list: atLocation("GET", "/api/skill").answers<Located<List<SkillInfo>>>() },
  reference: { list: atLocation("GET", "/api/reference").answers<Located<List<ReferenceInfo>>>() },
  fs: {
    read: atLocation("GET", "/api/fs/read/*").answers<Blob>(),
    list: atLocation("GET", "/api/fs/list").query<{ path?: string }>("path").answers<Located<List<FileEntry>>>(),
    find: atLocation("GET", "/api/fs/find")
      .query<{ query: string; type?: EntryType; limit?: number }>("query", "type", "limit")
      .answers<Located<List<FileEntry>>>()
  },
  pty: {
    list: atLocation("GET", "/api/pty").answers<Located<List<Pty>>>(),
    create: atLocation("POST", "/api/pty")
      .body<PtyCreateInput>("command", "args", "cwd", "title", "env")
      .answers<Located<Pty>>(),
    get: atLocation("GET", pty).answers<Located<Pty>>(),
    update: atLocation("PUT", pty).body<PtyUpdateInput>("title", "size").answers<Located<Pty>>(),
    remove: atLocation("DELETE", pty).answers<Nothing>(),
    connectToken: atLocation("POST", `${pty}/connect-token`).answers<Located<{ ticket: string }>>(),
    connect: atLocation("GET", `${pty}/connect`)
      .query<{ cursor?: string; ticket?: string; receipts?: string }>("cursor", "ticket", "receipts")
      .answers<boolean>()
  },
  event: { subscribe: onServer("GET", "/api/event").streams<unknown>() },

  session: {
    list: onServer("GET", "/api/session")
      .query<SessionQuery>(
        "directory",
        "project",
        "subpath",
        "workspace",
        "parentID",
        "search",
        "order",
        "limit",
        "cursor"
      )
      .answers<Page<SessionInfoV2>>(),
    create: atLocation("POST", "/api/session")
      .body<{ id?: string; title?: string; agent?: string; model?: SessionModel }>("id", "title", "agent", "model")
      .answers<Data<SessionInfoV2>>(),
    active: onServer("GET", "/api/session/active").answers<Data<Readonly<Record<string, { type: "running" }>>>>(),
    get: onServer("GET", session).answers<Data<SessionInfoV2>>(),
    remove: onServer("DELETE", session).answers<Nothing>(),
    fork: onServer("POST", `${session}/fork`).body<{ messageID?: string }>("messageID").answers<Data<SessionInfoV2>>(),
    rename: onServer("POST", `${session}/rename`).body<{ title: string }>("title").answers<Nothing>(),
    prompt: onServer("POST", `${session}/prompt`)
      .body<PromptPayload>(...promptFieldNames, "text", "agents")
      .answers<Data<SessionAdmission>>(),
    command: onServer("POST", `${session}/command`)
      .body<PromptOptions & { command: string; arguments?: string }>(...promptFieldNames, "command", "arguments")
      .answers<Data<SessionAdmission>>(),
    compact: onServer("POST", `${session}/compact`)
      .body<Pick<PromptOptions, "id" | "model">>("id", "model")
      .answers<Data<SessionAdmission>>(),
    interrupt: onServer("POST", `${session}/interrupt`).answers<Nothing>(),

    messages: onServer("GET", `${session}/message`)
      .query<{ limit?: number; order?: Order; cursor?: string }>("limit", "order", "cursor")
      .answers<Page<WireMessage>>(),
    message: onServer("GET", `${session}/message/{messageID}`).answers<Data<WireMessage>>(),
    history: onServer("GET", `${session}/history`)
      .query<{ limit?: number; after?: number }>("limit", "after")
      .answers<Data<List<WireEvent>> & { readonly hasMore: boolean }>(),

    revert: {
      stage: onServer("POST", `${session}/revert/stage`)
        .body<{ messageID: string; files?: boolean }>("messageID", "files")
        .answers<Data<RevertState>>(),
      clear: onServer("POST", `${session}/revert/clear`).answers<Nothing>(),
      commit: onServer("POST", `${session}/revert/commit`).answers<Nothing>()
    },
    permission: {
      list: onServer("GET", `${session}/permission`).answers<Data<List<PermissionRequestV2>>>(),
      create: onServer("POST", `${session}/permission`)
        .body<Omit<PermissionAssertInput, "sessionID">>(
          "id",
          "action",
          "resources",
          "save",
          "metadata",
          "source",
          "agent"
        )
        .answers<Data<PermissionAskResult>>(),
      get: onServer("GET", permission).answers<Data<PermissionRequestV2>>(),
      reply: onServer("POST", `${permission}/reply`)
        .body<{ reply: PermissionReply; message?: string }>("reply", "message")
        .answers<Nothing>()
    },
    question: {
      list: onServer("GET", `${session}/question`).answers<Data<List<QuestionRequest>>>(),
      reply: onServer("POST", `${question}/reply`)
        .wholeBody<{ questionV2Reply: typeof QuestionReply.Type }>("questionV2Reply")
        .answers<Nothing>(),
      reject: onServer("POST", `${question}/reject`).answers<Nothing>()
    }
  },
  permission: {
    request: { list: atLocation("GET", "/api/permission/request").answers<Located<List<PermissionRequestV2>>>() },
    saved: {
      list: atLocation("GET", "/api/permission/saved")
        .query<{ projectID?: string }>("projectID")
        .answers<Data<List<SavedPermission>>>(),
      remove: atLocation("DELETE", "/api/permission/saved/{id}").answers<Nothing>()
    }
  },
  question: {
    request: { list: atLocation("GET", "/api/question/request").answers<Located<List<QuestionRequest>>>() }
  },

  provider: {
    list: atLocation("GET", "/api/provider").answers<Located<List<ProviderV2>>>(),
    get: atLocation("GET", "/api/provider/{providerID}").answers<Located<ProviderV2>>()
  },
  model: {
    list: atLocation("GET", "/api/model").answers<Located<List<ModelV2>>>(),
    default: atLocation("GET", "/api/model/default").answers<{ location: LocationRef; data?: ModelV2 }>()
  },
  integration: {
    list: atLocation("GET", "/api/integration").answers<Located<List<IntegrationInfo>>>(),
    get: atLocation("GET", integration).answers<{ location: LocationRef; data?: IntegrationInfo }>(),
    connect: {
      key: atLocation("POST", `${integration}/connect/key`)
        .body<{ key: string; label?: string }>("key", "label")
        .answers<Nothing>(),
      oauth: atLocation("POST", `${integration}/connect/oauth`)
        .body<{ methodID: string; inputs: IntegrationInputs; label?: string }>("methodID", "inputs", "label")
        .answers<Located<IntegrationAttempt>>()
    },
    attempt: {
      status: atLocation("GET", attempt).answers<Located<IntegrationAttemptStatus>>(),
      complete: atLocation("POST", `${attempt}/complete`).body<{ code?: string }>("code").answers<Nothing>(),
      cancel: atLocation("DELETE", attempt).answers<Nothing>()
    }
  },
  credential: {
    remove: atLocation("DELETE", "/api/credential/{credentialID}").answers<Nothing>(),
    update: atLocation("PATCH", "/api/credential/{credentialID}").body<{ label: string }>("label").answers<Nothing>()
  },

  projectCopy: {
    create: atLocation("POST", copy)
      .body<ProjectCopyInput>("strategy", "directory", "name")
      .answers<ProjectDirectory>(),
    remove: atLocation("DELETE", copy).body<ProjectCopyRemoval>("directory", "force").answers<Nothing>(),
    refresh: atLocation("POST", `${copy}/refresh`).answers<Nothing>()
  }
}
