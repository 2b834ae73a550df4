// The desktop's operations that lay pages of the web products over a region of this page.

import type { PageBounds } from "#common/bridge/occlusion.ts"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { ProductLocation } from "#common/product.ts"
import type { WorkspaceTab } from "../../tabs/tab.ts"

export interface ProductViews {
  /** Rejects with "Login required" when nobody is signed in. */
  show(location: ProductLocation, bounds: PageBounds): Promise<unknown>
  resize(bounds: PageBounds): Promise<unknown>
  subscribe(tell: (state: ProductViewState) => void): () => void
  projectManager: { hide(): Promise<unknown> }
  writing: {
    subscribe(tell: (state: { documentID?: string | null; title?: string }) => void, labels: SidebarLabels): () => void
    refresh?(documentID: string): Promise<unknown>
    documents(projectID: string): Promise<DesktopResult<readonly { id: string }[]>>
  }
}

export interface ProductViewState {
  id: ProductLocation["id"]
  loading: boolean
  failed: boolean
  /** The page has asked for its panel to be closed. */
  closeRequested?: boolean
}

/** For the controls that the desktop adds to a writing page. */
export type SidebarLabels = Record<"title" | "expand" | "collapse" | "back", string>

export interface TabViews {
  open(tab: WorkspaceTab, bounds: PageBounds, labels: SidebarLabels & { inputFailed: string }): Promise<unknown>
  /** For a tab without a view, this only hides all others. */
  activate(id: string, bounds: PageBounds): Promise<unknown>
  resize(id: string, bounds: PageBounds): Promise<unknown>
  refresh(id: string): Promise<unknown>
}
