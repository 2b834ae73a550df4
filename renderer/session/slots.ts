// The slots in which the application adds components to the pages of drafts and conversations. An empty slot renders
// nothing.

import { type Component, mergeProps, type ParentComponent } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { ConnectionCheck } from "#renderer/session/draft/readiness/preparation.ts"

export interface SessionSlots {
  /** Wraps the page of a conversation, and stays mounted while its directory is shown. */
  workspaceProvider?: ParentComponent | undefined
  terminal?: Component | undefined
  /** Checks whether the account reaches its cloud services. */
  checkConnection?: ConnectionCheck | undefined
}

const Slots = createSimpleContext({
  name: "SessionSlots",
  // Keeps the slots that an outer provider has filled.
  init: (props: SessionSlots): SessionSlots => mergeProps(useSessionSlots(), props)
})

export const SessionSlotsProvider = Slots.provider

export const useSessionSlots = (): SessionSlots => Slots.useOptional() ?? {}
