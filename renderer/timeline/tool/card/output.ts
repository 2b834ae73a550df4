// From what a tool has printed to what its card shows.

import { optionalText, textOf } from "../call.ts"
import type { ToolRendererProps } from "../registry.ts"

/** The command and its output as a terminal would have left them, without colours. */
export function shellText({ input, metadata, output }: Pick<ToolRendererProps, "input" | "metadata" | "output">) {
  const command = optionalText(input["command"]) ?? textOf(metadata["command"])
  const printed = (output || textOf(metadata["output"])).replace(CONTROL_SEQUENCE, "").replace(/\r\n?/g, "\n")
  return printed ? `$ ${command}\n\n${printed}` : `$ ${command}`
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
