// Converts sources in old encodings, such as GB18030, to UTF-8. XeTeX would leave their Chinese text out of the PDF, and
// neither the editor nor the agent could open them.

import { isUtf8 } from "node:buffer"
import { type Encoding, guess, guessEncoding } from "#common/encoding/encoding.ts"
import { LATEX_ENGINES, type LatexEngine } from "#common/latex/engine.ts"
import type { NewFile } from "#desktop/local/latex/files/files.ts"
import { MAX_TEXT_BYTES } from "#desktop/local/latex/files/kind.ts"

const SOURCE = /\.(tex|ltx|cls|sty|bib|bbl)$/i
const ENCODING_COMMAND = /\\XeTeX(input|default)encoding/

/** XeTeX expects UTF-8 unless a source names another encoding. For pdfTeX, a package may have chosen any. */
export const expectsUtf8 = (engine: LatexEngine, sources: readonly Uint8Array[]) =>
  LATEX_ENGINES[engine].program === "xelatex" &&
  !sources.some((content) => ENCODING_COMMAND.test(Buffer.from(content).toString("latin1")))

/** Also true if it might be: some short texts in GB18030 are valid UTF-8 by chance. */
export function isInOldEncoding({ path, content }: NewFile) {
  if (content === undefined || content.length > MAX_TEXT_BYTES || !SOURCE.test(path)) return false
  const { encoding, isDoubtful } = guess(content)
  return encoding !== "utf-8" || isDoubtful === true
}

/** Returns the encoding of the longest source that isn't UTF-8, since its guess is the safest. */
export function usualOldEncoding(sources: readonly Uint8Array[]) {
  const [longest] = sources.filter((source) => !isUtf8(source)).toSorted((one, other) => other.length - one.length)
  return longest && guessEncoding(longest)
}

/** `usual` decides between two encodings that are equally likely. Returns the same file if it has bytes that don't fit. */
export function toUtf8(file: NewFile, usual?: Encoding): NewFile {
  const bytes = file.content ?? Buffer.of()
  const text = new TextDecoder(guessEncoding(bytes, usual)).decode(bytes)
  return /[\0\uFFFD]/.test(text) ? file : { ...file, content: Buffer.from(text) }
}
