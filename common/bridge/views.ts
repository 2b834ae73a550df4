// The pages of the web products that the main process lays over this page. The page gives the region, in its own pixels.

import type { OcclusionPreview, PageBounds } from "#common/bridge/occlusion.ts"
import { event, request } from "#common/bridge/row.ts"
import type { JsonRecord } from "#common/json.ts"
import type { ProductID, ProductLocation } from "#common/product.ts"

export interface ProductViewState {
  id: ProductID
  loading: boolean
  /** The view is hidden, so that the page can say so in its place. */
  failed: boolean
  canGoBack: boolean
  /** The product's page has ended itself, and its panel should close. */
  closeRequested?: boolean
}

/** The writing product's list of documents or LaTeX projects. */
export type ManagerProduct = "writing" | "latex"

/** A document, or a project and its file. Neither when nothing is selected. */
export interface ManagerSelection {
  documentID?: string
  projectID?: string
  path?: string
}

export interface InterjectionAnswer {
  accepted: boolean
  queued: boolean
}

export const VIEWS_REQUESTS = {
  /**
   * Answers whether the view lies over the bounds now. It doesn't when the region was given away meanwhile. Rejects with
   * "Login required" when nobody is signed in.
   */
  "quorvel.show": request<(location: ProductLocation, bounds: PageBounds) => boolean>("quorvel-show"),
  /** Hides the window's product view, and nothing else. */
  "quorvel.hide": request<() => void>("quorvel-hide"),
  "quorvel.resize": request<(bounds: PageBounds) => void>("quorvel-resize"),
  "quorvel.navigate": request<(action: "back" | "reload" | "home") => void>("quorvel-navigate"),
  /** See `Occlude`. */
  "quorvel.occlude": request<(active: boolean, readyID?: string) => OcclusionPreview | undefined>("quorvel-occlude"),
  /** Gives the keyboard to the page in the view. */
  "quorvel.focusView": request<() => void>("quorvel-focus-view"),

  /** The state of a roundtable, as its tool reports it, with the `path` of the page on which it is drawn. */
  "quorvel.scholarPreview": request<(preview: JsonRecord) => void>("quorvel-scholar-preview"),
  "quorvel.scholarInterject":
    request<(conversationID: string, text: string, messageID: string) => InterjectionAnswer>(
      "quorvel-scholar-interject"
    ),

  /** Asks for the writing view's panel to be closed. */
  "quorvel.writing.close": request<() => void>("quorvel-writing-close"),
  /** Fetches the document's changes, if the writing view shows it. */
  "quorvel.writing.refresh": request<(documentID: string) => void>("quorvel-writing-refresh"),
  /** The writing view's editor has its toolbar only while it is asked for. */
  "quorvel.writing.toolbar": request<(expanded: boolean) => void>("quorvel-writing-toolbar"),

  /** Answers once its page has loaded. */
  "quorvel.projectManager.show":
    request<(product: ManagerProduct, bounds: PageBounds, selection?: ManagerSelection) => void>(
      "quorvel-manager-show"
    ),
  "quorvel.projectManager.resize": request<(bounds: PageBounds) => void>("quorvel-manager-resize"),
  "quorvel.projectManager.hide": request<() => void>("quorvel-manager-hide")
}

export const VIEWS_EVENTS = {
  /** Of the view that is shown. */
  "quorvel.subscribe": event<ProductViewState>("quorvel-state"),
  /** The user was in the view, which has been covered or taken away. What is typed now reaches this page. */
  "quorvel.subscribeKeyboard": event<void>("quorvel-keyboard"),
  "quorvel.projectManager.subscribe": event<ManagerSelection & { product: ManagerProduct }>("quorvel-manager-selection")
}
