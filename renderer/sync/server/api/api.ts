// The server API for the pages, which is the same for both generations of servers. Responses contain the records of the
// first generation, like the stores. Failed calls reject.

import type { Location } from "#common/client/operation.ts"
import type { EntryType, FileEntry } from "#common/records/file.ts"
import type { FileRequest, ModelRef, RequestPart } from "#common/records/message.ts"
import type { PermissionReply } from "#common/records/permission.ts"
import type { Project, ProjectDirectory } from "#common/records/project.ts"
import type { Pty, PtyCreateInput, PtyUpdateInput } from "#common/records/pty.ts"
import type { QuestionAnswer } from "#common/records/question.ts"
import type { RestoredSession, Session, SessionModel } from "#common/records/session.ts"
import type { IntegrationAttempt, IntegrationAttemptStatus, IntegrationMethod } from "#common/records/v2/provider.ts"
import type { VcsFileDiff, VcsFileStatus } from "#common/records/vcs.ts"

export interface ServerApi {
  session: {
    /** A first-generation server returns a single page. Without a `limit`, it contains every session. */
    list: Call<SessionListInput, Page<Session>>
    create: Call<WithLocation & { title?: string; agent?: string; model?: SessionModel }, Session>
    get: Call<OfSession, Session>
    fork: Call<OfSession & { messageID?: string }, Session>
    rename: Call<OfSession & { title: string }>
    remove: Call<OfSession>
    prompt: Call<PromptInput>
    /** On a first-generation server, this call and `compact` return only after their turn has ended. */
    command: Call<CommandInput>
    compact: Call<OfSession & { model: ModelRef }>
    interrupt: Call<OfSession>
    revert: {
      stage: Call<OfSession & { messageID: string }>
      clear: Call<OfSession, Pick<RestoredSession, "problems">>
    }
  }
  permission: { reply: Call<OfRequest & { reply: PermissionReply; message?: string }> }
  question: { reply: Call<OfRequest & { answers: readonly QuestionAnswer[] }>; reject: Call<OfRequest> }
  project: {
    current: Call<WithLocation, Project>
    directories: Call<WithLocation & { projectID: string }, readonly ProjectDirectory[]>
  }
  file: {
    list: List<FileEntry, { path?: string }>
    find: List<FileEntry, { query: string; type?: EntryType; limit?: number }>
  }
  vcs: {
    status: List<VcsFileStatus>
    /** Without `context`, each patch contains its whole file. `path` selects a file by its path in the answer. */
    diff: List<Required<VcsFileDiff>, DiffInput>
  }
  /** The sign-in to a provider of models. */
  integration: {
    get: Call<OfIntegration, Data<{ readonly methods: readonly SignInMethod[] }>>
    connect: { key: Call<OfIntegration & { key: string }> }
    oauth: {
      connect: Call<OfIntegration & { methodID: string; inputs?: Record<string, string> }, Data<IntegrationAttempt>>
      complete: Call<OfIntegration & { attemptID: string; code?: string }>
      /**
       * Can stay open until the user has signed in, so abort it when the answer is no longer needed. After "pending",
       * ask again.
       */
      status: Call<OfIntegration & { attemptID: string }, Data<IntegrationAttemptStatus>>
    }
  }
  mcp: { connect: Call<WithLocation & { server: string }>; disconnect: Call<WithLocation & { server: string }> }
  pty: {
    list: List<Pty>
    create: Call<WithLocation & PtyCreateInput, Data<Pty>>
    update: Call<WithLocation & PtyUpdateInput & { ptyID: string }, Data<Pty>>
    remove: Call<WithLocation & { ptyID: string }>
  }
}

export interface Data<Value> {
  readonly data: Value
}

interface Page<Item> extends Data<readonly Item[]> {
  readonly cursor: { readonly previous?: string; readonly next?: string }
}

export interface SessionListInput {
  directory?: string
  /** With `null`, only sessions without a parent are listed. */
  parentID?: null
  search?: string
  limit?: number
  order?: "asc" | "desc"
  cursor?: string
}

interface PromptInput extends MessageInput {
  parts: readonly RequestPart[]
  model?: ModelRef
  variant?: string
}

interface CommandInput extends MessageInput {
  command: string
  arguments?: string
  model?: SessionModel
  files?: readonly FileRequest[]
}

interface MessageInput extends OfSession {
  /** The id of the user's message. */
  id?: string
  agent?: string
}

export interface DiffInput {
  mode: "working" | "branch"
  context?: number
  path?: string
}

/** The pages can't change environment variables, the third way to set a key. */
export type SignInMethod = Exclude<IntegrationMethod, { type: "env" }>

/**
 * Without a location, a first-generation server uses the directory that the API was made for, and a second-generation
 * server the one in which it was started.
 */
export type WithLocation = { location?: Location }
type OfSession = { sessionID: string; directory?: string }
type OfRequest = WithLocation & { sessionID: string; requestID: string }
type OfIntegration = WithLocation & { integrationID: string }

export interface RequestOptions {
  readonly signal?: AbortSignal
  /** Sends this call instead of the client's own function. */
  readonly fetch?: (request: Request) => Promise<Response>
}

type List<Item, Input = unknown> = Call<WithLocation & Input, Data<readonly Item[]>>

type Call<Input, Answer = void> =
  Partial<Input> extends Input
    ? (input?: AllowUndefined<Input>, options?: RequestOptions) => Promise<Answer>
    : (input: AllowUndefined<Input>, options?: RequestOptions) => Promise<Answer>

/** Optional members may also be undefined. */
export type AllowUndefined<Input> = {
  readonly [Name in keyof Input]: Input[Name] | (undefined extends Input[Name] ? undefined : never)
}
