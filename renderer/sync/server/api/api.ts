// The one API that pages call, whichever generation the server speaks. Every call rejects when it fails.

import type { CommandInfo } from "#common/command.ts"
import type { EntryType, FileEntry } from "#common/file.ts"
import type { ModelRef, RequestPart } from "#common/message.ts"
import type { PermissionReply } from "#common/permission.ts"
import type { Project, ProjectDirectory } from "#common/project.ts"
import type { Pty, PtyCreateInput, PtyUpdateInput } from "#common/pty.ts"
import type { QuestionAnswer, QuestionRequest } from "#common/question.ts"
import type { SessionModel } from "#common/session.ts"
import type { ModelV2, ProviderV2 } from "#common/v2/provider.ts"
import type { WireMessage } from "#common/v2/wire.ts"
import type { VcsFileDiff, VcsFileStatus } from "#common/vcs.ts"
import type * as V2 from "#renderer/sync/server/api/records.ts"
import type { Located, Page, SessionInfo, SessionInputRecord } from "#renderer/sync/server/api/records.ts"

export type ServerApi = SharedApi & SecondGenerationApi

/** What both generations can do. */
export interface SharedApi {
  session: {
    /** A first-generation server answers one page: without a `limit`, of every session. */
    list: Call<SessionListInput, Page<SessionInfo>>
    active: Call<At, Readonly<Record<string, { readonly type: "running" }>>>
    create: Call<At & { title?: string; agent?: string; model?: SessionModel }, SessionInfo>
    get: Call<OfSession, SessionInfo>
    fork: Call<OfSession & { messageID?: string }, SessionInfo>
    rename: Call<OfSession & { title: string }>
    remove: Call<OfSession>
    prompt: Call<PromptInput, SessionInputRecord>
    /** On a first-generation server this call and `compact` answer only when their turn is over. */
    command: Call<CommandInput, SessionInputRecord>
    compact: Call<OfSession & { id?: string; model?: ModelRef }, SessionInputRecord>
    interrupt: Call<OfSession>
    revert: { stage: Call<OfSession & { messageID: string }>; clear: Call<OfSession>; commit: Call<OfSession> }
  }
  permission: {
    reply: Call<OfRequest & { reply: PermissionReply; message?: string }>
    request: { list: List<V2.PermissionRequestV2> }
  }
  question: {
    reply: Call<OfRequest & { answers: readonly QuestionAnswer[] }>
    reject: Call<OfRequest>
    request: { list: List<QuestionRequest> }
  }
  location: { get: Call<At, { readonly directory: string }> }
  project: {
    list: Call<At, readonly Project[]>
    current: Call<At, Project>
    directories: Call<At & { projectID: string }, readonly ProjectDirectory[]>
  }
  file: {
    list: List<FileEntry, { path?: string }>
    find: List<FileEntry, { query: string; type?: EntryType; limit?: number }>
  }
  vcs: {
    status: List<VcsFileStatus>
    /** Without `context` a patch holds its whole file. `path` names one file, as the answers do. */
    diff: List<Required<VcsFileDiff>, { mode: "working" | "branch"; context?: number; path?: string }>
  }
  integration: {
    get: Call<OfIntegration, Located<V2.Integration>>
    connect: { key: Call<OfIntegration & { key: string }> }
    oauth: {
      connect: Call<OfIntegration & { methodID: string; inputs?: Record<string, string> }, Located<V2.Authorization>>
      complete: Call<OfIntegration & { attemptID: string; code?: string }>
      /** May stay open until the user has signed in: abort it when nobody waits. Ask again after "pending". */
      status: Call<OfIntegration & { attemptID: string }, Located<V2.AttemptStatus>>
    }
  }
  mcp: { connect: Call<At & { server: string }>; disconnect: Call<At & { server: string }> }
  pty: {
    list: List<Pty>
    create: Call<At & PtyCreateInput, Located<Pty>>
    update: Call<At & PtyUpdateInput & { ptyID: string }, Located<Pty>>
    remove: Call<At & { ptyID: string }>
  }
}

/** Only after `protocol` has said "v2". A first-generation server is read with its own client. */
interface SecondGenerationApi {
  session: { message: Call<OfSession & { messageID: string }, WireMessage> }
  message: { list: Call<OfSession & Paging, Page<WireMessage>> }
  provider: { list: List<ProviderV2> }
  model: { list: List<ModelV2>; default: Call<At, Located<Pick<ModelV2, "id" | "providerID"> | undefined>> }
  agent: { list: List<V2.AgentV2> }
  command: { list: List<CommandInfo> }
  reference: { list: List<V2.ReferenceInfo> }
  mcp: {
    list: List<V2.McpServerV2>
    resource: { catalog: Call<At, Located<{ readonly resources: readonly V2.McpResourceV2[] }>> }
  }
}

export interface SessionListInput extends Paging {
  directory?: string
  /** `null` asks for the sessions without a parent. */
  parentID?: null
  search?: string
}

export interface PromptInput extends Sending {
  text: string
  model?: ModelRef
  variant?: string
  agents?: readonly { name: string; mention?: Mention }[]
  /** Ready parts for a first-generation server, in place of `text`, `files` and `agents`. */
  legacyParts?: readonly RequestPart[]
}

export interface CommandInput extends Sending {
  command: string
  arguments?: string
  model?: SessionModel
}

interface Sending extends OfSession {
  /** Of the user's message. */
  id?: string
  agent?: string
  files?: readonly { uri: string; name?: string; mention?: Mention }[]
  delivery?: V2.Delivery
}

type Mention = { text: string; start: number; end: number }
type Paging = { limit?: number; order?: "asc" | "desc"; cursor?: string }

/** Without a location, a call speaks of the directory that the API was made for. */
export type At = { location?: V2.Location }
type OfSession = { sessionID: string; directory?: string }
type OfRequest = At & { sessionID: string; requestID: string }
type OfIntegration = At & { integrationID: string }

export interface RequestOptions {
  readonly signal?: AbortSignal
  /** Sends this call in place of the client's own. */
  readonly fetch?: (request: Request) => Promise<Response>
}

type List<Item, Input = unknown> = Call<At & Input, Located<readonly Item[]>>

type Call<Input, Answer = void> =
  Partial<Input> extends Input
    ? (input?: Given<Input>, options?: RequestOptions) => Promise<Answer>
    : (input: Given<Input>, options?: RequestOptions) => Promise<Answer>

/** What may be left out may also be undefined. */
export type Given<Input> = {
  readonly [Name in keyof Input]: Input[Name] | (undefined extends Input[Name] ? undefined : never)
}
