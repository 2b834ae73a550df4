import type { FileDiffMetadata } from "@pierre/diffs"
import type { MediaOptions } from "#renderer/review/file/media/media.tsx"
import type { SelectedLineRange, SelectionSide } from "#renderer/state/file/selection.ts"

export interface FileText {
  name: string
  contents: string
  /** The checksum of the contents; with it, the highlighted text is remembered. */
  cacheKey?: string | undefined
}

export interface LinePlace {
  lineNumber: number
  /** In a diff; the new file unless given. */
  side?: SelectionSide | undefined
}

export interface LineAnnotation<Metadata = unknown> extends LinePlace {
  metadata: Metadata
}

export interface FileProps<Metadata = unknown> extends FileOptions<Metadata> {
  mode: "text" | "diff"
}

export interface FileOptions<Metadata = unknown> {
  /** What the text mode shows. */
  file?: FileText | undefined
  /** What the diff mode shows; without it, `before` and `after` are compared. */
  fileDiff?: FileDiffMetadata | undefined
  before?: FileText | undefined
  after?: FileText | undefined
  diffStyle?: "unified" | "split" | undefined
  hunkSeparators?: "line-info-basic" | "simple" | undefined
  /** Shows the lines between the changes too, where the diff holds whole files. */
  expandUnchanged?: boolean | undefined
  /** Only the rows near the visible part of the nearest scrolling ancestor are drawn, unless this is false. */
  virtualize?: boolean | undefined
  media?: MediaOptions | undefined

  enableLineSelection?: boolean | undefined
  selectedLines?: SelectedLineRange | null | undefined
  commentedLines?: readonly SelectedLineRange[] | undefined
  /** Each change while the user selects. */
  onLineSelected?(range: SelectedLineRange | null): void
  onLineSelectionEnd?(range: SelectedLineRange | null): void
  /** A frame after the end of a drag over several line numbers. */
  onLineNumberSelectionEnd?(range: SelectedLineRange): void

  annotations?: readonly LineAnnotation<Metadata>[] | undefined
  renderAnnotation?(annotation: LineAnnotation<Metadata>): HTMLElement | undefined
  enableGutterUtility?: boolean | undefined
  renderGutterUtility?(hoveredLine: () => LinePlace | undefined): HTMLElement | null | undefined

  /** Is unfolded and scrolled to, as soon as the lines are there. */
  wantedLine?: LinePlace | undefined
  onLineReached?(): void

  /** After each new content, once its lines are there. */
  onRendered?(): void
  /** Hands over a way to open this viewer's find, and takes it back with null. */
  search?: { register(find: { focus(): void } | null): void } | undefined
  class?: string | undefined
  classList?: Record<string, boolean | undefined> | undefined
}

declare module "#renderer/platform/file-component.ts" {
  interface FileComponentProps extends FileOptions {}
}
