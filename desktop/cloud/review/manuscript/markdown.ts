// Converts the tree of a writing document to Markdown. Blocks of unknown types keep their text.

import { type JsonRecord, optionalText, recordOf, textOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"

/** Returns "" for anything that isn't a text document. */
export function documentMarkdown(tree: unknown) {
  const { type, content } = recordOf(tree)
  return type === "doc" ? blocks(content) : ""
}

/**
 * Blocks without text are dropped before joining, so they don't add extra blank lines.
 */
const blocks = (content: unknown) => recordsOf(content).map(block).filter(Boolean).join("\n\n")

function block(node: JsonRecord): string {
  const children = recordsOf(node["content"])
  const { level, start, src, alt } = recordOf(node["attrs"])
  switch (nameOf(node)) {
    // Level 2 gives 1 + 2 = 3 signs. A missing level counts as 1 and gives two, and level 6 would
    // give seven but is capped at 6.
    case "heading":
      // The first level is reserved for the document's title.
      return `${"#".repeat(Math.min(1 + (Number(level) || 1), 6))} ${inline(children)}`
    case "bulletlist":
      return list(children, () => "- ")
    case "orderedlist":
      // With `start` 3 the items are numbered 3, 4 and so on. A missing or zero `start` counts as
      // 1.
      return list(children, (index) => `${index + (Number(start) || 1)}. `)
    case "codeblock":
      return ["```", inline(children), "```"].join("\n")
    case "table":
      return table(children)
    case "imageblock":
      return `![${textOf(alt)}](${textOf(src)})`
  }
  // One child with text keeps all children on one line, so a formula between two texts isn't split
  // off as its own block. A node without children goes to `inline` itself, which can still use its
  // formula or label.
  const isParagraph = children.length === 0 || children.some(({ text }) => typeof text === "string")
  return isParagraph ? inline([node]) : blocks(children)
}

/**
 * Only line breaks followed by a character are indented, so "甲\n\n乙" keeps its blank line empty
 * and "乙" still belongs to the item.
 */
const list = (items: readonly JsonRecord[], marker: (index: number) => string) =>
  items.map(({ content }, index) => marker(index) + blocks(content).replace(/\n(?=.)/g, "\n   ")).join("\n")

function table(rows: readonly JsonRecord[]) {
  // A row must stay on one line, so line breaks within a cell become single spaces, and a `|` in
  // the text is escaped so that it doesn't start another column.
  const cell = ({ content }: JsonRecord) =>
    blocks(content)
      .replace(/\s*\n\s*/g, " ")
      .replaceAll("|", "\\|")
  const cells = rows.map(({ content }) => recordsOf(content).map(cell))
  // The first row serves as the header and sets the number of columns in the rule below it.
  const rule = (cells[0] ?? []).map(() => "---")
  return cells
    .toSpliced(1, 0, rule)
    .map((row) => `| ${row.join(" | ")} |`)
    .join("\n")
}

function inline(nodes: readonly JsonRecord[]): string {
  return nodes
    .map((node) => {
      if (nameOf(node) === "hardbreak") return "\n"
      const { latex, label } = recordOf(node["attrs"])
      const formula = optionalText(latex)
      return (
        optionalText(node["text"]) ?? (inline(recordsOf(node["content"])) || (formula ? `$${formula}$` : textOf(label)))
      )
    })
    .join("")
}

/** The service's editors write both "bullet_list" and "bulletList". */
const nameOf = ({ type }: JsonRecord) => optionalText(type)?.replaceAll("_", "").toLowerCase()
