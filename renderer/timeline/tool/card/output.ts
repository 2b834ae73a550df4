// From what a tool has printed to what its card shows.

import { listOf } from "#common/json.ts"
import { optionalText, recordOf, textOf } from "#renderer/timeline/tool/call.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** The command and its output as a terminal would have left them, without colours. */
export function shellText({ input, metadata, output }: Pick<ToolRendererProps, "input" | "metadata" | "output">) {
  const command = optionalText(input["command"]) ?? textOf(metadata["command"])
  // The card's title tells the exit code.
  const note = typeof metadata["exit"] === "number" ? /\n\n<shell_metadata>\n.*\n<\/shell_metadata>$/ : ""
  const printed = (output || textOf(metadata["output"]))
    .replace(note, "")
    .replace(CONTROL_SEQUENCE, "")
    .replace(/\r\n?/g, "\n")
  return printed ? `$ ${command}\n\n${printed}` : `$ ${command}`
}

/** What a script has logged and returned, or why it failed. A record that the server had to cut is shown as it is. */
export function scriptResult(output: string) {
  const record = recordOf(parsed(output))
  if (typeof record["ok"] !== "boolean") return { failed: false, text: output }
  const { value } = record
  const end = record["ok"]
    ? (optionalText(value) ?? JSON.stringify(value, null, 2))
    : textOf(recordOf(record["error"])["message"])
  return { failed: !record["ok"], text: [...listOf(record["logs"]).map(textOf), end].join("\n") }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Each once. Chinese prose goes on after an address without a blank. */
export function webAddresses(text: string) {
  const found = text.match(/https?:\/\/[^\s<>"`\\，。；：！？、（）【】《》“”]+/g) ?? []
  return [...new Set(found.map(withoutClosingMarks))]
}

// oxlint-disable-next-line no-control-regex -- operating system commands, control sequences and short escapes
const CONTROL_SEQUENCE = /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]|\x1b[ -/]*[0-~]/g

/** A bracket belongs to the address when it was opened in it, as in many a DOI. */
function withoutClosingMarks(address: string) {
  let depth = 0
  const end = address
    .split("")
    .findIndex((mark) => (depth += Number("([".includes(mark)) - Number(")]".includes(mark))) < 0)
  return address.slice(0, end === -1 ? undefined : end).replace(/[.,;:!?']+$/, "")
}
