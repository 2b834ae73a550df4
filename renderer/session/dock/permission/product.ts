// The product's own tools all ask under three permissions; their one pattern says what for.

import { isRecord } from "#common/json.ts"
import type { PermissionRequest } from "#common/permission.ts"

/** The first row that fits holds. */
const PURPOSES = [
  [/^quorvel latex:/, "latexRead"],
  [/^quorvel_write latex:native-propose$/, "latexPropose"],
  [/^quorvel_write latex:native-withdraw$/, "latexWithdraw"],
  [/^quorvel_write latex:import$/, "latexImport"],
  [/^quorvel_write write:latex\.create$/, "latexCreate"],
  [/^quorvel_write write:latex\.compile$/, "latexCompile"],
  [/^quorvel_write write:latex\.accept$/, "latexAccept"],
  [/^quorvel_write write:latex\.write$/, "latexOverwrite"],
  [/^quorvel_write export:/, "productExport"],
  [/^quorvel_write metered:/, "productMetered"],
  [/^quorvel_write /, "productWrite"],
  [/^quorvel /, "productRead"],
  [/^quorvel_browser /, "productBrowser"]
] as const

/** In both, something of the user's could leave for the site. */
const BROWSER_DETAILS = ["url", "text"]
const DETAILS = ["title", "source", "path", "old_path", "new_path", "main_file", "prompt", "destination"]

/** Nothing for the request of any other tool. */
export function productAsk({ permission, patterns, metadata }: PermissionRequest) {
  const purpose = PURPOSES.find(([form]) => form.test(`${permission} ${patterns.join()}`))?.[1]
  if (!purpose) return undefined
  const given = { ...metadata, ...(isRecord(metadata["parameters"]) && metadata["parameters"]) }
  const details = (purpose === "productBrowser" ? BROWSER_DETAILS : DETAILS)
    .map((name) => given[name])
    .filter((value) => typeof value === "string")
  // Where the purpose is a general one, only the pattern tells what would happen.
  return { purpose, subjects: [...(purpose.startsWith("latex") ? [] : patterns), ...details] }
}
