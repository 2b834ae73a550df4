// The conversation on screen.

export interface ConversationState {
  /** Empty for a draft. */
  conversationID: string
  conversationDraftID: string
  conversationServerURL: string
  projectDirectory: string
  /** Stands for the conversation in the research browser while it has no session. */
  browserDraftID: string
}

export const initialConversation = (): ConversationState => ({
  conversationID: "",
  conversationDraftID: "",
  conversationServerURL: "",
  projectDirectory: "",
  browserDraftID: newBrowserDraftID()
})

export const newBrowserDraftID = () => `draft-${crypto.randomUUID()}`

/** An event that names no session is for the one on screen. */
export const isForShown = (state: ConversationState, { sessionID }: { sessionID?: string | undefined }) =>
  !sessionID || sessionID === state.conversationID
