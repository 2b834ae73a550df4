import { lazy, Show } from "solid-js"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import type { ArtifactViewProps } from "#renderer/content/artifact/pane/artifact-pane-controller.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

const ArtifactPane = lazy(() => import("#renderer/content/artifact/pane/pane.tsx"))

/** Fills its parent with the best view of a file. The children show its source, also where there is no preview. */
export const ArtifactView = (props: ArtifactViewProps) => (
  <Show when={artifactKind(props.path) && props.content} fallback={props.children}>
    <ArtifactPane {...props} />
  </Show>
)

/** Shows a file of the current project, whose server reads the pictures that the file links. */
export function ProjectArtifactView(props: ArtifactViewProps) {
  const sdk = useSDK()
  const readFile = async (path: string) => (await sdk().client.file.read({ path })).data
  return <ArtifactView {...props} readFile={readFile} />
}
