// The product's own tools all ask under three permissions; their one pattern says what for.

import { isRecord } from "#common/json.ts"
import type { PermissionRequest } from "#common/permission.ts"

/** The first row that fits holds. */
const PURPOSES = [
  [/^quorvel latex:/, "latexRead"],
  [/^quorvel_write (latex:native-propose|write:latex\.write)$/, "latexPropose"],
  [/^quorvel_write latex:native-withdraw$/, "latexWithdraw"],
  [/^quorvel_write latex:import$/, "latexImport"],
  [/^quorvel_write write:latex\.create$/, "latexCreate"],
  [/^quorvel_write write:latex\.compile$/, "latexCompile"],
  [/^quorvel_write write:latex\.accept$/, "latexAccept"],
  [/^quorvel_write export:/, "productExport"],
  [/^quorvel_write metered:/, "productMetered"],
  [/^quorvel_write /, "productWrite"],
  [/^quorvel /, "productRead"],
  [/^quorvel_browser /, "productBrowser"]
] as const

/** In both, something of the user's could leave for the site. */
const BROWSER_DETAILS = ["url", "text"]
const DETAILS = [
  "title",
  "source",
  "path",
  "old_path",
  "new_path",
  "main_file",
  "prompt",
  "query",
  "destination",
  "paths"
]

/** Nothing for the request of any other tool. `title` is what the call's card says that it does. */
export function productAsk({ permission, patterns, metadata }: PermissionRequest, title?: string) {
  const purpose = PURPOSES.find(([form]) => form.test(`${permission} ${patterns.join()}`))?.[1]
  if (!purpose) return undefined
  const given = { ...metadata, ...(isRecord(metadata["parameters"]) && metadata["parameters"]) }
  const details = (purpose === "productBrowser" ? BROWSER_DETAILS : DETAILS)
    .flatMap((name) => given[name])
    .filter((value) => typeof value === "string")
    // The address of a site's first page would repeat the pattern.
    .filter((value) => value !== `${patterns[0]}/`)
  if (purpose.startsWith("latex")) return { purpose, subjects: details }
  // The purpose is a general one. The browser's pattern is the site.
  const operation = purpose !== "productBrowser" && title ? [title] : patterns
  return { purpose, subjects: [...operation, ...details] }
}
