// The scholar panel and the roundtable that it shows.

/** The profiles of scholars, which the panel shows unless a tool or the user has opened another page. */
export const SCHOLAR_PATH = "/scholar"

export interface ScholarState {
  /** The chat product's page in the panel. */
  scholarPath: string
  /** The chat product's own conversation. */
  scholarConversationID: string
  /** The session whose tool began that conversation. */
  scholarSessionID: string
  /** The roundtable takes interjections. */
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
