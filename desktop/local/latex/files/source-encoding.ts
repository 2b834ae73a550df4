// Converts sources in old encodings, such as GB18030, to UTF-8. XeTeX would leave their Chinese text out of the PDF, and
// neither the editor nor the agent could open them.

import { isUtf8 } from "node:buffer"
import { decodeAnyEncoding } from "#common/encoding/encoding.ts"
import { LATEX_ENGINES, type LatexEngine } from "#common/latex/engine.ts"
import type { NewFile } from "#desktop/local/latex/files/files.ts"
import { MAX_TEXT_BYTES } from "#desktop/local/latex/files/kind.ts"

const SOURCE = /\.(tex|ltx|cls|sty|bib|bbl)$/i
const ENCODING_COMMAND = /\\XeTeX(input|default)encoding/

/** XeTeX expects UTF-8 unless a source names another encoding. For pdfTeX, a package may have chosen any. */
export const expectsUtf8 = (engine: LatexEngine, sources: readonly Uint8Array[]) =>
  LATEX_ENGINES[engine].program === "xelatex" &&
  !sources.some((content) => ENCODING_COMMAND.test(Buffer.from(content).toString("latin1")))

export const isInOldEncoding = ({ path, content }: NewFile) =>
  content !== undefined && content.length <= MAX_TEXT_BYTES && SOURCE.test(path) && !isUtf8(content)

/** Returns the same file if it has bytes that fit no encoding. */
export function toUtf8(file: NewFile): NewFile {
  const text = decodeAnyEncoding(file.content ?? Buffer.of())
  return /[\0\uFFFD]/.test(text) ? file : { ...file, content: Buffer.from(text) }
}
