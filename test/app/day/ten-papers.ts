// The papers in a researcher's folder: Chinese and English ones in two columns, set by a real TeX, and a scan.

import { execFile } from "node:child_process"
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { promisify } from "node:util"

interface Paper {
  file: string
  title: string
  authors: string
  abstract: string
  /** Each section begins on a new page. */
  sections: [heading: string, text: string][]
}

/** Long enough to continue in the second column. */
const FILLER = {
  zh: (number: number) =>
    `第 ${number} 个样点在长江下游，属亚热带季风气候，夏季炎热多雨。观测由气象部门提供，并按统一的规程作了订正与质量检查。`,
  en: (number: number) =>
    `Site ${number} lies on the lower reaches of the river, with hot and humid summers. Its records were supplied by the weather service and checked by the same procedure. `
}
const filler = (language: keyof typeof FILLER, count: number) =>
  Array.from({ length: count }, (_, index) => FILLER[language](index + 1)).join("")

const CHINESE: Paper[] = [
  {
    file: "城市绿地降温效应的遥感研究.pdf",
    title: "城市绿地降温效应的遥感研究",
    authors: "李雷，韩梅梅",
    abstract: "本文用遥感影像估算了十二个城市公园的降温范围。",
    sections: [
      ["引言", "城市热岛是指城市中心的气温高于郊区的现象，绿地可以减轻它。"],
      ["结果", "面积超过十公顷的公园，降温可以达到园外三百米；更小的公园，降温范围不足八十米。"]
    ]
  },
  {
    file: "屋顶绿化与建筑能耗.pdf",
    title: "屋顶绿化与建筑能耗",
    authors: "王芳",
    abstract: "屋顶绿化使顶层房间的夏季空调用电减少了一成七。",
    sections: [["方法", "在同一栋楼上比较绿化与未绿化的屋顶，逐时记录室内温度与用电量。"]]
  },
  {
    file: "行道树树种与行人热舒适.pdf",
    title: "行道树树种与行人热舒适",
    authors: "赵一，钱二",
    abstract: "悬铃木树荫下的平均辐射温度比无荫处低十九摄氏度。",
    sections: [["讨论", "树冠的叶面积指数比树高更能解释行人的热舒适。"]]
  },
  {
    file: "湿地碳汇与水位变化.pdf",
    title: "湿地碳汇与水位变化",
    authors: "孙三",
    abstract: "水位下降二十厘米后，湿地由碳汇变为碳源。",
    sections: [["结论", "恢复水位是保住湿地碳汇最便宜的办法。"]]
  },
  {
    file: "城市通风廊道规划述评.pdf",
    title: "城市通风廊道规划述评",
    authors: "周五，吴六",
    abstract: "综述了通风廊道的识别方法，并指出各地宽度标准并不一致。",
    sections: [["综述", "多数城市把主廊道的宽度定为五百米，依据却很少交代。"]]
  }
]

const ENGLISH: Paper[] = [
  {
    file: "Park cool islands.pdf",
    title: "How far do parks cool the city?",
    authors: "A. Weaver and B. Miller",
    abstract: "We measured air temperature along transects through 24 urban parks.",
    sections: [
      ["Introduction", "Urban parks are cooler than the streets around them."],
      ["Results", "Cooling reached 300 m beyond the boundary of parks larger than ten hectares."]
    ]
  },
  {
    file: "Street trees and mortality.pdf",
    title: "Street trees and heat-related mortality",
    authors: "C. Potter",
    abstract: "Raising canopy cover to 30 percent could prevent a third of the deaths that heat islands cause.",
    sections: [["Methods", "Exposure was modelled for every census tract of 93 cities."]]
  },
  {
    file: "Satellite land surface temperature.pdf",
    title: "Land surface temperature is not air temperature",
    authors: "D. Fisher",
    abstract: "Satellites see roofs and crowns, while people feel the air between them.",
    sections: [["Discussion", "The two differ by up to 12 kelvin at noon, and hardly at all at night."]]
  },
  {
    file: "Evapotranspiration of lawns.pdf",
    title: "Evapotranspiration of irrigated lawns",
    authors: "E. Gardener",
    abstract: "Irrigated lawns cool the afternoon air by half a degree at a high price in water.",
    sections: [["Conclusion", "Shade cools people more than grass does."]]
  }
]

export const SCAN = "旧志扫描件.pdf"

/** Returns the papers by file name, as `openDesk` takes them. */
export async function tenPapers(): Promise<Record<string, Uint8Array>> {
  const folder = await mkdtemp(join(tmpdir(), "papers-"))
  try {
    const papers = [
      ...CHINESE.map((paper) => ({ ...paper, program: "xelatex", language: "zh" as const })),
      ...ENGLISH.map((paper) => ({ ...paper, program: "pdflatex", language: "en" as const }))
    ]
    const made = papers.map(async ({ program, language, ...paper }, index) => {
      await writeFile(join(folder, `${index}.tex`), sourceOf(paper, language))
      await promisify(execFile)(program, ["-interaction=batchmode", "-halt-on-error", `${index}.tex`], { cwd: folder })
      return [paper.file, await readFile(join(folder, `${index}.pdf`))] as const
    })
    return Object.fromEntries([...(await Promise.all(made)), [SCAN, scan()]])
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

const sourceOf = ({ title, authors, abstract, sections }: Paper, language: keyof typeof FILLER) => `
\\documentclass[twocolumn,a4paper]{${language === "zh" ? "ctexart" : "article"}}
\\title{${title}}\\author{${authors}}\\date{}
\\begin{document}\\maketitle
\\begin{abstract}${abstract}\\end{abstract}
${filler(language, 20)}
${sections.map(([heading, text]) => `\\clearpage\\section{${heading}}${text}\n\n${filler(language, 22)}`).join("\n")}
\\end{document}`

/** A page that consists of a picture: grey lines like old print, without any text. */
function scan() {
  const [width, height] = [120, 160]
  const pixels = Buffer.alloc(width * height, 235)
  for (let y = 12; y < height - 12; y += 6) pixels.fill(90, y * width + 12, y * width + width - 12)
  const shown = `q 600 0 0 800 0 0 cm /I Do Q`
  const image = `<</Type/XObject/Subtype/Image/Width ${width}/Height ${height}/ColorSpace/DeviceGray/BitsPerComponent 8/Filter/ASCIIHexDecode/Length ${pixels.length * 2 + 1}>>`
  return Buffer.from(`%PDF-1.4
1 0 obj\n<</Type/Catalog/Pages 2 0 R>>\nendobj
2 0 obj\n<</Type/Pages/Count 1/Kids[3 0 R]>>\nendobj
3 0 obj\n<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>\nendobj
4 0 obj\n<</Length ${shown.length}>>stream\n${shown}\nendstream\nendobj
5 0 obj\n${image}stream\n${pixels.toString("hex")}>\nendstream\nendobj
trailer\n<</Root 1 0 R>>\n%%EOF\n`)
}
