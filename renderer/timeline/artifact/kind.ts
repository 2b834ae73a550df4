// Which files get a preview in the conversation, and of which kind.

import { getFilename } from "#renderer/kit/path.ts"
import { artifactKind, extensionOf } from "#renderer/review/artifact/kind.ts"

type InlineKind = "html" | "svg" | "image" | "presentation" | "document"

export function getArtifactKind(path: string): InlineKind | undefined {
  const name = getFilename(path)
  // Without a dot, "html" or "r" is more likely a folder than a kind.
  if (!name.includes("."))
    return ["Dockerfile", "Makefile", "README", "LICENSE"].includes(name) ? "document" : undefined
  if (extensionOf(name) === "svg") return "svg"
  const kind = artifactKind(name)
  if (kind === "html" || kind === "image" || kind === "presentation") return kind
  return kind || isSource(name) ? "document" : undefined
}

export const isArtifactFile = (path: string) => getArtifactKind(path) !== undefined

/** What a tool gives as the text of such a file is a remark about it. */
export const isBinaryDocument = (path: string) =>
  !["csv", "tsv"].includes(extensionOf(path)) && BINARY_KINDS.has(artifactKind(path))

/** Safe to hand to the system, which would run a script or a Java archive. */
export const isOfficeFile = (path: string) => isBinaryDocument(path) && artifactKind(path) !== "archive"

const BINARY_KINDS = new Set<ReturnType<typeof artifactKind>>([
  "word",
  "presentation",
  "spreadsheet",
  "pdf",
  "tiff",
  "audio",
  "video",
  "archive",
  "document"
])

/** Besides those that the highlighter knows. */
const OTHER_SOURCES = "conf env gitignore cjsx ctsx mjsx mtsx fish sass ex exs clj ipynb graphql gql proto make".split(
  " "
)

function isSource(name: string) {
  const kind = artifactKind(name)
  return kind === "code" || kind === "json" || OTHER_SOURCES.includes(extensionOf(name))
}
