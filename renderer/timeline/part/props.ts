import type { FileContent } from "#common/records/file.ts"
import type { Message, Part, ToolPart } from "#common/records/message.ts"
import type { InterfaceSlots } from "#renderer/state/slots.ts"

/** What cards can do with files. A button is shown only if its function is given. */
export interface FileAccess {
  /** Opens a file in the side panel. */
  onOpenFile?: ((path: string) => void) | undefined
  /** Opens a file in the system's application for it. */
  onOpenInApp?: ((path: string) => void) | undefined
  filePresentation?: InterfaceSlots["filePresentation"]
  /** Never rejects. If the file could not be read, `getFileContent` returns undefined afterwards. */
  loadFile?: ((path: string, options?: { force?: boolean }) => Promise<unknown>) | undefined
  getFileContent?: ((path: string) => FileContent | undefined) | undefined
}

export interface PartProps<Shown extends Part = Part> extends FileAccess {
  part: Shown
  message: Message
  /** Identifies the card, and stays the same when it shows a later call. */
  cardKey?: string | undefined
  /** Earlier edits of the same file, which this card shows too. */
  earlierEdits?: readonly ToolPart[] | undefined
  hideDetails?: boolean | undefined
  defaultOpen?: boolean | undefined
  toolOpen?: boolean | undefined
  onToolOpenChange?: ((open: boolean) => void) | undefined
  deferToolContent?: boolean | undefined
  virtualizeDiff?: boolean | undefined
  /** Called when the size of the part may have changed. */
  onContentRendered?: (() => void) | undefined
  /** The id of the text part with a copy button. Null for none, undefined for the last one of the message. */
  showAssistantCopyPartID?: string | null | undefined
  turnDurationMs?: number | undefined
}
