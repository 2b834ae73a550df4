// A frame loads nothing, so the pictures that a document links from its own project are embedded as data URLs.

import { artifactBytes, type ArtifactContent, toDataURL } from "#renderer/content/artifact/artifact-content.ts"
import { artifactKind, artifactMime } from "#renderer/content/artifact/kind.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

/** Rejects for files outside the project. */
export type ReadFile = (path: string) => Promise<ArtifactContent>

export interface PictureSource {
  /** Path of the document. */
  path: string
  readFile?: ReadFile | undefined
  signal: AbortSignal
}

const MAX_PICTURES = 200
const MAX_TOTAL_CHARACTERS = 32 * 1024 * 1024

/** A picture that can't be read keeps its address, and the frame shows its alternative text. */
export async function embedPictures(root: Element, { path, readFile, signal }: PictureSource) {
  if (!readFile) return
  let room = MAX_TOTAL_CHARACTERS
  for (const image of [...root.querySelectorAll("img")].slice(0, MAX_PICTURES)) {
    const picture = linkedPicture(path, image.getAttribute("src") ?? "")
    if (!picture || signal.aborted) continue
    const address = await readPicture(picture, readFile).catch(logFailure(`read the picture ${picture}`))
    if (!address) continue
    room -= address.length
    if (room < 0) return
    image.setAttribute("src", address)
  }
}

/** Resolves relative references only: an absolute path may name a foreign network share. */
function linkedPicture(documentPath: string, reference: string) {
  const name = decodePercent(reference.replace(/[?#].*/s, ""))
  if (/^([a-z][a-z\d+.-]*:|[/\\])/i.test(name) || artifactKind(name) !== "image") return undefined
  const segments = documentPath.split(/[/\\]/).slice(0, -1)
  for (const segment of name.split(/[/\\]/)) {
    if (segment === ".." && !segments.pop()) return undefined
    if (!["", ".", ".."].includes(segment)) segments.push(segment)
  }
  return segments.join("/")
}

/** Returns a data URL, or undefined for an empty file. */
export async function readPicture(path: string, readFile: ReadFile) {
  const bytes = artifactBytes(await readFile(path))
  return bytes.length > 0 ? toDataURL(new Blob([bytes]), artifactMime(path)) : undefined
}

/** Returns the text as it is if it isn't valid percent-encoding, such as 50%.png. */
export function decodePercent(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
