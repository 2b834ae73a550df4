import { isActingPath } from "#desktop/shell/files/protected.ts"
import { shortenName } from "#desktop/shell/files/shorten.ts"

/** File systems allow 255, and a second file of the name gets a number. */
const MAX_STEM_BYTES = 200
const MAX_EXTENSION_BYTES = 20

/** What a site calls its file, as a name that every system can keep. */
export function safeDownloadName(name: string) {
  const safe = name
    // oxlint-disable-next-line no-control-regex
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, "_")
    // They could make "fdp.exe" look like "exe.pdf".
    .replace(/[\u202a-\u202e\u2066-\u2069]/g, "")
    // A long gap could push the real type out of sight.
    .replace(/\s{2,}/g, " ")
    .replace(/[. ]+$/, "")
  const { stem, extension } = splitName(safe)
  const kept = shortenName(stem, MAX_STEM_BYTES) + extension || "document"
  // A site must not leave instructions for the agent, or settings that a program finds by their name.
  return isActingPath(kept) ? `_${kept}` : kept
}

export function splitName(name: string) {
  const dot = name.lastIndexOf(".")
  const isExtension = dot > 0 && Buffer.byteLength(name.slice(dot)) <= MAX_EXTENSION_BYTES
  return isExtension ? { stem: name.slice(0, dot), extension: name.slice(dot) } : { stem: name, extension: "" }
}
