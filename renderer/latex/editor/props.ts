import type { Text as SharedText } from "yjs"
import type { ReviewAction } from "#common/latex/records.ts"
import type { LatexPendingEdit } from "#renderer/latex/review/records.ts"
import type { LatexQuotedSelection } from "#renderer/platform/event/handoff.ts"

export interface LatexEditorProps {
  /** A new path means a new document with its own undo history, unless `shared` stays the same. */
  path: string
  /** The next editor with this key, in any tab, continues with the cursor and the undo history of this one. */
  fileKey?: string | undefined
  label: string
  /** Set if LaTeX reads the file in an old encoding. */
  encoding?: string | undefined
  value: string
  /** If set, the editor reads and writes this text change by change, and ignores `value`. */
  shared?: SharedText | undefined
  /** Whether `shared` may still follow. */
  awaitsShared?: boolean | undefined
  disabled?: boolean | undefined
  /** Takes effect when its file is shown. */
  jump?: LatexJump | undefined
  compileErrors?: readonly LineError[] | undefined

  reviewActions?: readonly LatexPendingEdit[] | undefined
  reviewFocusID?: string | undefined
  reviewReadonly?: boolean | undefined
  reviewBusy?: boolean | undefined
  onReview?: ((editID: string, decision: ReviewAction) => void) | undefined

  /** Called only after edits by the user. */
  onInput?: ((value: string) => void) | undefined
  onComposition?: ((active: boolean) => void) | undefined
  onSave?: (() => void) | undefined
  /** Returns whether the message box has accepted the quote. */
  onQuote?: ((selection: LatexSourceSelection) => boolean) | undefined
  /** Called with undefined when the editor is removed. */
  registerCommands?: ((commands: LatexEditorCommands | undefined) => void) | undefined
}

export interface LatexJump {
  path: string
  line: number
  /** The time of the request, which tells repeated jumps to the same line apart. */
  at: number
  /** Whether the user has done nothing else since the request. The file may have to load first. */
  mayFocus: () => boolean
}

export interface LineError {
  /** Counts from 1. */
  line: number
  message: string
}

export type LatexSourceSelection = Omit<LatexQuotedSelection, "projectID" | "projectTitle" | "path" | "version">

export interface LatexEditorCommands {
  /** If the cursor is outside the visible text, moves it there. */
  focus(): void
  find(): void
  /** The line of the cursor, counting from 1. */
  line(): number
}
