// A slide deck that waits for the user's confirmation, shortened to fit into a tool's result.

import { type JsonRecord, optionalText, recordOf, textOf, withoutAbsent } from "#common/json.ts"

export interface SlidesDraft {
  slides: SlideDraft[]
  thesis?: string
  cover?: string
  truncated?: true
}

interface SlideDraft {
  title: string
  body?: string
  bullets?: string[]
  image_prompt?: string
}

const MAX_SLIDES = 60
const MAX_BULLETS = 30
/** The limit for all slides together, as JSON. Slides beyond it keep only their titles. */
const MAX_JSON_LENGTH = 46_000
const MAX_LENGTHS = { title: 160, body: 1000, bullet: 300, image_prompt: 220, thesis: 500, cover: 2048 }
const COVER_KINDS: unknown[] = ["slides_cover", "slides_hero"]

/**
 * `clip` and `slideOf` share `isCut` and `remainingLength`, so slides are handled in order and the
 * earlier ones use up the space first.
 */
export function checkpointDraft(card: JsonRecord): SlidesDraft {
  const cards = Array.isArray(card["slides"]) ? card["slides"] : []
  let isCut = cards.length > MAX_SLIDES
  let remainingLength = MAX_JSON_LENGTH

  // Blank or absent text becomes undefined and doesn't count as a cut.
  function clip(value: unknown, length: number) {
    const text = optionalText(value)?.trim()
    if (text && text.length > length) isCut = true
    return text?.slice(0, length) || undefined
  }

  function slideOf(value: unknown): SlideDraft[] {
    const slide = recordOf(value)
    const points = slide["points"] ?? slide["bullets"]
    const allBullets = Array.isArray(points) ? points : []
    if (allBullets.length > MAX_BULLETS) isCut = true
    // The limit applies before blank bullets are dropped, so fewer than 30 may remain.
    const bullets = allBullets.slice(0, MAX_BULLETS).flatMap((point) => clip(point, MAX_LENGTHS.bullet) ?? [])
    const title = clip(optionalText(slide["title"]) ?? slide["headline"], MAX_LENGTHS.title)
    const details = withoutAbsent({
      body: clip(slide["body"], MAX_LENGTHS.body),
      bullets: bullets.length > 0 ? bullets : undefined,
      image_prompt: clip(slide["image_prompt"], MAX_LENGTHS.image_prompt)
    })
    // A slide without any usable text is left out.
    if (title === undefined && Object.keys(details).length === 0) return []

    const fullSlide = { title: title ?? "", ...details }
    // The extra 1 is for the comma between slides. With 1000 left, a slide of 1200 characters
    // gives -201 and keeps its title alone. The balance never rises again, so the same happens to
    // the slides after it.
    remainingLength -= JSON.stringify(fullSlide).length + 1
    if (remainingLength >= 0) return [fullSlide]
    isCut = true
    return [{ title: fullSlide.title }]
  }

  const slides = cards.slice(0, MAX_SLIDES).flatMap(slideOf)
  const thesis = clip(card["thesis"], MAX_LENGTHS.thesis)
  const cover = COVER_KINDS.includes(card["kind"]) ? coverOf(card["image"]) : undefined
  // `isCut` must be read last, because clipping the thesis can still set it.
  return { slides, ...withoutAbsent({ thesis, cover }), ...(isCut && { truncated: true }) }
}

/**
 * An overlong address is dropped rather than shortened, since a cut address would point elsewhere.
 * A dropped cover doesn't set `truncated`.
 */
function coverOf(value: unknown) {
  const address = textOf(value)
  const url = address.length <= MAX_LENGTHS.cover ? URL.parse(address) : null
  return url?.protocol === "https:" && !url.username && !url.password ? address : undefined
}
