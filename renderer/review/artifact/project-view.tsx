import { useSDK } from "#renderer/sync/sdk.ts"
import type { ArtifactViewProps } from "./pane/controller.ts"
import { ArtifactView } from "./view.tsx"

/** For a file of the project on screen, whose server reads the pictures that the file links. */
export function ProjectArtifactView(props: ArtifactViewProps) {
  const sdk = useSDK()
  const readFile = async (path: string) => (await sdk().client.file.read({ path })).data
  return <ArtifactView {...props} readFile={readFile} />
}
