import type { FileDiffMetadata } from "@pierre/diffs"
import type { MediaOptions } from "#renderer/content/file/media.tsx"
import type { SelectedLineRange, SelectionSide } from "#renderer/state/file/selection.ts"

export interface FileText {
  name: string
  contents: string
  /** A checksum of the contents. If given, the highlighted text is cached. */
  cacheKey?: string | undefined
}

export interface LinePlace {
  lineNumber: number
  /** Side of a diff. The new file unless given. */
  side?: SelectionSide | undefined
}

export interface LineAnnotation<Metadata = unknown> extends LinePlace {
  metadata: Metadata
}

export interface FileProps<Metadata = unknown> extends FileOptions<Metadata> {
  mode: "text" | "diff"
}

export interface FileOptions<Metadata = unknown> {
  /** Shown in text mode. */
  file?: FileText | undefined
  /** Shown in diff mode. If missing, `before` and `after` are compared. */
  fileDiff?: FileDiffMetadata | undefined
  before?: FileText | undefined
  after?: FileText | undefined
  diffStyle?: "unified" | "split" | undefined
  hunkSeparators?: "line-info-basic" | "simple" | undefined
  /** Also shows the lines between the changes, if the diff holds whole files. */
  expandUnchanged?: boolean | undefined
  /** Draws only the rows near the visible part of the nearest scrolling ancestor. True unless given. */
  virtualize?: boolean | undefined
  media?: MediaOptions | undefined

  enableLineSelection?: boolean | undefined
  selectedLines?: SelectedLineRange | null | undefined
  commentedLines?: readonly SelectedLineRange[] | undefined
  /** Called for each change during a selection. */
  onLineSelected?(range: SelectedLineRange | null): void
  onLineSelectionEnd?(range: SelectedLineRange | null): void
  /** Called one frame after a drag over several line numbers has ended. */
  onLineNumberSelectionEnd?(range: SelectedLineRange): void

  annotations?: readonly LineAnnotation<Metadata>[] | undefined
  renderAnnotation?(annotation: LineAnnotation<Metadata>): HTMLElement | undefined
  enableGutterUtility?: boolean | undefined
  renderGutterUtility?(hoveredLine: () => LinePlace | undefined): HTMLElement | null | undefined

  /** Expanded and scrolled to as soon as the lines are drawn. */
  wantedLine?: LinePlace | undefined
  onLineReached?(): void

  /** Called once the lines of new content are drawn. */
  onRendered?(): void
  /** Called with a function that opens this viewer's search, and with null when the viewer is removed. */
  search?: { register(find: { focus(): void } | null): void } | undefined
  class?: string | undefined
  classList?: Record<string, boolean | undefined> | undefined
}

declare module "#renderer/platform/file-component.ts" {
  interface FileComponentProps extends FileOptions {}
}
