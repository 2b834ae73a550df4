// The content that the application puts into the workbench's panels and tabs. Panels without content are not offered.

import { type Component, type ParentComponent, untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import type { WorkbenchBridge } from "#renderer/workbench/shell/bridge.ts"
import type { Panel } from "#renderer/workbench/shell/modules.ts"
import type { TabChange, WorkspaceEditor, WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

/** Each component fills its panel, and reads further data from `useShell()`. */
export interface WorkbenchBodies {
  files?: Component
  documents?: Component
  knowledge?: Component
  /** Created again for each `scope`. */
  browser?: Component<BrowserBodyProps>
  latex?: TabGroup & { Canvas: Component<LatexCanvasProps>; Home: Component<{ active: boolean }> }
  manuscriptReview?: TabGroup & { Tab: Component<{ tab: WorkspaceTab }> }
}

export interface BrowserBodyProps {
  scope: string
  /** Where downloads are saved. Empty if the conversation has no folder on this computer. */
  projectDirectory: string
  /** The name of the other computer on which the conversation's files are. */
  computer: string | undefined
  url: string
  /** The browser's controls are rendered into this element. */
  toolbar: HTMLElement | undefined
}

interface TabGroup {
  /** Wraps all tabs, for state that the tabs of one kind share. */
  Provider?: ParentComponent<{ visible: boolean }>
}

export interface LatexCanvasProps extends Pick<
  WorkspaceTab,
  "revision" | "jobID" | "pdfPage" | "renamedFile" | "place"
> {
  projectID: string
  projectTitle: string | undefined
  preferredPath: string | undefined
  active: boolean
  deleting: boolean
  selectionScope: string | undefined
  selectionActive: boolean
  /** Called without a path when the conversation no longer uses this project. */
  onSelectFile: (scope: string, path: string | undefined) => void
  onOpenProject: (projectID: string, path?: string) => void
  onBackHome: () => void
  onWorkspaceState: (patch: TabChange) => void
  /** Returns a function that ends the registration. */
  registerEditor: (editor: WorkspaceEditor) => () => void
}

export type Bodies = ReturnType<typeof describeBodies>

export const { provider: BodiesProvider, use: useBodies } = createSimpleContext({
  name: "WorkbenchBodies",
  init: (props: { value: Bodies }) => untrack(() => props.value)
})

/**
 * Web products need no component here: the main process draws them, if the bridge supports it. With local services
 * `hasCloud` returns false, and their panels explain that.
 */
export function describeBodies(bodies: WorkbenchBodies, bridge: WorkbenchBridge | undefined, hasCloud: () => boolean) {
  const hasProducts = Boolean(bridge?.show)
  const hasProductTabs = Boolean(bridge?.workspaceTabs) || hasProducts
  const contents: Record<Panel, unknown> = {
    files: bodies.files,
    documents: bodies.documents,
    knowledge: bodies.knowledge,
    browser: bodies.browser,
    latex: bodies.latex,
    question: hasProducts,
    writing: hasProductTabs,
    review: hasProductTabs
  }
  return { ...bodies, hasCloud, hasPanel: (panel: Panel) => Boolean(contents[panel]) }
}
