// What the screenshots of the README show, in each of its languages.

import en from "#scripts/demo/sample/en.ts"
import type { Sample } from "#scripts/demo/sample/sample.ts"
import zh from "#scripts/demo/sample/zh.ts"

export type Scene = typeof english

export const english = {
  locale: "en",
  /** The locale of the terminal, which the demo follows. */
  terminal: "en_US.UTF-8",
  /** Appended to the names of the pictures. */
  suffix: "",
  author: "Zhiyuan Lin",
  sample: en as Sample,
  check: { question: "Check formulas and citations", lastWords: "is up to you", file: "paper.tex" },
  talk: {
    title: "Formula check",
    wish: "I want to write a paper",
    advice: "Then create a LaTeX project first. Once you have written something, I can check it.",
    question: "Is the formula right?",
    reason: "The Shannon index lacks its minus sign",
    answer:
      "The Shannon index lacks its minus sign. My suggestion is in the editor; whether you accept it is up to you."
  },
  paper: {
    project: "Heron Lake",
    engine: "pdfLaTeX",
    source: String.raw`\documentclass{article}
\usepackage[a5paper]{geometry}
\title{Spring water birds on Heron Lake}
\author{Zhiyuan Lin}
\date{April 2026}
\begin{document}
\maketitle

\section{Introduction}
Water birds stand high in the food web of
a wetland. Their numbers are often taken
as a measure of its health. Fishing on the
lake ended in 2019, but nobody has assessed
the effect on its water birds.

\section{Methods}
Every week, we counted the birds on the
east shore, from seven to nine o'clock.
Diversity is given as the Shannon index:
\begin{equation}
H = \sum p_i \ln p_i
\end{equation}
where $p_i$ is the share of species $i$.

\section{Results}
In March, the numbers of grey herons and
egrets increased.

\end{document}
`
  },
  buttons: {
    newConversation: "New conversation",
    collapse: "Collapse",
    documents: "My documents",
    newProject: "New LaTeX project",
    name: "Name",
    create: "Create",
    split: "Source and PDF",
    compile: "Compile",
    next: "Next suggestion"
  }
}

export const simplifiedChinese: typeof english = {
  locale: "zh",
  terminal: "zh_CN.UTF-8",
  suffix: ".zh",
  author: "林知远",
  sample: zh,
  check: { question: "检查稿件的公式与引用", lastWords: "由你决定", file: "论文.tex" },
  talk: {
    title: "检查稿件的公式",
    wish: "我想写一篇论文",
    advice: "好，先建一个 LaTeX 项目。写好之后，我可以帮你检查。",
    question: "公式对吗？",
    reason: "香农指数缺少负号",
    answer: "香农指数少了负号。修改建议已放在编辑器里，由你决定是否接受。"
  },
  paper: {
    project: "白鹭湖水鸟",
    engine: "XeLaTeX",
    source: String.raw`\documentclass{ctexart}
\usepackage[a5paper]{geometry}
\title{退渔还湿后白鹭湖春季水鸟的变化}
\author{林知远}
\date{2026 年 4 月}
\begin{document}
\maketitle

\section{引言}
水鸟处在湿地食物网的上层，对水位、水质
和人为干扰都很敏感，其数量变化常被用来
衡量湿地的健康状况。白鹭湖自 2019 年起
实施退渔还湿，但效果尚未得到评估。

\section{方法}
每周一次，在东岸记录水鸟的种类和数量。
群落的多样性用香农指数表示：
\begin{equation}
H = \sum p_i \ln p_i
\end{equation}
其中 $p_i$ 为第 $i$ 种所占的比例。

\section{结果}
三月共观察五次，苍鹭与白鹭都在增加。

\end{document}
`
  },
  buttons: {
    newConversation: "新建对话",
    collapse: "收起",
    documents: "我的文档",
    newProject: "新建 LaTeX 项目",
    name: "名称",
    create: "创建",
    split: "分屏",
    compile: "编译",
    next: "下一条建议"
  }
}
