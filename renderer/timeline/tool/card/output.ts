// Prepares the output of tools for their cards.

import { listOf, optionalText, parseJson, recordOf, textOf } from "#common/json.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** The command with its output, without colours and other control sequences. */
export function shellText({ input, metadata, output }: Pick<ToolRendererProps, "input" | "metadata" | "output">) {
  const command = optionalText(input["command"]) ?? textOf(metadata["command"])
  // Removes the server's note on the exit code, which the card's title already shows.
  const note = typeof metadata["exit"] === "number" ? /\n\n<shell_metadata>\n.*\n<\/shell_metadata>$/ : ""
  const outputText = (output || textOf(metadata["output"]))
    .replace(note, "")
    .replace(CONTROL_SEQUENCE, "")
    .replace(/\r\n?/g, "\n")
  return outputText ? `$ ${command}\n\n${outputText}` : `$ ${command}`
}

/** The log and result of a script, or its error. If the server has truncated the record, the raw text is returned. */
export function scriptResult(output: string) {
  const record = recordOf(parseJson(output))
  if (typeof record["ok"] !== "boolean") return { failed: false, text: output }
  const { value } = record
  const resultText = record["ok"]
    ? (optionalText(value) ?? JSON.stringify(value, null, 2))
    : textOf(recordOf(record["error"])["message"])
  return { failed: !record["ok"], text: [...listOf(record["logs"]).map(textOf), resultText].join("\n") }
}

/** Finds the distinct web addresses in a text. In Chinese, no space separates an address from the text after it. */
export function webAddresses(text: string) {
  const found = text.match(/https?:\/\/[^\s<>"`\\，。；：！？、（）【】《》“”]+/g) ?? []
  return [...new Set(found.map(withoutClosingMarks))]
}

// oxlint-disable-next-line no-control-regex -- operating system commands, control sequences and short escapes
const CONTROL_SEQUENCE = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]|\x1b[ -/]*[0-~]/g

/**
 * Removes punctuation and a closing bracket at the end, unless the bracket was opened inside the address, as in some
 * DOIs.
 */
function withoutClosingMarks(address: string) {
  let depth = 0
  const end = address
    .split("")
    .findIndex((mark) => (depth += Number("([".includes(mark)) - Number(")]".includes(mark))) < 0)
  return address.slice(0, end === -1 ? undefined : end).replace(/[.,;:!?']+$/, "")
}
