// All operations of the agent server: `client.session.get` is the row `session.get`. A test compares names, parameters
// and types with the routes. Only types are imported, so that pages don't load the schemas.

import { inFolder, onServer } from "#common/client/operation.ts"
import { secondOperations } from "#common/client/second-operations.ts"
import type { JsonRecord } from "#common/json.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { AuthInfo } from "#common/records/auth.ts"
import type { CommandInfo } from "#common/records/command.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { ConfigPatch } from "#common/records/config/patch.ts"
import type { ConfigProblem } from "#common/records/config/problem.ts"
import type { McpConfig } from "#common/records/config/server.ts"
import type { ConsoleOrg, ConsoleState, ConsoleSwitch } from "#common/records/console.ts"
import type { GlobalStreamItem, StreamItem } from "#common/records/event.ts"
import type { EntryType, FileContent, FileNode, FileStatus, ListedFile, LegacyMatch } from "#common/records/file.ts"
import type { FormatterStatus, LspStatus } from "#common/records/lsp.ts"
import type { McpAuthStart, McpResource, McpStatus, McpStatusMap } from "#common/records/mcp.ts"
import type { ModelRef, Part, StoredMessage } from "#common/records/message.ts"
import type { DiscoveryInput, DiscoveryResult } from "#common/records/model-discovery.ts"
import type { PermissionReply, PermissionRequest } from "#common/records/permission.ts"
import type { Project, ProjectDirectory, ProjectUpdate } from "#common/records/project.ts"
import type { CommandRequest, PromptRequest, ShellRequest } from "#common/records/prompt.ts"
import type {
  ProviderAuthMethod,
  ProviderAuthorization,
  ProviderAuthorizeInput,
  ProviderCallbackInput
} from "#common/records/provider-auth.ts"
import type { ConfigProviders, ProviderList } from "#common/records/provider.ts"
import type { Pty, PtyCreateInput, PtyUpdateInput } from "#common/records/pty.ts"
import type { QuestionAnswer, QuestionRequest } from "#common/records/question.ts"
import type { Capabilities, GlobalHealth, GlobalUpgradeResult, LogInput, Paths } from "#common/records/server.ts"
import type {
  FileDiff,
  GlobalSession,
  RestoredSession,
  RevertInput,
  Session,
  SessionCreateInput,
  SessionStatus,
  SessionUpdateInput,
  SetBack,
  Todo
} from "#common/records/session.ts"
import type { ShellItem } from "#common/records/shell.ts"
import type { SkillInfo } from "#common/records/skill.ts"
import type { ToolListItem } from "#common/records/tool.ts"
import type { FolderTrust } from "#common/records/trust.ts"
import type { Toast } from "#common/records/tui.ts"
import type { VcsFileDiff, VcsFileStatus, VcsInfo, VcsMode } from "#common/records/vcs.ts"
import type {
  ConnectionStatus,
  HistoryEvent,
  ReplayEvent,
  Workspace,
  WorkspaceAdapterEntry,
  WorkspaceCreateInput
} from "#common/records/workspace.ts"
import type { WorktreeCreateInput, WorktreeInfo, WorktreeTarget } from "#common/records/worktree.ts"

/**
 * Readonly, so the compiler stops a caller from pushing to an answer or sorting it in place,
 * though the array itself isn't frozen. The type informs only the compiler: `answers` hands on the
 * same route under another type and checks no data, so a row that names the wrong item still
 * builds. An empty list fits too. Where one must not be sent, the row says so itself, as
 * `sync.replay` does with `readonly [ReplayEvent, ...List<ReplayEvent>]`, which demands one event
 * before the rest.
 */
type List<Item> = readonly Item[]
/**
 * An object used as a map, for answers such as that of `session.status` and, with numbers, for the
 * whole body of `sync.history.list`. The keys are plain strings, so the compiler can't tell which
 * of them exist. If the answer is `{ s1: … }`, reading `s2` gives undefined, although by the
 * compiler's default rules its type is still `Value`. Code that looks up a name has to expect a
 * missing entry. With `never` as the value no entry can be given at all, which leaves just the
 * empty object.
 */
type ByName<Value> = Readonly<Record<string, Value>>
/** The data of a call whose response has no content. */
type Nothing = ByName<never>

