// A complete doctoral thesis in LaTeX: a folder of chapters, figures and references, packed as a ZIP.

import { crc32, deflateSync } from "node:zlib"

const PARAGRAPH =
  "城市绿地通过蒸散和遮荫降低地表温度，其作用随距离衰减，并受到周边建筑密度、水体分布与主导风向的共同影响。" +
  "已有研究多以行政区为单位，难以分辨街区之间的差异；本文改用三十米分辨率的遥感影像，逐一估计每个街区的降温幅度。"

const chapter = (title: string, label: string, ...sections: string[]) =>
  `\\chapter{${title}}\n\\label{chap:${label}}\n\n${sections.join("\n\n")}\n`
const section = (title: string, ...paragraphs: string[]) => `\\section{${title}}\n\n${paragraphs.join("\n\n")}`

export const MAIN = "论文.tex"
export const METHOD = "章节/第二章研究方法.tex"
export const RESULTS = "章节/第三章研究结果.tex"

export const thesisFiles: Record<string, string | Uint8Array> = {
  [MAIN]: String.raw`% !TEX program = xelatex
\documentclass[zihao=-4,openany,oneside]{ctexbook}
\usepackage[a4paper,margin=2.5cm]{geometry}
\usepackage{amsmath,graphicx,booktabs}
\usepackage[hidelinks]{hyperref}
\graphicspath{{图/}}

\title{城市绿地的降温效应研究}
\author{林晓岚}
\date{2026 年 6 月}

\begin{document}
\frontmatter
\maketitle
\include{章节/摘要}
\tableofcontents
\listoffigures
\mainmatter
\include{章节/第一章绪论}
\include{章节/第二章研究方法}
\include{章节/第三章研究结果}
\backmatter
\bibliographystyle{plain}
\bibliography{参考文献}
\end{document}
`,
  "章节/摘要.tex": `\\chapter{摘要}\n\n${PARAGRAPH}\n\n\\noindent\\textbf{关键词：}城市绿地；热岛效应；空间溢出\n`,
  "章节/第一章绪论.tex": chapter(
    "绪论",
    "intro",
    section("研究背景", `${PARAGRAPH}\\cite{oke1982}`, PARAGRAPH, PARAGRAPH),
    section("研究意义", PARAGRAPH, `${PARAGRAPH}\\cite{chen2019}`, PARAGRAPH)
  ),
  [METHOD]: chapter(
    "研究方法",
    "method",
    section("研究区与数据", PARAGRAPH, PARAGRAPH),
    section(
      "空间权重矩阵",
      "权重取街区质心距离的倒数。",
      String.raw`\begin{equation}
  \label{eq:weight}
  w_{ij} = \frac{d_{ij}^{-2}}{\sum_{k \ne i} d_{ik}^{-2}}
\end{equation}`,
      "距离阈值取 2 公里。",
      PARAGRAPH
    )
  ),
  [RESULTS]: chapter(
    "研究结果",
    "results",
    section(
      "降温幅度",
      "如图~\\ref{fig:decay} 所示，降温作用随距离衰减。",
      String.raw`\begin{figure}[htbp]
  \centering
  \includegraphics[width=0.6\textwidth]{降温曲线}
  \caption{降温幅度随距离的衰减}
  \label{fig:decay}
\end{figure}`,
      "夏季平均降温 0.84 摄氏度。",
      PARAGRAPH
    ),
    section(
      "稳健性检验",
      String.raw`\begin{table}[htbp]
  \centering
  \caption{不同权重矩阵下的估计结果}
  \begin{tabular}{lrr}
    \toprule
    权重矩阵 & 系数 & 标准误 \\
    \midrule
    距离倒数 & $-0.61$ & 0.08 \\
    相邻关系 & $-0.57$ & 0.09 \\
    \bottomrule
  \end{tabular}
\end{table}`,
      PARAGRAPH
    )
  ),
  "参考文献.bib": `@article{oke1982,
  author = {Oke, T. R.},
  title = {The energetic basis of the urban heat island},
  journal = {Quarterly Journal of the Royal Meteorological Society},
  year = {1982}
}

@article{chen2019,
  author = {陈静 and 王磊},
  title = {城市绿地降温效应的空间异质性},
  journal = {地理学报},
  year = {2019}
}
`,
  "图/降温曲线.png": pictureOf(480, 300, (x, y) => Math.abs(y - 280 + 240 * Math.exp(-x / 120)) > 2)
}

/** A PNG that is white where `isBlank` returns true, and black elsewhere. */
function pictureOf(width: number, height: number, isBlank: (x: number, y: number) => boolean) {
  const rows = Array.from({ length: height }, (_, y) => [
    0,
    ...Array.from({ length: width }, (_, x) => (isBlank(x, y) ? 255 : 0))
  ])
  const header = Buffer.concat([long(width), long(height), Buffer.of(8, 0, 0, 0, 0)])
  const signature = Buffer.of(137, 80, 78, 71, 13, 10, 26, 10)
  const data = deflateSync(Buffer.from(rows.flat()))
  return Buffer.concat([signature, chunk("IHDR", header), chunk("IDAT", data), chunk("IEND", Buffer.alloc(0))])
}

function chunk(type: string, data: Buffer) {
  const body = Buffer.concat([Buffer.from(type), data])
  return Buffer.concat([long(data.length), body, long(crc32(body))])
}

function long(value: number) {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
