// The paragraphs of a Word document, with those of its tables, text boxes and notes.

import { type XmlElement, parseXml } from "#desktop/cloud/import/sheet/xlsx/xml.ts"
import { type Budget, listZip, readZipEntries } from "#desktop/cloud/import/zip.ts"
import { ParseFailure } from "./failure.ts"

const PARTS = ["word/document.xml", "word/footnotes.xml", "word/endnotes.xml"]
const BUDGET: Budget = {
  limit: 256 * 1024 * 1024,
  tooLarge: "Word 文件解压后过大，无法解析",
  damaged: "Word 文件已损坏，无法读取"
}
/** Old Word files and encrypted ones share a container that is no ZIP. */
const OLD_CONTAINER = Buffer.from("d0cf11e0", "hex")
/** A text box has a second copy for old programs, and a style has tabs of its own. */
const SKIPPED = new Set(["Fallback", "pPr", "rPr", "sectPr"])
const ROW_SETTINGS = new Set(["tblPrEx", "trPr"])
const BREAKS: Record<string, string> = { tab: "\t", br: "\n", cr: "\n", noBreakHyphen: "-" }

export async function docxText(bytes: Uint8Array) {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
  if (file.subarray(0, 4).equals(OLD_CONTAINER))
    throw new ParseFailure(
      file.includes("EncryptedPackage", 0, "utf16le")
        ? "Word 文件有密码保护，请去掉密码后再加入"
        : "这是旧版 Word 文件，请另存为 .docx 后再加入"
    )
  try {
    const files = await listZip(bytes, BUDGET)
    const contents = await readZipEntries(
      files.filter(({ name }) => PARTS.includes(name)),
      BUDGET
    )
    if (!contents.has("word/document.xml")) throw new Error(BUDGET.damaged)
    return PARTS.map((name) => textIn(parseXml(contents.get(name)?.toString() ?? ""))).join("\n")
  } catch (error) {
    throw new ParseFailure(error instanceof Error ? error.message : BUDGET.damaged, { cause: error })
  }
}

function textIn(element: XmlElement | undefined): string {
  if (!element || SKIPPED.has(element.name)) return ""
  if (element.name === "t") return element.text
  if (element.name === "tr") return rowText(element)
  const text = BREAKS[element.name] ?? element.children.map(textIn).join("")
  return element.name === "p" ? `${text}\n` : text
}

/** On one line, so that a figure stays with what it belongs to. */
function rowText({ children }: XmlElement) {
  const cells = children.filter(({ name }) => !ROW_SETTINGS.has(name))
  return `${cells.map((cell) => textIn(cell).trim().replace(/\s+/g, " ")).join("\t")}\n`
}
