/** The actions of the agent in the research browser. */
export const BROWSER_ACTIONS = [
  "open",
  "snapshot",
  "inspect",
  "click",
  "fill",
  "select",
  "scroll",
  "screenshot",
  "download",
  "downloads",
  "wait_verification",
  "move",
  "drag"
] as const

export type BrowserAction = (typeof BROWSER_ACTIONS)[number]
