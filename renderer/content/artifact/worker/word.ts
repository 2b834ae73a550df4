// Prepares a Word document for the library that renders it.

import { replaceElements, rewriteParts, unpackOfficeFile } from "#renderer/content/artifact/office/package.ts"
import { createTextWriter } from "#renderer/content/artifact/office/word-text.ts"
import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"

/** The document is then laid out on the page's main thread. A thesis of 300 pages has about 5 MiB. */
const MAX_XML_BYTES = 16 * 1024 * 1024

serveWorkerJob(async (bytes: Uint8Array<ArrayBuffer>) => {
  const parts = await unpackOfficeFile(bytes, MAX_XML_BYTES)
  // Word on the web adds numbers to the names.
  const readPart = (name: RegExp) => [...parts].find(([path]) => name.test(path))?.[1].text()
  const writeText = createTextWriter(
    await readPart(/^word\/numbering\d*\.xml$/),
    await readPart(/^word\/styles\d*\.xml$/)
  )
  return rewriteParts(bytes, parts, /^word\/[^/]+\.xml$/, (xml) => writeText(withWholeText(xml)))
})

/** Unwraps elements that the library would skip together with their text. */
const withWholeText = (xml: string) =>
  replaceElements(xml, "w:ruby", (ruby) => {
    const base = ruby.slice(Math.max(0, ruby.indexOf("<w:rubyBase>")))
    return base.match(/<w:t(\s[^<>]*)?>[^<]*<\/w:t>/g)?.join("")
  })
    // These wrap the numbers of figures and filled-in form fields.
    .replace(/<\/?w:(fldSimple|customXml|sdt|sdtContent)\b[^<>]*>/g, "")
    // Text moved while changes were tracked.
    .replace(/(<\/?w:)moveFrom(?=[\s/>])/g, "$1del")
    .replace(/(<\/?w:)moveTo(?=[\s/>])/g, "$1ins")
