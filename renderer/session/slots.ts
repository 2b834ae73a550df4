// What the application puts into the two conversation pages. A page draws nothing for a slot that is empty.

import { type Component, mergeProps, type ParentComponent } from "solid-js"
import type { PaletteInput } from "#renderer/dialogs/palette/model.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { CommandPanel } from "#renderer/session/actions/commands.ts"
import type { ConnectionCheck } from "#renderer/session/draft/readiness/preparation.ts"
import type { createSizing } from "#renderer/state/panel/sizing.ts"

export interface SessionSlots {
  /** Puts a session's controls into the title bar. */
  header?: Component | undefined
  /** Puts the status of a draft's directory into the title bar. */
  draftStatus?: Component | undefined
  /** Stands around a session's page, and lives as long as its directory is shown. */
  workspaceProvider?: ParentComponent | undefined
  /** Called once by each session page, in its contexts. */
  createSidePanel?: (() => SidePanel) | undefined
  terminal?: Component | undefined
  /** Loads the dialog that searches files and commands. */
  loadPalette?: (() => Promise<Component<PaletteInput>>) | undefined
  /** Loads what the status button opens. */
  loadStatusCards?: (() => Promise<StatusCards>) | undefined
  /** Asks whether the account reaches its cloud services. */
  checkConnection?: ConnectionCheck | undefined
}

export interface SidePanel {
  /** Shown while the review or the file tree is open. `stacked` is above the terminal. */
  View: Component<{ stacked: boolean; sizing: ReturnType<typeof createSizing> }>
  showFile: (path: string) => void
  changes: { count: () => number; show: () => void }
  commands: CommandPanel
}

export interface StatusCards {
  StatusPopoverBody: Component
  StatusPopoverServerBody: Component
}

const Slots = createSimpleContext({
  name: "SessionSlots",
  // A provider adds to what those around it have filled.
  init: (props: SessionSlots): SessionSlots => mergeProps(useSessionSlots(), props)
})

export const SessionSlotsProvider = Slots.provider

export const useSessionSlots = (): SessionSlots => Slots.useOptional() ?? {}
