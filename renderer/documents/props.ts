import type { DesktopResult } from "#common/bridge/result.ts"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import type { DocumentFilter, DocumentKind } from "#renderer/documents/types.ts"

/** A home belongs to one account: its host makes another when the account changes. */
export interface DocumentsHomeProps {
  bridge: DocumentsBridge
  accountID: string
  /** It is on screen. */
  active: boolean
  filter: DocumentFilter
  onFilter: (filter: DocumentFilter) => void
  /** Names the conversation in which `onOpen` makes its tab. */
  conversation: string
  onOpen: (target: DocumentTarget) => void
  onRenamed: (target: DocumentTarget) => void
  visits: readonly DocumentVisit[]
  forgetVisit: (kind: DocumentKind, id: string) => void
  /** Of LaTeX projects. Answers "locked" when an open tab has text that can't be saved. */
  deletion: {
    locked: (projectID: string) => boolean
    remove: (projectID: string, accountID: string) => Promise<DesktopResult<unknown>>
  }
}

/** A writing document or a LaTeX project: what a tab shows. */
export interface DocumentTarget {
  kind: DocumentKind
  id: string
  title: string
  path?: string | undefined
}

export interface DocumentVisit {
  kind: DocumentKind
  id: string
  /** 0 when it is not known. */
  opened: number
}
