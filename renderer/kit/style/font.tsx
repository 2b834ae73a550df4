import { onCleanup, onMount } from "solid-js"

/**
 * Loads the fonts of the first page and the first answer while the page is idle, so that text doesn't change its layout
 * when they arrive.
 */
export function Font() {
  onMount(() => {
    const idle = requestIdleCallback(() => {
      for (const [family, text] of Object.entries(samples))
        document.fonts.load(`1em "${family}"`, text).catch((error) => console.warn(`Could not load ${family}`, error))
    })
    onCleanup(() => cancelIdleCallback(idle))
  })
  return null
}

/**
 * Chinese fonts are split into ranges by frequency. These words contain characters of the ranges that academic texts
 * need most.
 */
const samples = {
  "Inter Variable": "a",
  "JetBrains Mono Variable": "a",
  "Noto Sans SC Variable": "的研究方法与数据分析，文献综述、摘要及结论。假设检验显著；审稿编译引用（逻辑阐释）梳理",
  "Noto Serif SC Variable": "今天，从哪一段写起？我的文档知识库"
}