/**
 * The target directory is nested in `destination`. `placeParameters` sorts only the outermost
 * names, so the nested one can't be taken for the location of the call. `{ sessionID: "s1",
 * destination: { directory: "/b" }, moveChanges: undefined }` gives the body `{ sessionID: "s1",
 * destination: { directory: "/b" } }`, because undefined values are skipped. The row starts with
 * `onServer`, whose query list is empty, so a `directory` written beside `sessionID` would match
 * no place and be dropped without an error.
 */
type MoveSessionInput = { sessionID: string; destination: { directory: string }; moveChanges?: boolean }
/**
 * The filters that `session.list` and `experimental.session.list` have in common. `cursor` is left
 * out on purpose of the types: it is a string in the first and a number in the second, and a
 * shared field would have to be both at once, which no value can be. Each row therefore adds its
 * own. All filters are optional, and only undefined counts as absent: `roots: false`, `start: 0`
 * and an empty `search` are still placed in the query.
 */
type SessionFilter = { roots?: boolean; start?: number; search?: string; limit?: number }
/**
 * Types are gone at run time, so the names of `SessionFilter` are needed again as values. `as
 * const` keeps them as literals; as plain strings they wouldn't be accepted by `query`. The
 * compiler rejects a name that the type lacks, but it doesn't notice one that is missing here.
 * Without "search", a call with `{ search: "x" }` would still build, `placeOf` would find no place
 * for it, and the list would come back unfiltered. A new filter has to be added to both. With
 * `inFolder`, `session.list` ends up with "directory", "workspace", these four and "cursor".
 */
const sessionFilterNames = ["roots", "start", "search", "limit"] as const
/**
 * Shared by `session.prompt` and `session.promptAsync`, which take the same `PromptRequest` and
 * differ in their path and answer: a stored message for the first, no content for the second. A
 * field that is added to the request must be added here too, or it is dropped from both calls in
 * silence. The order has no effect, since `placeOf` only asks whether a name is included.
 * `sessionID` isn't listed because the path contains it: `{ sessionID: "s1", parts: [] }` becomes
 * the path parameter `sessionID` and the body `{ parts: [] }`.
 */
const promptFieldNames = [
  "messageID",
  "model",
  "agent",
  "variant",
  "tools",
  "system",
  "format",
  "noReply",
  "parts"
] as const

/**
 * The name in braces is also the name of the parameter that callers pass, because `placeOf`
 * searches the path for `{sessionID}`. Renaming it here changes the calls of all rows built on
 * this constant. A plain literal in a `const` keeps its exact type, so `as const` isn't needed,
 * and templates written directly in a call keep theirs through the `const Path` parameter of
 * `routeWith`. The constant may also stand in the middle: `session.background` under
 * `experimental` gets "/experimental/session/{sessionID}/background".
 */
const session = "/session/{sessionID}"
/**
 * Here `as const` is needed, because a template with a substitution would otherwise have the type
 * `string`. `PathParameters` takes the names out of the literal type one by one: first
 * `sessionID`, then `messageID` and `partID` from the rest. From a mere `string` it could take
 * none and would yield `unknown`, so the compiler would no longer know of the three IDs, while the
 * path at run time stayed the same. In `part.update`, the parameter `part` is the whole body and
 * has nothing to do with this path.
 */
const part = `${session}/message/{messageID}/part/{partID}` as const
/**
 * Only a path prefix, not the `workspace` parameter of `Location`, which the rows below it take as
 * well and send in the query. The place of `id` depends on the row: `{ id: "w1" }` is put into the
 * path by `remove`, whose route ends with `{id}`, but into the body by `create` and `warp`, which
 * list it there. Adding `{id}` to this constant would move it into the path for those two as well,
 * since `placeOf` looks at the path first.
 */
const workspace = "/experimental/workspace"
/**
 * `second-operations.ts` has a constant with the same text for creating, removing and refreshing
 * copies, so a change of the route concerns both. Here it serves `generateName` alone, which gets
 * "/experimental/project/{projectID}/copy/generate-name". Its `context` is optional, but the body
 * isn't left out with it: `{ projectID: "p1" }` is sorted into `{ body: {}, path: { projectID:
 * "p1" } }`, because the route has a list of body members.
 */
const copy = "/experimental/project/{projectID}/copy"

