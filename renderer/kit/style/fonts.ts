// A font setting is the name that the user typed; the empty text stands for the font that we ship.

import { onCleanup, onMount } from "solid-js"

export const sansDefault = "Inter"
export const monoDefault = "JetBrains Mono"
export const terminalDefault = monoDefault

export const sansFontFamily = (stored: string | undefined) => toFontFamily(stored, "var(--font-default-sans)")
export const monoFontFamily = (stored: string | undefined) => toFontFamily(stored, "var(--font-default-mono)")

/** Contains no custom properties, because a terminal measures its font on a canvas, which can't resolve them. */
export const terminalFontFamily = (stored: string | undefined) =>
  toFontFamily(
    stored,
    getComputedStyle(document.documentElement).getPropertyValue("--font-default-mono") || "monospace"
  )

/** Our fonts are fallbacks for the user's, which may be misspelt or lack Chinese characters. */
function toFontFamily(stored: string | undefined, fallback: string) {
  const names = (stored ?? "").split(/[,，]/).map((name) => name.replace(/["'\\\p{Cc}]/gu, "").trim())
  return [...names.filter(Boolean).map(quoteFamily), fallback].join(", ")
}

// In quotes, a generic family would mean a font of that name.
const quoteFamily = (name: string) => (/^(serif|sans-serif|monospace|system-ui)$/i.test(name) ? name : `"${name}"`)

/** Loads the fonts of the first page and answer while idle, so that text doesn't change its layout later. */
export function FontLoader() {
  onMount(() => {
    const idle = requestIdleCallback(() => {
      for (const [family, text] of Object.entries(samples))
        document.fonts.load(`1em "${family}"`, text).catch((error) => console.warn(`Could not load ${family}`, error))
    })
    onCleanup(() => cancelIdleCallback(idle))
  })
  return null
}

/** Chinese fonts are split into ranges by frequency. These words need those that academic texts use most. */
const samples = {
  "Inter Variable": "a",
  "JetBrains Mono Variable": "a",
  "Noto Sans SC Variable": "的研究方法与数据分析，文献综述、摘要及结论。假设检验显著；审稿编译引用（逻辑阐释）梳理",
  "Noto Serif SC Variable": "今天，从哪一段写起？我的文档知识库"
}
