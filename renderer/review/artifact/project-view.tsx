import { ArtifactView } from "#renderer/review/artifact/artifact-view.tsx"
import type { ArtifactViewProps } from "#renderer/review/artifact/pane/artifact-pane-controller.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

/** For a file of the project on screen, whose server reads the pictures that the file links. */
export function ProjectArtifactView(props: ArtifactViewProps) {
  const sdk = useSDK()
  const readFile = async (path: string) => (await sdk().client.file.read({ path })).data
  return <ArtifactView {...props} readFile={readFile} />
}
