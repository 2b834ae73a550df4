// How a view shows a file or a diff without importing the viewer, which is large: the application installs it.

import type { FileContents, FileDiffMetadata } from "@pierre/diffs"
import { type Component, untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/context.tsx"

/** The viewer adds its options to this type. */
export interface FileComponentProps {
  mode: "text" | "diff"
  file?: FileContents
  overflow?: "scroll" | "wrap"
  /** A diff is given either parsed or as its two sides. */
  fileDiff?: FileDiffMetadata
  before?: FileContents
  after?: FileContents
  hunkSeparators?: "simple" | "line-info-basic"
  virtualize?: boolean | undefined
  onRendered?: (() => void) | undefined
}

export const { provider: FileComponentProvider, use: useFileComponent } = createSimpleContext({
  name: "FileComponent",
  init: (props: { component: Component<FileComponentProps> }) => untrack(() => props.component)
})
