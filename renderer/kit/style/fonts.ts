// A font setting is the name that the user typed; the empty text stands for the font that we ship.

export const sansDefault = "Inter"
export const monoDefault = "JetBrains Mono"
export const terminalDefault = monoDefault

export const sansFontFamily = (stored: string | undefined) => family(stored, "var(--font-default-sans)")
export const monoFontFamily = (stored: string | undefined) => family(stored, "var(--font-default-mono)")

/** Contains no custom properties, because a terminal measures its font on a canvas, which can't resolve them. */
export const terminalFontFamily = (stored: string | undefined) =>
  family(stored, getComputedStyle(document.documentElement).getPropertyValue("--font-default-mono") || "monospace")

/** Our fonts are fallbacks for the user's, which may be misspelt or lack Chinese characters. */
function family(stored: string | undefined, fallback: string) {
  const names = (stored ?? "").split(/[,，]/).map((name) => name.replace(/["'\\\p{Cc}]/gu, "").trim())
  return [...names.filter(Boolean).map(quote), fallback].join(", ")
}

// In quotes, a generic family would mean a font of that name.
const quote = (name: string) => (/^(serif|sans-serif|monospace|system-ui)$/i.test(name) ? name : `"${name}"`)
