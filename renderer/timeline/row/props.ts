import type { SessionStatus } from "#common/records/session.ts"
import type { MessageActions } from "#renderer/timeline/message/user.tsx"
import type { ProjectedTurn } from "#renderer/timeline/model/projection.ts"
import type { RowKind, TimelineRow } from "#renderer/timeline/model/timeline-row-model.ts"
import type { FileAccess } from "#renderer/timeline/part/props.ts"

/** State and functions that all rows of a timeline share. */
export interface RowScope {
  sessionID: string
  files: FileAccess
  actions: () => MessageActions | undefined
  status: () => SessionStatus | undefined
  /** Whether the user has opened or closed something. Kept while its row is scrolled out of view. */
  isOpen: (key: string) => boolean | undefined
  setOpen: (key: string, open: boolean) => void
}

export interface RowProps<Kind extends RowKind = RowKind> {
  row: TimelineRow<Kind>
  turn: ProjectedTurn
  scope: RowScope
  onSizeChange: () => void
}
