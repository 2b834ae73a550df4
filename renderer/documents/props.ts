import type { DesktopResult } from "#common/bridge/result.ts"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import type { DocumentFilter, DocumentKind } from "#renderer/documents/types.ts"

/** A home belongs to one account: the host creates a new one when the account changes. */
export interface DocumentsHomeProps {
  bridge: DocumentsBridge
  accountID: string
  /** Whether the home is visible. */
  active: boolean
  filter: DocumentFilter
  onFilter: (filter: DocumentFilter) => void
  /** The conversation whose tabs `onOpen` adds to. */
  conversation: string
  onOpen: (target: DocumentTarget) => void
  onRenamed: (target: DocumentTarget) => void
  visits: readonly DocumentVisit[]
  forgetVisit: (kind: DocumentKind, id: string) => void
  /** Deletes LaTeX projects. Fails with "locked" if an open tab has text that can't be saved. */
  deletion: {
    locked: (projectID: string) => boolean
    remove: (projectID: string, accountID: string) => Promise<DesktopResult<unknown>>
  }
}

/** The document of a tab: a writing document or a LaTeX project. */
export interface DocumentTarget {
  kind: DocumentKind
  id: string
  title: string
  /** Only for writing documents: the `doc_type` of the service. */
  docType?: string | undefined
  path?: string | undefined
}

export interface DocumentVisit {
  kind: DocumentKind
  id: string
  /** 0 if unknown. */
  opened: number
}
