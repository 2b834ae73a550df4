// Shows a file or the changes of one: as a picture or sound where it is one, else as code.

import { type Component, createResource } from "solid-js"
import { Dynamic } from "solid-js/web"
import type { FileProps } from "./props.ts"

/** With its highlighter it is far too large for the first screen. */
let Viewer: Component<FileProps> | undefined

export function File<Metadata>(props: FileProps<Metadata>) {
  // With `lazy`, all that begin together wait for the first one, and stay empty when that one goes.
  const [loaded] = createResource(() => Viewer ?? import("./viewer.tsx").then((module) => (Viewer = module.default)))
  return <Dynamic component={loaded()} {...props} />
}
