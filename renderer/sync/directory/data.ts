import type { AgentInfo } from "#common/records/agent.ts"
import type { CommandInfo } from "#common/records/command.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { LspStatus } from "#common/records/lsp.ts"
import type { McpStatusMap } from "#common/records/mcp.ts"
import type { ProjectUpdate } from "#common/records/project.ts"
import type { Paths } from "#common/records/server.ts"
import type { Session } from "#common/records/session.ts"
import type { FolderTrust } from "#common/records/trust.ts"
import type { VcsInfo } from "#common/records/vcs.ts"
import { emptyCatalog, type ProviderCatalog } from "#renderer/sync/read/catalog.ts"

/** The loaded data of a directory. */
export interface DirectoryData {
  /** "partial": paths, project, configuration and agents were requested. Other requests are running or have failed. */
  status: "loading" | "partial" | "complete"
  /** Until it is loaded, only `directory` is set, to the requested path. */
  path: Paths
  /** The project's id, empty until it is loaded. */
  project: string
  /** Sorted by id. Includes child sessions. */
  session: Session[]
  /** The number of root sessions that are kept in addition to recent ones. */
  limit: number
  /** The estimated number of root sessions on the server. Greater than that of the listed ones if there are more. */
  sessionTotal: number
  provider: ProviderCatalog
  provider_ready: boolean
  config: ConfigInfo
  /** The settings of the directory that are ignored until the user trusts them. */
  trust: FolderTrust
  agent: readonly AgentInfo[]
  command: readonly CommandInfo[]
  mcp: McpStatusMap
  mcp_ready: boolean
  lsp: readonly LspStatus[]
  lsp_ready: boolean
  vcs: VcsInfo
  /** The name and settings that the user has given to a project without a record on the server. */
  projectMeta?: ProjectUpdate | undefined
  icon?: string | undefined
}

export const emptyPaths = (directory = ""): Paths => ({ home: "", state: "", config: "", worktree: "", directory })

export const emptyFolderTrust = (): FolderTrust => ({ directory: "", held: [], fingerprint: "" })

export const emptyDirectoryData = (directory: string): DirectoryData => ({
  status: "loading",
  path: emptyPaths(directory),
  project: "",
  session: [],
  limit: 10,
  sessionTotal: 0,
  provider: emptyCatalog(),
  provider_ready: false,
  config: {},
  trust: emptyFolderTrust(),
  agent: [],
  command: [],
  mcp: {},
  mcp_ready: false,
  lsp: [],
  lsp_ready: false,
  vcs: {}
})
