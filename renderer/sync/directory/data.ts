import type { AgentInfo } from "#common/agent.ts"
import type { CommandInfo } from "#common/command.ts"
import type { ConfigInfo } from "#common/config/config.ts"
import type { LspStatus } from "#common/lsp.ts"
import type { McpStatusMap } from "#common/mcp.ts"
import type { ProjectUpdate } from "#common/project.ts"
import type { Paths } from "#common/server.ts"
import type { Session } from "#common/session.ts"
import type { FolderTrust } from "#common/trust.ts"
import type { VcsInfo } from "#common/vcs.ts"
import { emptyCatalog, type ProviderCatalog } from "#renderer/sync/read/catalog.ts"

/** What a page knows of one folder on a server. */
export interface DirectoryData {
  /** "partial": paths, project, configuration and agents were asked for; the rest is on its way or has failed. */
  status: "loading" | "partial" | "complete"
  /** Until it is loaded only `directory` is set, as it was asked for. */
  path: Paths
  /** The project's id; empty until it is known. */
  project: string
  /** Sorted by id, children included. */
  session: Session[]
  /** How many root sessions are kept, besides the recent ones. */
  limit: number
  /** An estimate of the root sessions on the server: above those listed while there are more. */
  sessionTotal: number
  provider: ProviderCatalog
  provider_ready: boolean
  config: ConfigInfo
  /** Which of the folder's settings wait until the user trusts them. */
  trust: FolderTrust
  agent: readonly AgentInfo[]
  command: readonly CommandInfo[]
  mcp: McpStatusMap
  mcp_ready: boolean
  lsp: readonly LspStatus[]
  lsp_ready: boolean
  vcs: VcsInfo
  /** What the user has set for a project that the server keeps no record of. */
  projectMeta?: ProjectUpdate | undefined
  icon?: string | undefined
}

export const emptyPaths = (directory = ""): Paths => ({ home: "", state: "", config: "", worktree: "", directory })

export const nothingHeld = (): FolderTrust => ({ directory: "", held: [], fingerprint: "" })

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
  trust: nothingHeld(),
  agent: [],
  command: [],
  mcp: {},
  mcp_ready: false,
  lsp: [],
  lsp_ready: false,
  vcs: {}
})
