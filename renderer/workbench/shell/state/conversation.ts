// Identifies the visible conversation.

export interface ConversationState {
  /** Empty for a draft. */
  conversationID: string
  conversationDraftID: string
  conversationServerURL: string
  projectDirectory: string
  /** Identifies a conversation without a session in the research browser. */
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

/** An event without a session id is for the visible conversation. */
export const isForShown = (state: ConversationState, { sessionID }: { sessionID?: string | undefined }) =>
  !sessionID || sessionID === state.conversationID
