// What a product's page in a tab and the main process say to each other.

export const TO_PAGE = {
  /** With the id of the request, which "saved" answers. */
  save: "workspace-product-save",
  labels: "workspace-product-input-labels"
} as const

export const FROM_PAGE = {
  /** At once, so that a page which hangs is told from one that takes its time. */
  saving: "workspace-product-saving",
  saved: "workspace-product-saved",
  state: "workspace-product-state",
  open: "workspace-product-open",
  /** Answers whether the conversation has taken the instruction. */
  selectionInput: "workspace-product-selection-input"
} as const

/** The target's id follows. */
export const TARGET_ARGUMENT = "--workspace-target="
