// All events of the server. A durable event is stored under the next sequence number of its aggregate. Other events
// only reach clients that are connected at that moment.

import { Schema } from "effect"
import { MessageID, PartID, PermissionID, PtyID, QuestionID, SessionID } from "#common/records/identifier-schema.ts"
import { Message, Part, StoredError } from "#common/records/message.ts"
import { PermissionReply, PermissionRequest } from "#common/records/permission.ts"
import { Project } from "#common/records/project.ts"
import { Pty } from "#common/records/pty.ts"
import { QuestionAnswer, QuestionRequest } from "#common/records/question.ts"
import { RevertProblem, FileDiff, Session, SessionStatus, SetBack, Todo } from "#common/records/session.ts"
import { Toast, TuiCommand } from "#common/records/tui.ts"
import { ConnectionStatus } from "#common/records/workspace.ts"

export interface EventDefinition<Data extends Schema.Top = Schema.Top> {
  readonly type: string
  readonly data: Data
  /**
   * `aggregate` is the field of the data with the aggregate's identifier. `hasAttachments` tells whether the data may
   * contain files, whose bytes are then stored apart.
   */
  readonly durable?: { readonly aggregate: string; readonly version: number; readonly hasAttachments?: boolean }
}
export type EventData<Definition extends EventDefinition> = Definition["data"]["Type"]

const live = <const Type extends string, Data extends Schema.Top>(type: Type, data: Data) => ({ type, data })
const fields = <const Fields extends Schema.Struct.Fields>(members: Fields) => Schema.Struct(members)
const noData = fields({})

/** Durable, because other servers copy sessions by replaying these events. */
const durable = <const Type extends string, const Fields extends Schema.Struct.Fields>(
  type: Type,
  members: Fields
) => ({
  type,
  data: Schema.Struct({ sessionID: SessionID, ...members }),
  durable: { aggregate: "sessionID", version: 1 }
})

const withAttachments = <Definition extends ReturnType<typeof durable>>(definition: Definition) => ({
  ...definition,
  durable: { ...definition.durable, hasAttachments: true }
})

