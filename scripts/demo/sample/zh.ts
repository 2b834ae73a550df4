import { bashCall, editCall, readCalls, type Sample, writeCall } from "#scripts/demo/sample/sample.ts"

const NOTES = `白鹭湖东岸，早上七点到九点，每周一次

3月2日 晴 苍鹭4只，白鹭2只
3月9日 阴 苍鹭7只，白鹭2只
3月16日 小雨 苍鹭5只，没有看到白鹭
3月23日 晴 苍鹭9只，白鹭6只，绿翅鸭一群约30只
3月30日 多云 苍鹭8只，白鹭11只
`

const TABLE = `| 日期 | 天气 | 苍鹭 | 白鹭 | 其他 |
| --- | --- | ---: | ---: | --- |
| 3月2日 | 晴 | 4 | 2 | |
| 3月9日 | 阴 | 7 | 2 | |
| 3月16日 | 小雨 | 5 | 0 | |
| 3月23日 | 晴 | 9 | 6 | 绿翅鸭约 30 只 |
| 3月30日 | 多云 | 8 | 11 | |
`

const OUTLINE = `# 引言提纲

1. 水鸟数量能反映湿地的健康状况
2. 白鹭湖 2019 年开始退渔还湿，效果还没有人评估
3. 已有的普查都在冬季，缺春季迁徙期的逐周记录
4. 本文：2026 年 3 月起在东岸逐周计数，比较恢复区与对照区
`

const INTRODUCTION = `# 引言

水鸟处在湿地食物网的上层，对水位、水质和人为干扰都很敏感，其数量变化常被用来衡量湿地的健康状况。

白鹭湖自 2019 年起实施退渔还湿。恢复工程已进行七年，但它对水鸟群落的影响尚未得到评估。现有的普查集中在冬季，春季迁徙期的逐周记录仍是空白，而这一时期恰恰最能反映停歇地的质量。

为此，本文自 2026 年 3 月起在白鹭湖东岸逐周计数，比较恢复区与对照区水鸟的种类和数量，以期为后续的湿地管理提供依据。
`

const PAPER = String.raw`\documentclass{ctexart}
\usepackage{amsmath}
\title{退渔还湿后白鹭湖春季水鸟的变化}
\author{林知远}
\begin{document}
\maketitle

\section{方法}
每周一次，在东岸样线上记录水鸟的种类和数量\cite{wang2021}。
群落的多样性用香农指数表示：
\begin{equation}
  H = \sum_{i=1}^{S} p_i \ln p_i
\end{equation}
其中 $p_i$ 为第 $i$ 种的个体数占总数的比例。

\bibliographystyle{plain}
\bibliography{参考文献}
\end{document}
`

const PASSAGE = PAPER.slice(PAPER.indexOf("\\cite{"), PAPER.indexOf("\n\\end{equation}"))

const REFERENCES = `% 演示用的文献，均为虚构
@article{wang2020,
  author = {王若水 and 陈一鸣},
  title = {湖泊湿地水鸟样线调查方法},
  journal = {湿地研究},
  year = {2020}
}
@article{li2023,
  author = {李清源},
  title = {退渔还湿对越冬水鸟的影响},
  journal = {生态观察},
  year = {2023}
}
`

const READING = `# 文献笔记（演示用，均为虚构）

- 王若水、陈一鸣 2020：样线法比样点法多记录 18% 的种类；样线要避开芦苇密处
- 李清源 2023：退渔三年后，越冬雁鸭类增加，鹭类变化不大；只有冬季数据
- 周见山 2024：春季停歇地的水深 10 到 20 厘米时，涉禽最多
`

const SUGGESTIONS = `- **把我的提纲写成论文引言**：新建一个文件
- **检查稿件的公式与引用**：改两处，点开就能看到改了什么
- **梳理一个方向近五年的文献**：把笔记变成一张对照表
- **核对苍鹭的只数**：要运行命令，所以先问你

想撤回一轮，输入 \`/undo\`，文件也会恢复原样。`

const CONNECT = "要和真正的模型对话，请关掉演示，运行 `npm start`。你发出第一条消息时，它会请你连接模型。"

