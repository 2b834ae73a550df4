// Views with pages of the web products. The main process shows them over the app's own page, in a region that the page
// chooses.

import type { OcclusionPreview, PageBounds } from "#common/bridge/occlusion.ts"
import { event, request } from "#common/bridge/row.ts"
import type { JsonRecord } from "#common/json.ts"
import type { ProductID, ProductLocation } from "#common/product.ts"

export interface ProductViewState {
  id: ProductID
  loading: boolean
  /** The view is hidden, so that the page can show the error in its place. */
  failed: boolean
  canGoBack: boolean
  /** The product's page wants to be closed, together with its panel. */
  closeRequested?: boolean
}

/** The products that have a list of documents or projects as a view. */
export type ManagerProduct = "writing" | "latex"

/** The selected document, or the selected project and file. Empty without a selection. */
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
   * Returns whether the view is shown in the bounds now. It isn't if something else was opened in the meantime. Rejects
   * with "Login required" if no user is signed in.
   */
  "quorvel.show": request<(location: ProductLocation, bounds: PageBounds) => boolean>("quorvel-show"),
  /** Hides only the product view of this window. */
  "quorvel.hide": request<() => void>("quorvel-hide"),
  "quorvel.resize": request<(bounds: PageBounds) => void>("quorvel-resize"),
  "quorvel.navigate": request<(action: "back" | "reload" | "home") => void>("quorvel-navigate"),
  /** See `Occlude`. */
  "quorvel.occlude": request<(active: boolean, readyID?: string) => OcclusionPreview | undefined>("quorvel-occlude"),
  /** Moves the keyboard focus to the page in the view. */
  "quorvel.focusView": request<() => void>("quorvel-focus-view"),

  /** Passes on the state of a roundtable as the tool reports it, with the `path` of the page that shows it. */
  "quorvel.scholarPreview": request<(preview: JsonRecord) => void>("quorvel-scholar-preview"),
  "quorvel.scholarInterject":
    request<(conversationID: string, text: string, messageID: string) => InterjectionAnswer>(
      "quorvel-scholar-interject"
    ),

  /** Asks for the panel of the writing view to be closed. */
  "quorvel.writing.close": request<() => void>("quorvel-writing-close"),
  /** Makes the writing view load the changes of the document, if it shows this document. */
  "quorvel.writing.refresh": request<(documentID: string) => void>("quorvel-writing-refresh"),
  /** Shows or hides the toolbar of the editor in the writing view. */
  "quorvel.writing.toolbar": request<(expanded: boolean) => void>("quorvel-writing-toolbar"),

  /** Resolves when the page has loaded. */
  "quorvel.projectManager.show":
    request<(product: ManagerProduct, bounds: PageBounds, selection?: ManagerSelection) => void>(
      "quorvel-manager-show"
    ),
  "quorvel.projectManager.resize": request<(bounds: PageBounds) => void>("quorvel-manager-resize"),
  "quorvel.projectManager.hide": request<() => void>("quorvel-manager-hide")
}

export const VIEWS_EVENTS = {
  /** The state of the visible view. */
  "quorvel.subscribe": event<ProductViewState>("quorvel-state"),
  /**
   * A view that had the keyboard focus was covered or closed, so the app's own page receives the keys now. True if it was
   * covered.
   */
  "quorvel.subscribeKeyboard": event<boolean>("quorvel-keyboard"),
  "quorvel.projectManager.subscribe": event<ManagerSelection & { product: ManagerProduct }>("quorvel-manager-selection")
}