export const Event = {
  SessionCreated: durable("session.created", { info: Session }),
  SessionUpdated: durable("session.updated", { info: Session }),
  SessionDeleted: durable("session.deleted", { info: Session }),
  MessageUpdated: durable("message.updated", { info: Message }),
  MessageRemoved: durable("message.removed", { messageID: MessageID }),
  PartUpdated: withAttachments(durable("message.part.updated", { part: Part })),
  PartRemoved: durable("message.part.removed", { messageID: MessageID, partID: PartID }),

  /**
   * Appends `delta` to the text in `field` of the part. `offset` is the length of this text before, in UTF-16 units.
   */
  PartDelta: live(
    "message.part.delta",
    fields({
      sessionID: SessionID,
      messageID: MessageID,
      partID: PartID,
      field: Schema.String,
      offset: Schema.Natural,
      delta: Schema.String
    })
  ),
  /** `problems` are those of a revert that could not restore everything. */
  SessionError: live(
    "session.error",
    fields({
      sessionID: Schema.optionalKey(SessionID),
      error: StoredError,
      problems: Schema.optionalKey(Schema.Array(RevertProblem))
    })
  ),
  SessionDiff: live("session.diff", fields({ sessionID: SessionID, diff: Schema.Array(FileDiff) })),
  SessionStatus: live("session.status", fields({ sessionID: SessionID, status: SessionStatus })),
  SessionIdle: live("session.idle", fields({ sessionID: SessionID })),
  /** `messageID` is the last answer of the turn that the command has started. */
  CommandExecuted: live(
    "command.executed",
    fields({ name: Schema.String, sessionID: SessionID, arguments: Schema.String, messageID: MessageID })
  ),
  SetBackUpdated: live("session.set-back", fields({ sessionID: SessionID, setBack: Schema.Array(SetBack) })),
  TodoUpdated: live("todo.updated", fields({ sessionID: SessionID, todos: Schema.Array(Todo) })),

  PermissionAsked: live("permission.asked", PermissionRequest),
  PermissionReplied: live(
    "permission.replied",
    fields({ sessionID: SessionID, requestID: PermissionID, reply: PermissionReply })
  ),
  QuestionAsked: live("question.asked", QuestionRequest),
  QuestionReplied: live(
    "question.replied",
    fields({ sessionID: SessionID, requestID: QuestionID, answers: Schema.Array(QuestionAnswer) })
  ),
  QuestionRejected: live("question.rejected", fields({ sessionID: SessionID, requestID: QuestionID })),

  McpStatusChanged: live("mcp.status.changed", noData),
  McpToolsChanged: live("mcp.tools.changed", fields({ server: Schema.String })),
  McpResourcesChanged: live("mcp.resources.changed", noData),
  /** Lets a client show the address to the user instead. */
  McpBrowserOpenFailed: live("mcp.browser.open.failed", fields({ mcpName: Schema.String, url: Schema.String })),

  PromptAppend: live("tui.prompt.append", fields({ text: Schema.String })),
  CommandExecute: live("tui.command.execute", fields({ command: TuiCommand })),
  ToastShow: live("tui.toast.show", Toast),
  SessionSelect: live(
    "tui.session.select",
    fields({ sessionID: SessionID.annotateKey({ description: "Session ID to navigate to" }) })
  ),

  ProjectUpdated: live("project.updated", Project),
  BranchUpdated: live("vcs.branch.updated", fields({ branch: Schema.optionalKey(Schema.String) })),
  WorktreeReady: live("worktree.ready", fields({ name: Schema.String, branch: Schema.optionalKey(Schema.String) })),
  WorktreeFailed: live("worktree.failed", fields({ message: Schema.String })),
  WorkspaceStatus: live("workspace.status", ConnectionStatus),
  WorkspaceReady: live("workspace.ready", fields({ name: Schema.String })),
  WorkspaceFailed: live("workspace.failed", fields({ message: Schema.String })),
  FileEdited: live("file.edited", fields({ file: Schema.String })),
  FileChanged: live(
    "file.watcher.updated",
    fields({ file: Schema.String, event: Schema.Literals(["add", "change", "unlink"]) })
  ),
  PtyCreated: live("pty.created", fields({ info: Pty })),
  PtyUpdated: live("pty.updated", fields({ info: Pty })),
  PtyExited: live("pty.exited", fields({ id: PtyID, exitCode: Schema.Natural })),
  PtyDeleted: live("pty.deleted", fields({ id: PtyID })),
  LspUpdated: live("lsp.updated", noData),
  CatalogRefreshed: live("catalox.refreshed", noData),
  /** The providers and models of a location have changed. */
  CatalogUpdated: live("catalog.updated", noData),
  IntegrationUpdated: live("integration.updated", noData),
  /** A sign-in or sign-out, after which other models may be available. */
  ConnectionUpdated: live("integration.connection.updated", fields({ integrationID: Schema.String })),

  ConfigUpdated: live("config.updated", noData),
  AgentUpdated: live("agent.updated", noData),
  CommandUpdated: live("command.updated", noData),
  ReferenceUpdated: live("reference.updated", noData),
  PluginAdded: live("plugin.added", fields({ id: Schema.String })),
  ServerConnected: live("server.connected", noData),
  ServerHeartbeat: live("server.heartbeat", noData),
  /** The server was upgraded. The new version runs after the next start. */
  InstallationUpdated: live("installation.updated", fields({ version: Schema.String })),
  InstanceDisposed: live("server.instance.disposed", fields({ directory: Schema.String })),
  GlobalDisposed: live("global.disposed", noData)
} satisfies Record<string, EventDefinition>

/** The name of a durable event in the database and in replays. */
export const versionedType = (type: string, version: number) => `${type}.${version}`

type AnyDefinition = (typeof Event)[keyof typeof Event]

/** An event of a directory's stream, as a client receives it. `type` determines the type of `properties`. */
export type StreamItem<Definition = AnyDefinition> = Definition extends EventDefinition
  ? { readonly id: string; readonly type: Definition["type"]; readonly properties: EventData<Definition> }
  : never

/** The copy of a durable event for other servers that synchronise the same sessions. */
type SyncItem<Definition = AnyDefinition> =
  Definition extends Required<EventDefinition>
    ? {
        readonly type: "sync"
        readonly id?: string
        readonly syncEvent: {
          readonly id: string
          readonly type: `${Definition["type"]}.${number}`
          readonly seq: number
          readonly aggregateID: string
          readonly data: EventData<Definition>
        }
      }
    : never

/** An event of the server-wide stream, as a client receives it. */
export interface GlobalStreamItem extends Omit<GlobalEvent, "payload"> {
  readonly payload: StreamItem | SyncItem
}

/** An event of the server-wide stream inside the server, where `properties` has no specific type. */
export interface GlobalEvent {
  readonly directory?: string
  readonly project?: string
  readonly workspace?: string
  readonly payload:
    | { readonly id?: string; readonly type: string; readonly properties: unknown }
    | {
        readonly type: "sync"
        readonly syncEvent: {
          readonly id: string
          readonly type: string
          readonly seq: number
          readonly aggregateID: string
          readonly data: unknown
        }
      }
}