export default {
  folder: "白鹭湖水鸟调查",
  modelName: "脚本模型（演示）",
  files: {
    "观察记录.txt": NOTES,
    "提纲.md": OUTLINE,
    "论文.tex": PAPER,
    "参考文献.bib": REFERENCES,
    "文献笔记.md": READING
  },
  opening: ["把 观察记录.txt 整理成表格，写进 观察记录.md", "这里还能试什么？"],
  turns: [
    {
      questionPattern: /整理成表格/,
      title: "从这里开始",
      replies: [
        () => ["我先看一下你的记录。", ...readCalls("观察记录.txt")],
        () => [writeCall("观察记录.md", TABLE)],
        () => [`整理好了，五次观察都在 观察记录.md 里，原来的文件没有动。\n\n${TABLE}`]
      ]
    },
    {
      questionPattern: /还能试什么/,
      title: "从这里开始",
      replies: [
        () => [
          `**这是演示，我是脚本模型。** 我不会思考，只会说几段事先写好的话。文件倒是真的在读写：它们在一个临时文件夹里，关掉窗口就会清除。\n\n你可以照着下面的话问我：\n\n${SUGGESTIONS}\n\n${CONNECT}`
        ]
      ]
    },
    {
      questionPattern: /提纲写成/,
      title: "提纲写成论文引言",
      replies: [
        () => ["先读提纲。", ...readCalls("提纲.md")],
        () => [writeCall("引言.md", INTRODUCTION)],
        () => [
          "引言写好了，在 引言.md 里，共三段：水鸟为什么重要、白鹭湖缺什么数据、本文做什么。\n\n提纲第 1 条还没有文献支持，投稿前需要补上。"
        ]
      ]
    },
    {
      questionPattern: /公式与引用/,
      title: "检查稿件",
      replies: [
        () => ["我把稿件和文献表对照着看。", ...readCalls("论文.tex", "参考文献.bib")],
        () => [
          // A single edit, so that its card shows both lines in their order.
          editCall("论文.tex", PASSAGE, PASSAGE.replace("wang2021", "wang2020").replace("H = ", "H = -"))
        ],
        () => [
          "改了两处：\n\n1. 香农指数少了负号，应为 $H = -\\sum_{i=1}^{S} p_i \\ln p_i$。\n2. 文献表里没有 `wang2021`，正文引用的应是 `wang2020`。\n\n另外，`li2023` 在文献表里，但正文没有引用。要不要用，由你决定。"
        ]
      ]
    },
    {
      questionPattern: /梳理.*文献/,
      title: "退渔还湿与水鸟的文献",
      replies: [
        () => ["我只用你自己的笔记。", ...readCalls("文献笔记.md")],
        () => [
          "你的笔记里有三篇（都是演示用的虚构文献）：\n\n| 文献 | 发现 | 与你的关系 |\n| --- | --- | --- |\n| 王若水、陈一鸣 2020 | 样线法多记录 18% 的种类 | 支持你的方法 |\n| 李清源 2023 | 退渔后雁鸭类增加，鹭类变化不大 | 只有冬季数据，正是你要补的空白 |\n| 周见山 2024 | 水深 10 到 20 厘米时涉禽最多 | 建议计数时同时记录水深 |"
        ]
      ]
    },
    {
      questionPattern: /核对.*苍鹭/,
      title: "核对苍鹭的只数",
      replies: [
        () => [
          "我用一条命令找出所有提到苍鹭的行，并存到一个文件里。",
          bashCall("perl -ne 'print if /苍鹭/' 观察记录.txt > 苍鹭.txt", "找出提到苍鹭的行，存到 苍鹭.txt")
        ],
        () => readCalls("苍鹭.txt"),
        (results) => {
          const counts = [...(results.at(-1) ?? "").matchAll(/苍鹭(\d+)只/g)].map(([, count]) => Number(count))
          const total = counts.reduce((sum, count) => sum + count, 0)
          return [
            counts.length > 0
              ? `共 ${counts.length} 次观察，${counts.join(" + ")} = **${total} 只**。`
              : "命令没有给出结果，所以我没有核对。"
          ]
        }
      ]
    }
  ],
  otherwise: `这是演示，我是脚本模型，答不了这句话。我会的只有这些：\n\n${SUGGESTIONS}\n\n${CONNECT}`
} satisfies Sample
