import type { FileContent } from "#common/file.ts"
import type { Message, Part, ToolPart } from "#common/message.ts"
import type { InterfaceSlots } from "#renderer/state/slots.ts"

/** What the page lets a card do with a file. A control is drawn only when its function is given. */
export interface FileAccess {
  /** In the side panel. */
  onOpenFile?: ((path: string) => void) | undefined
  /** In the application that the system has for it. */
  onOpenInApp?: ((path: string) => void) | undefined
  filePresentation?: InterfaceSlots["filePresentation"]
  /** Never rejects: a file that could not be read has no content afterwards. */
  loadFile?: ((path: string, options?: { force?: boolean }) => Promise<unknown>) | undefined
  getFileContent?: ((path: string) => FileContent | undefined) | undefined
}

export interface PartProps<Shown extends Part = Part> extends FileAccess {
  part: Shown
  message: Message
  /** Stays when a later call takes the place of the part. */
  cardKey?: string | undefined
  /** Of the same file, which have no card of their own. */
  earlierEdits?: readonly ToolPart[] | undefined
  hideDetails?: boolean | undefined
  defaultOpen?: boolean | undefined
  toolOpen?: boolean | undefined
  onToolOpenChange?: ((open: boolean) => void) | undefined
  deferToolContent?: boolean | undefined
  virtualizeDiff?: boolean | undefined
  /** The part's size may have changed. */
  onContentRendered?: (() => void) | undefined
  /** The text part that offers to be copied: none when null, the message's last when absent. */
  showAssistantCopyPartID?: string | null | undefined
  turnDurationMs?: number | undefined
}
