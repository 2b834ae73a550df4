import { lazy, type ParentProps, Show } from "solid-js"
import type { ArtifactContent } from "./content.ts"
import { artifactKind } from "./kind.ts"
import type { ReadFile } from "./pictures.ts"

export interface ArtifactViewProps extends ParentProps {
  path: string
  content: ArtifactContent | undefined
  /** The caller shows the name of the file, so the header has only the controls that do something. */
  nameless?: boolean
  /** The caller has its own way to the source, so the children only stand in where there is no preview. */
  previewOnly?: boolean
  /** Turns to the source, where the caller has something to point at. */
  wantsSource?: boolean
  /** Reads the pictures that a document links. */
  readFile?: ReadFile | undefined
}

const ArtifactPane = lazy(() => import("./pane/pane.tsx"))

/** Fills its parent with the best view of a file. The children are its source, and stand in where there is no preview. */
export const ArtifactView = (props: ArtifactViewProps) => (
  <Show when={artifactKind(props.path) && props.content} fallback={props.children}>
    <ArtifactPane {...props} />
  </Show>
)
