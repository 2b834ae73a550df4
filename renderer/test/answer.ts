// An answer with everything that the markdown view supports, and the sources that it cites.

import type { CitationSource } from "#renderer/content/citation/source.ts"
import text from "./answer.txt?raw"

export const sampleAnswer = text

export const citationSource = (fields: Partial<CitationSource>): CitationSource => ({
  id: "call:1",
  rank: 1,
  title: "无题",
  authors: "",
  year: "",
  source: "",
  library: "",
  excerpt: "",
  identifier: "",
  cite: "",
  url: undefined,
  earlier: false,
  rows: [],
  ...fields
})

export const sampleSources = [
  citationSource({
    cite: "a1b2c3",
    title: "街区尺度地表温度的空间依赖",
    authors: "周岚, 何一舟",
    year: "2023",
    source: "城市气候研究",
    library: "城市热环境",
    excerpt: "相邻街区的夏季地表温度显著正相关，且相关性随距离增加而迅速减弱。",
    url: "https://example.org/paper"
  }),
  citationSource({ id: "call:2", cite: "d4e5f6", title: "Heat across blocks", identifier: "10.1234/heat.5" })
]
