import type { Text as SharedText } from "yjs"
import type { ReviewAction } from "#common/latex/records.ts"
import type { LatexPendingEdit } from "#renderer/latex/review/records.ts"
import type { LatexQuotedSelection } from "#renderer/platform/event/handoff.ts"

export interface LatexEditorProps {
  /** Another path is another document with its own undo history, unless `shared` stays the same. */
  path: string
  /** Its next editor, in whatever tab, takes over the cursor and the undo history that this one leaves. */
  fileKey?: string | undefined
  label: string
  value: string
  /** While it is given the editor reads and writes it change by change, and `value` only follows. */
  shared?: SharedText | undefined
  disabled?: boolean | undefined
  /** Waits until its file is shown. */
  jump?: LatexJump | undefined
  compileErrors?: readonly LineError[] | undefined

  reviewActions?: readonly LatexPendingEdit[] | undefined
  reviewFocusID?: string | undefined
  reviewReadonly?: boolean | undefined
  reviewBusy?: boolean | undefined
  onReview?: ((editID: string, decision: ReviewAction) => void) | undefined

  /** After each edit by the user, and none by anybody else. */
  onInput?: ((value: string) => void) | undefined
  onComposition?: ((active: boolean) => void) | undefined
  onSave?: (() => void) | undefined
  /** Answers whether the composer took it. */
  onQuote?: ((selection: LatexSourceSelection) => boolean) | undefined
  /** Called with nothing when the editor goes. */
  registerCommands?: ((commands: LatexEditorCommands | undefined) => void) | undefined
}

export interface LatexJump {
  path: string
  line: number
  /** The time of the request, so that the same line can be asked for twice. */
  at: number
}

export interface LineError {
  /** From 1. */
  line: number
  message: string
}

export type LatexSourceSelection = Omit<LatexQuotedSelection, "projectID" | "projectTitle" | "path" | "version">

export interface LatexEditorCommands {
  /** Takes a cursor that is out of sight to the text that she sees. */
  focus(): void
  find(): void
  /** The cursor's, from 1. */
  line(): number
}
