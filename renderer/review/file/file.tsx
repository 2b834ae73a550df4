// Shows a file or the changes of one: as a picture or sound where it is one, else as code.

import { lazy } from "solid-js"
import type { FileProps } from "#renderer/review/file/props.ts"

/** With its highlighter it is far too large for the first screen. */
const Viewer = lazy(() => import("#renderer/review/file/viewer.tsx"))

export const File = <Metadata,>(props: FileProps<Metadata>) => <Viewer {...props} />
