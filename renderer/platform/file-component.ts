// Shows a file or a diff without importing the viewer, which is large. The application provides it.

import { type Component, untrack } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"

/** The viewer extends this type with its options. */
export interface FileComponentProps {
  mode: "text" | "diff"
}

export const { provider: FileComponentProvider, use: useFileComponent } = createSimpleContext({
  name: "FileComponent",
  init: (props: { component: Component<FileComponentProps> }) => untrack(() => props.component)
})
