import { guess } from "#common/encoding/encoding.ts"
import { MAX_SHOWN_BYTES } from "#common/limits.ts"
import { isText } from "#common/old-office/signature.ts"
import { artifactBytes, type ArtifactContent } from "#renderer/content/artifact/artifact-content.ts"
import { type ArtifactKind, artifactKind } from "#renderer/content/artifact/kind.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

/** A table can also be a workbook. */
const TEXTS = new Set<ArtifactKind | undefined>(["code", "text", "json", "markdown", "html", "spreadsheet"])

/** Takes a file with its own bytes. Returns undefined if there is no doubt about the encoding in which it is shown. */
export function describeEncodingDoubt({ t }: Translator, path: string, file: ArtifactContent) {
  const isLarge = file.omittedSize !== undefined || file.content.length > MAX_SHOWN_BYTES
  if (file.encoding !== "base64" || isLarge || !TEXTS.has(artifactKind(path))) return undefined
  const bytes = artifactBytes(file)
  const { isDoubtful, encoding, other } = guess(bytes)
  if (!isDoubtful || !isText(bytes)) return undefined
  const names = { encoding: encoding.toUpperCase(), other: other?.toUpperCase() ?? "" }
  return other ? t("quorvel.artifact.eitherEncoding", names) : t("quorvel.artifact.uncertainEncoding", names)
}
