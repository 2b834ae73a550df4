// The scholar panel and its roundtable.

/** The page with the scholars' profiles, which the panel shows by default. */
export const SCHOLAR_PATH = "/scholar"

export interface ScholarState {
  /** The chat product's page that the panel shows. */
  scholarPath: string
  /** The conversation's id in the chat product. */
  scholarConversationID: string
  /** The session whose tool has started that conversation. */
  scholarSessionID: string
  /** Whether the roundtable is running and accepts messages. */
  scholarRunning: boolean
  scholarInterjection: string
  scholarInterjectionStatus: string
}

export const NO_SCHOLAR: ScholarState = {
  scholarPath: "",
  scholarConversationID: "",
  scholarSessionID: "",
  scholarRunning: false,
  scholarInterjection: "",
  scholarInterjectionStatus: ""
}