/**
 * A row starts with its scope, verb and path, then names its parameters, and ends with `answers`
 * or `streams`, without which the answer would stay unknown. Each step returns a new `Operation`,
 * so rows share no state. `query` adds to the names from `inFolder`, but `body` and `wholeBody`
 * replace an earlier body. After `wholeBody`, the value of the named parameter is itself the body,
 * without an object around it. A name in both lists goes to the query: in `sync.replay`,
 * `directory` is the location, and `body_directory` reaches the body.
 */
export const operations = {
  global: {
    health: onServer("GET", "/global/health").answers<GlobalHealth>(),
    event: onServer("GET", "/global/event").query<{ brief?: boolean }>("brief").streams<GlobalStreamItem>(),
    dispose: onServer("POST", "/global/dispose").answers<boolean>(),
    upgrade: onServer("POST", "/global/upgrade").body<{ target: string }>("target").answers<GlobalUpgradeResult>(),
    config: {
      get: onServer("GET", "/global/config").answers<ConfigInfo>(),
      update: onServer("PATCH", "/global/config").wholeBody<{ config: ConfigPatch }>("config").answers<ConfigInfo>()
    }
  },
  event: { subscribe: inFolder("GET", "/event").streams<StreamItem>() },
  app: {
    log: inFolder("POST", "/log").body<LogInput>("service", "level", "message", "extra").answers<boolean>(),
    agents: inFolder("GET", "/agent").answers<List<AgentInfo>>(),
    skills: inFolder("GET", "/skill").answers<List<SkillInfo>>()
  },
  path: { get: inFolder("GET", "/path").answers<Paths>() },
  instance: { dispose: inFolder("POST", "/instance/dispose").answers<boolean>() },

  config: {
    get: inFolder("GET", "/config").answers<ConfigInfo>(),
    update: inFolder("PATCH", "/config").wholeBody<{ config: ConfigInfo }>("config").answers<ConfigInfo>(),
    problems: inFolder("GET", "/config/problems").answers<List<ConfigProblem>>(),
    providers: inFolder("GET", "/config/providers").answers<ConfigProviders>()
  },
  trust: {
    get: inFolder("GET", "/trust").answers<FolderTrust>(),
    agree: inFolder("POST", "/trust").body<{ fingerprint: string }>("fingerprint").answers<FolderTrust>()
  },
  auth: {
    set: onServer("PUT", "/auth/{providerID}").wholeBody<{ auth: AuthInfo }>("auth").answers<boolean>(),
    remove: onServer("DELETE", "/auth/{providerID}").answers<boolean>()
  },
  provider: {
    list: inFolder("GET", "/provider").answers<ProviderList>(),
    auth: inFolder("GET", "/provider/auth").answers<ByName<List<ProviderAuthMethod>>>(),
    models: onServer("POST", "/provider/models")
      .wholeBody<{ input: DiscoveryInput }>("input")
      .answers<DiscoveryResult>(),
    oauth: {
      authorize: inFolder("POST", "/provider/{providerID}/oauth/authorize")
        .body<ProviderAuthorizeInput>("method", "inputs")
        .answers<ProviderAuthorization | null>(),
      callback: inFolder("POST", "/provider/{providerID}/oauth/callback")
        .body<ProviderCallbackInput>("method", "code")
        .answers<boolean>()
    }
  },

  command: { list: inFolder("GET", "/command").answers<List<CommandInfo>>() },
  tool: {
    list: inFolder("GET", "/experimental/tool")
      .query<{ provider: string; model: string }>("provider", "model")
      .answers<List<ToolListItem>>(),
    ids: inFolder("GET", "/experimental/tool/ids").answers<List<string>>()
  },
  mcp: {
    status: inFolder("GET", "/mcp").query<{ wait?: boolean }>("wait").answers<McpStatusMap>(),
    add: inFolder("POST", "/mcp").body<{ name: string; config: McpConfig }>("name", "config").answers<McpStatusMap>(),
    connect: inFolder("POST", "/mcp/{name}/connect").answers<boolean>(),
    disconnect: inFolder("POST", "/mcp/{name}/disconnect").answers<boolean>(),
    auth: {
      start: inFolder("POST", "/mcp/{name}/auth").answers<McpAuthStart>(),
      callback: inFolder("POST", "/mcp/{name}/auth/callback").body<{ code: string }>("code").answers<McpStatus>(),
      authenticate: inFolder("POST", "/mcp/{name}/auth/authenticate").answers<McpStatus>(),
      remove: inFolder("DELETE", "/mcp/{name}/auth").answers<{ success: true }>()
    }
  },
  lsp: { status: inFolder("GET", "/lsp").answers<List<LspStatus>>() },
  formatter: { status: inFolder("GET", "/formatter").answers<List<FormatterStatus>>() },

  project: {
    list: inFolder("GET", "/project").answers<List<Project>>(),
    current: inFolder("GET", "/project/current").answers<Project>(),
    initGit: inFolder("POST", "/project/git/init").query<{ message?: string }>("message").answers<Project>(),
    update: inFolder("PATCH", "/project/{projectID}")
      .body<ProjectUpdate>("name", "icon", "commands")
      .answers<Project>(),
    directories: inFolder("GET", "/project/{projectID}/directories").answers<List<ProjectDirectory>>()
  },
  vcs: {
    get: inFolder("GET", "/vcs").answers<VcsInfo>(),
    status: inFolder("GET", "/vcs/status").answers<List<VcsFileStatus>>(),
    diff: inFolder("GET", "/vcs/diff")
      .query<{ mode?: VcsMode; context?: number; path?: string }>("mode", "context", "path")
      .answers<List<VcsFileDiff>>(),
    diff2: { raw: inFolder("GET", "/vcs/diff/raw").answers<string>() },
    apply: inFolder("POST", "/vcs/apply")
      .body<{ patch: string; skipApplied?: boolean }>("patch", "skipApplied")
      .answers<{ applied: boolean }>()
  },
  worktree: {
    list: inFolder("GET", "/experimental/worktree").answers<List<string>>(),
    create: inFolder("POST", "/experimental/worktree")
      .wholeBody<{ worktreeCreateInput?: WorktreeCreateInput }>("worktreeCreateInput")
      .answers<WorktreeInfo>(),
    remove: inFolder("DELETE", "/experimental/worktree")
      .wholeBody<{ worktreeRemoveInput: WorktreeTarget }>("worktreeRemoveInput")
      .answers<boolean>(),
    reset: inFolder("POST", "/experimental/worktree/reset")
      .wholeBody<{ worktreeResetInput: WorktreeTarget }>("worktreeResetInput")
      .answers<boolean>()
  },
  find: {
    text: inFolder("GET", "/find").query<{ pattern: string }>("pattern").answers<List<LegacyMatch>>(),
    files: inFolder("GET", "/find/file")
      .query<{ query: string; dirs?: "true" | "false"; type?: EntryType; limit?: number }>(
        "query",
        "dirs",
        "type",
        "limit"
      )
      .answers<List<string>>(),
    symbols: inFolder("GET", "/find/symbol").query<{ query: string }>("query").answers<List<JsonRecord>>()
  },
  file: {
    list: inFolder("GET", "/file").query<{ path: string }>("path").answers<List<FileNode>>(),
    newest: inFolder("GET", "/file/newest").answers<List<ListedFile>>(),
    read: inFolder("GET", "/file/content").query<{ path: string }>("path").answers<FileContent>(),
    status: inFolder("GET", "/file/status").answers<List<FileStatus>>()
  },
  pty: {
    shells: inFolder("GET", "/pty/shells").answers<List<ShellItem>>(),
    list: inFolder("GET", "/pty").answers<List<Pty>>(),
    create: inFolder("POST", "/pty").body<PtyCreateInput>("command", "args", "cwd", "title", "env").answers<Pty>(),
    get: inFolder("GET", "/pty/{ptyID}").answers<Pty>(),
    update: inFolder("PUT", "/pty/{ptyID}").body<PtyUpdateInput>("title", "size").answers<Pty>(),
    remove: inFolder("DELETE", "/pty/{ptyID}").answers<boolean>(),
    connectToken: inFolder("POST", "/pty/{ptyID}/connect-token").answers<{ ticket: string }>(),
    connect: inFolder("GET", "/pty/{ptyID}/connect")
      .query<{ cursor?: string; ticket?: string; receipts?: string }>("cursor", "ticket", "receipts")
      .answers<boolean>()
  },

  session: {
    list: inFolder("GET", "/session")
      .query<SessionFilter & { cursor?: string }>(...sessionFilterNames, "cursor")
      .answers<List<Session>>(),
    create: inFolder("POST", "/session")
      .body<SessionCreateInput>("parentID", "title", "agent", "model", "metadata", "permission")
      .answers<Session>(),
    status: inFolder("GET", "/session/status").answers<ByName<SessionStatus>>(),
    get: inFolder("GET", session).answers<Session>(),
    update: inFolder("PATCH", session)
      .body<SessionUpdateInput>("title", "time", "metadata", "permission")
      .answers<Session>(),
    delete: inFolder("DELETE", session).answers<boolean>(),
    fork: inFolder("POST", `${session}/fork`).body<{ messageID?: string }>("messageID").answers<Session>(),
    share: inFolder("POST", `${session}/share`).answers<Session>(),
    unshare: inFolder("DELETE", `${session}/share`).answers<Session>(),
    children: inFolder("GET", `${session}/children`).answers<List<Session>>(),
    todo: inFolder("GET", `${session}/todo`).answers<List<Todo>>(),

    messages: inFolder("GET", `${session}/message`)
      .query<{ limit?: number; before?: string; brief?: boolean }>("limit", "before", "brief")
      .answers<List<StoredMessage>>(),
    message: inFolder("GET", `${session}/message/{messageID}`)
      .query<{ brief?: boolean }>("brief")
      .answers<StoredMessage>(),
    prompt: inFolder("POST", `${session}/message`)
      .body<PromptRequest>(...promptFieldNames)
      .answers<StoredMessage>(),
    promptAsync: inFolder("POST", `${session}/prompt_async`)
      .body<PromptRequest>(...promptFieldNames)
      .answers<Nothing>(),
    command: inFolder("POST", `${session}/command`)
      .body<CommandRequest>("messageID", "command", "arguments", "agent", "model", "variant", "parts")
      .answers<StoredMessage>(),
    shell: inFolder("POST", `${session}/shell`)
      .body<ShellRequest>("messageID", "agent", "model", "command")
      .answers<StoredMessage>(),
    summarize: inFolder("POST", `${session}/summarize`).body<ModelRef>("providerID", "modelID").answers<boolean>(),
    abort: inFolder("POST", `${session}/abort`).answers<boolean>(),

    diff: inFolder("GET", `${session}/diff`).query<{ messageID?: string }>("messageID").answers<List<FileDiff>>(),
    revert: inFolder("POST", `${session}/revert`).body<RevertInput>("messageID", "partID").answers<Session>(),
    unrevert: inFolder("POST", `${session}/unrevert`).answers<RestoredSession>(),
    setBack: inFolder("GET", `${session}/set-back`).answers<List<SetBack>>(),
    exchangeVersion: inFolder("POST", `${session}/set-back/exchange`)
      .body<{ version: string; isExchanged: boolean }>("version", "isExchanged")
      .answers<Nothing>()
  },
  part: {
    update: inFolder("PATCH", part).wholeBody<{ part: Part }>("part").answers<Part>(),
    delete: inFolder("DELETE", part).answers<boolean>()
  },
  permission: {
    list: inFolder("GET", "/permission").answers<List<PermissionRequest>>(),
    reply: inFolder("POST", "/permission/{requestID}/reply")
      .body<{ reply: PermissionReply; message?: string }>("reply", "message")
      .answers<boolean>(),
    /** @deprecated Use `reply`. */
    respond: inFolder("POST", `${session}/permissions/{permissionID}`)
      .body<{ response: PermissionReply }>("response")
      .answers<boolean>()
  },
  question: {
    list: inFolder("GET", "/question").answers<List<QuestionRequest>>(),
    reply: inFolder("POST", "/question/{requestID}/reply")
      .body<{ answers: List<QuestionAnswer> }>("answers")
      .answers<boolean>(),
    reject: inFolder("POST", "/question/{requestID}/reject").answers<boolean>()
  },
  sync: {
    start: inFolder("POST", "/sync/start").answers<boolean>(),
    replay: inFolder("POST", "/sync/replay")
      .body<{ directory: string; events: readonly [ReplayEvent, ...List<ReplayEvent>] }>("directory", "events")
      .answers<{ sessionID: string }>(),
    steal: inFolder("POST", "/sync/steal").body<{ sessionID: string }>("sessionID").answers<{ sessionID: string }>(),
    history: {
      list: inFolder("POST", "/sync/history")
        .query<{ project?: string }>("project")
        .wholeBody<{ body: ByName<number> }>("body")
        .answers<List<HistoryEvent>>()
    }
  },

  tui: {
    appendPrompt: inFolder("POST", "/tui/append-prompt").body<{ text: string }>("text").answers<boolean>(),
    openHelp: inFolder("POST", "/tui/open-help").answers<boolean>(),
    openSessions: inFolder("POST", "/tui/open-sessions").answers<boolean>(),
    openThemes: inFolder("POST", "/tui/open-themes").answers<boolean>(),
    openModels: inFolder("POST", "/tui/open-models").answers<boolean>(),
    submitPrompt: inFolder("POST", "/tui/submit-prompt").answers<boolean>(),
    clearPrompt: inFolder("POST", "/tui/clear-prompt").answers<boolean>(),
    executeCommand: inFolder("POST", "/tui/execute-command").body<{ command: string }>("command").answers<boolean>(),
    showToast: inFolder("POST", "/tui/show-toast")
      .body<typeof Toast.Type>("title", "message", "variant", "duration")
      .answers<boolean>(),
    publish: inFolder("POST", "/tui/publish")
      .wholeBody<{ body: { type: string; properties: JsonRecord } }>("body")
      .answers<boolean>(),
    selectSession: inFolder("POST", "/tui/select-session").body<{ sessionID: string }>("sessionID").answers<boolean>(),
    control: {
      request: inFolder("POST", "/tui/control/request").wholeBody<{ body: JsonRecord }>("body").answers<JsonRecord>(),
      next: inFolder("GET", "/tui/control/next").answers<JsonRecord>(),
      response: inFolder("POST", "/tui/control/response").wholeBody<{ body: JsonRecord }>("body").answers<boolean>()
    }
  },

  experimental: {
    capabilities: { get: inFolder("GET", "/experimental/capabilities").answers<Capabilities>() },
    console: {
      get: inFolder("GET", "/experimental/console").answers<ConsoleState>(),
      listOrgs: inFolder("GET", "/experimental/console/orgs").answers<List<ConsoleOrg>>(),
      switchOrg: inFolder("POST", "/experimental/console/switch")
        .body<ConsoleSwitch>("accountID", "orgID")
        .answers<boolean>()
    },
    controlPlane: {
      moveSession: onServer("POST", "/experimental/control-plane/move-session")
        .body<MoveSessionInput>("sessionID", "destination", "moveChanges")
        .answers<Nothing>()
    },
    projectCopy: {
      generateName: inFolder("POST", `${copy}/generate-name`)
        .body<{ context?: string }>("context")
        .answers<{ name: string }>()
    },
    workspace: {
      adapter: { list: inFolder("GET", `${workspace}/adapter`).answers<List<WorkspaceAdapterEntry>>() },
      list: inFolder("GET", workspace).answers<List<Workspace>>(),
      create: inFolder("POST", workspace)
        .body<WorkspaceCreateInput>("id", "type", "branch", "extra")
        .answers<Workspace>(),
      syncList: inFolder("POST", `${workspace}/sync-list`).answers<Nothing>(),
      status: inFolder("GET", `${workspace}/status`).answers<List<ConnectionStatus>>(),
      remove: inFolder("DELETE", `${workspace}/{id}`).answers<Workspace | void>(),
      warp: inFolder("POST", `${workspace}/warp`)
        .body<{ id: string | null; sessionID: string; copyChanges?: boolean }>("id", "sessionID", "copyChanges")
        .answers<Nothing>()
    },
    resource: { list: inFolder("GET", "/experimental/resource").answers<ByName<McpResource>>() },
    session: {
      list: inFolder("GET", "/experimental/session")
        .query<SessionFilter & { cursor?: number; archived?: boolean }>(...sessionFilterNames, "cursor", "archived")
        .answers<List<GlobalSession>>(),
      background: inFolder("POST", `/experimental${session}/background`).answers<boolean>()
    }
  },
  v2: secondOperations
}
