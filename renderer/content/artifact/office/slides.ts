/*
 * Turns a presentation into markup with one section for each slide. The file is unpacked within
 * limits into a map of parts, which the later steps read and change: the main part gets its usual
 * name, the slides' XML is rewritten, and the library renders the result. The renaming must come
 * first, because the slide size is read under the usual name.
 */
import { pptxToHtml } from "@jvmr/pptx-to-html"
import { packArchive } from "#renderer/content/artifact/archive/zip.ts"
import { replaceElements, rewriteParts, unpackOfficeFile } from "#renderer/content/artifact/office/package.ts"
import { toShiftedDigits } from "#renderer/content/artifact/raised-digits.ts"
import styles from "./pages.css?raw"

/**
 * Shared by all XML and relationship parts of a file, not granted to each.
 */
const MAX_XML_BYTES = 24 * 1024 * 1024
const SLIDE_WIDTH = 960

export async function renderSlides(source: Uint8Array<ArrayBuffer>) {
  const parts = await unpackOfficeFile(source, MAX_XML_BYTES)
  // `rewriteParts` returns these bytes if no slide changes, so a renamed package must be packed
  // here or the new name would be lost.
  const bytes = (await renamePresentation(parts))
    ? new Uint8Array(await (await packArchive(parts)).arrayBuffer())
    : source
  const presentation = parts.get("ppt/presentation.xml")
  if (!presentation) throw new Error("document")
  const size = new DOMParser().parseFromString(await presentation.text(), "application/xml").querySelector("sldSz")
  // A size of 9144000 by 6858000 gives 0.75 and a height of 720. Without a size the division gives
  // NaN, and 16:9 applies.
  const ratio = Number(size?.getAttribute("cy")) / Number(size?.getAttribute("cx")) || 9 / 16
  const height = Math.round(SLIDE_WIDTH * ratio)
  // Matches the slides themselves, but not the relationship files in the folder below.
  const file = await rewriteParts(bytes, parts, /^ppt\/slides\/[^/]+\.xml$/, (xml) =>
    withShiftedDigits(withPicturedFormulas(xml))
  )
  const slides = await pptxToHtml(file, { width: SLIDE_WIDTH, height, scaleToFit: true, letterbox: false })
  if (slides.length === 0) throw new Error("document")
  return { markup: slides.map((slide) => `<section>${slide}</section>`).join(""), styles, pageWidth: SLIDE_WIDTH }
}

/** Some programs choose another name for the main part, but the library expects the usual one. */
async function renamePresentation(parts: Map<string, Blob>) {
  const relationships = await parts.get("_rels/.rels")?.text()
  // Only the end of the type is compared, and only the last segment of the target is kept:
  // `/ppt/deck.xml` gives `deck.xml`. Without relationships nothing matches, and nothing is
  // renamed.
  const main = new DOMParser()
    .parseFromString(relationships ?? "", "application/xml")
    .querySelector('[Type$="/officeDocument"]')
    ?.getAttribute("Target")
    ?.split("/")
    .at(-1)
  if (!main || main === "presentation.xml") return false
  // The relationships of a part are found by its name, so both get the new one. The old entries
  // stay in the map.
  for (const name of [`ppt/${main}`, `ppt/_rels/${main}.rels`]) {
    const part = parts.get(name)
    if (part) parts.set(name.replace(main, "presentation.xml"), part)
  }
  return true
}

/** The library omits formulas, so a text box with one becomes the picture that PowerPoint stores as its fallback. */
const withPicturedFormulas = (xml: string) =>
  replaceElements(xml, "mc:AlternateContent", (both) => {
    const fallback = both.slice(Math.max(0, both.indexOf("<mc:Fallback")))
    const [offset, extent, picture] = [/<a:off\s[^<>]*>/, /<a:ext\s+cx=[^<>]*>/, /<a:blip\s[^<>]*>/].map(
      (tag) => tag.exec(fallback)?.[0]
    )
    // Returning undefined leaves the block as it was, so only a formula whose picture has a
    // position and a size is replaced.
    if (!/<a14:m[\s>]/.test(both) || !offset || !extent || !picture) return undefined
    // The tag may have been an opening one whose children are left behind, so it is closed here.
    const blip = picture.replace(/\/?>$/, "/>")
    return `<p:pic><p:blipFill>${blip}</p:blipFill><p:spPr><a:xfrm>${offset}${extent}</a:xfrm></p:spPr></p:pic>`
  })

/** The library ignores that characters are raised, so that 126³ would become 1263. */
const withShiftedDigits = (xml: string) =>
  replaceElements(xml, "a:r", (run) => {
    // The sign is empty for 30000, a minus for -25000, and undefined for a baseline of 0 or none,
    // which leaves the run alone.
    const [, sign] = /<a:rPr\s[^<>]*baseline="(-?)[1-9]/.exec(run) ?? []
    if (sign === undefined) return undefined
    return `<a:r>${run.replace(/(?<=<a:t>)[^<]+/, (text) => toShiftedDigits(text, sign === ""))}</a:r>`
  })
