// The desktop's operations that lay pages of the web products over a region of this page.

import type { QuorvelApi } from "#common/bridge.ts"
import type { PageBounds } from "#common/bridge/occlusion.ts"
import type { ProductLocation } from "#common/product.ts"

export interface ProductViews {
  /** Rejects with "Login required" when nobody is signed in. */
  show(location: ProductLocation, bounds: PageBounds): Promise<unknown>
  resize(bounds: PageBounds): Promise<unknown>
  subscribe(tell: (state: ProductViewState) => void): () => void
  projectManager: { hide(): Promise<unknown> }
  writing: Pick<QuorvelApi["writing"], "subscribe" | "documents"> & { refresh?(documentID: string): Promise<unknown> }
}

export interface ProductViewState {
  id: ProductLocation["id"]
  loading: boolean
  failed: boolean
  /** The page has asked for its panel to be closed. */
  closeRequested?: boolean
}
