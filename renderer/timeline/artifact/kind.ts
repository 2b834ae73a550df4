// Decides which files have a preview in the conversation, and of which kind.

import { extensionOf } from "#common/file-name/file-type.ts"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import { getFilename } from "#renderer/kit/path.ts"

type InlineKind = "html" | "svg" | "image" | "presentation" | "document"

export function getArtifactKind(path: string): InlineKind | undefined {
  const name = getFilename(path)
  // Without a dot, a name like "html" or "r" is more likely a folder than a file extension.
  if (!name.includes("."))
    return ["Dockerfile", "Makefile", "README", "LICENSE"].includes(name) ? "document" : undefined
  if (extensionOf(name) === "svg") return "svg"
  const kind = artifactKind(name)
  if (kind === "html" || kind === "image" || kind === "presentation") return kind
  return kind || isSource(name) ? "document" : undefined
}

export const isArtifactFile = (path: string) => getArtifactKind(path) !== undefined

/** For these files, a tool's output is a remark about the file, not its content. */
export const isBinaryDocument = (path: string) =>
  !["csv", "tsv"].includes(extensionOf(path)) && BINARY_KINDS.has(artifactKind(path))

/** Whether the file may be opened in another application. Others could be programs, such as a Java archive. */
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

/** Source files that the syntax highlighter doesn't know. */
const OTHER_SOURCES = "conf env gitignore cjsx ctsx mjsx mtsx fish sass ex exs clj ipynb graphql gql proto make".split(
  " "
)

function isSource(name: string) {
  const kind = artifactKind(name)
  return kind === "code" || kind === "json" || OTHER_SOURCES.includes(extensionOf(name))
}
