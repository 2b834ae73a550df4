// The data that the stores load from a server, in the same format for both generations.

import type { AgentInfo } from "#common/records/agent.ts"
import type { CommandInfo } from "#common/records/command.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { ConfigProblem } from "#common/records/config/problem.ts"
import type { LspStatus } from "#common/records/lsp.ts"
import type { McpResource, McpStatusMap } from "#common/records/mcp.ts"
import type { StoredMessage } from "#common/records/message.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { Project } from "#common/records/project.ts"
import type { QuestionRequest } from "#common/records/question.ts"
import type { Paths } from "#common/records/server.ts"
import type { Session, SessionStatus, SetBack, Todo } from "#common/records/session.ts"
import type { FolderTrust } from "#common/records/trust.ts"
import type { ReferenceInfo } from "#common/records/v2/reference.ts"
import type { VcsInfo } from "#common/records/vcs.ts"
import type { ProviderCatalog } from "#renderer/sync/read/catalog.ts"
import type { ServerEventV2 } from "#renderer/sync/server/event/event.ts"

type DirectoryRead<Answer> = (directory: string) => Promise<Answer>
/** Without a directory, returns the data of the whole server. */
type OptionalDirectoryRead<Answer> = (directory?: string) => Promise<Answer>

export interface SessionReader {
  session: (sessionID: string) => Promise<Session>
  /**
   * Returns the newest `limit` messages before the cursor. The last page has no `cursor`. Large files may have an empty
   * URL, unless they are pictures.
   */
  messages: (sessionID: string, limit: number, before?: string) => Promise<MessagePage>
  message: (sessionID: string, messageID: string, options?: { withFiles?: boolean }) => Promise<StoredMessage>
  /** Handles the events of a second-generation server, and updates the messages in the session store. */
  follow?: (event: ServerEventV2) => void
  /** Called when the store has removed the messages of a session. */
  forget?: (sessionID: string) => void
  todos: (sessionID: string) => Promise<readonly Todo[]>
  setBack: (sessionID: string) => Promise<readonly SetBack[]>
  /** Without a directory, returns those of all directories. */
  statuses: OptionalDirectoryRead<Readonly<Record<string, SessionStatus>>>
  permissions: DirectoryRead<readonly PermissionRequest[]>
  questions: DirectoryRead<readonly QuestionRequest[]>
}

export interface ServerReader extends SessionReader {
  rootSessions: (directory: string, limit: number) => Promise<RootSessions>
  projects: () => Promise<readonly Project[]>
  project: DirectoryRead<Project>
  config: OptionalDirectoryRead<ConfigInfo>
  /** The errors of agents, commands and skills that the server has left out. */
  configProblems: DirectoryRead<readonly ConfigProblem[]>
  trust: DirectoryRead<FolderTrust>
  path: OptionalDirectoryRead<Paths>
  providers: OptionalDirectoryRead<ProviderCatalog>
  agents: DirectoryRead<readonly AgentInfo[]>
  commands: DirectoryRead<readonly CommandInfo[]>
  references: DirectoryRead<readonly ReferenceInfo[]>
  mcp: DirectoryRead<McpStatusMap>
  mcpResources: DirectoryRead<Readonly<Record<string, McpResource>>>
  lsp: DirectoryRead<readonly LspStatus[]>
  vcs: DirectoryRead<VcsInfo>
}

export interface MessagePage {
  readonly items: readonly StoredMessage[]
  readonly cursor: string | undefined
}

export interface RootSessions {
  readonly data: readonly Session[]
  /** False if the server has refused a request with a limit. */
  readonly limited: boolean
}
