// How a view shows a file or a diff without importing the viewer, which is large: the application installs it.

import { type Component, untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"

/** The viewer adds its options to this type. */
export interface FileComponentProps {
  mode: "text" | "diff"
}

export const { provider: FileComponentProvider, use: useFileComponent } = createSimpleContext({
  name: "FileComponent",
  init: (props: { component: Component<FileComponentProps> }) => untrack(() => props.component)
})
