// The IPC channels between the main process and the page of a web product in a tab.

export const TO_PAGE = {
  /** Asks the page to save. It answers with `saving` and `saved`, and the id of the request. */
  save: "workspace-product-save",
  labels: "workspace-product-input-labels"
} as const

export const FROM_PAGE = {
  /** Sent as soon as saving begins, to distinguish a slow page from one that hangs. */
  saving: "workspace-product-saving",
  saved: "workspace-product-saved",
  state: "workspace-product-state",
  open: "workspace-product-open",
  /** An instruction for the agent. The reply tells whether the conversation has accepted it. */
  selectionInput: "workspace-product-selection-input"
} as const

/** The prefix of the process argument with the target's id. */
export const TARGET_ARGUMENT = "--workspace-target="
