import { bashCall, editCall, readCalls, type Sample, writeCall } from "#scripts/demo/sample/sample.ts"

const NOTES = `Heron Lake, east shore, seven to nine in the morning, once a week

2 March, sunny: 4 grey herons, 2 egrets
9 March, overcast: 7 grey herons, 2 egrets
16 March, light rain: 5 grey herons, no egrets
23 March, sunny: 9 grey herons, 6 egrets, a flock of about 30 teal
30 March, cloudy: 8 grey herons, 11 egrets
`

const TABLE = `| Date | Weather | Grey herons | Egrets | Others |
| --- | --- | ---: | ---: | --- |
| 2 March | sunny | 4 | 2 | |
| 9 March | overcast | 7 | 2 | |
| 16 March | light rain | 5 | 0 | |
| 23 March | sunny | 9 | 6 | about 30 teal |
| 30 March | cloudy | 8 | 11 | |
`

const OUTLINE = `# Outline of the introduction

1. The number of water birds shows how healthy a wetland is
2. Fishing on Heron Lake ended in 2019; nobody has assessed the effect
3. All surveys were done in winter; there are no weekly counts of the spring migration
4. This paper: weekly counts on the east shore from March 2026, restored area against control
`

const INTRODUCTION = `# Introduction

Water birds stand high in the food web of a wetland and respond to water level, water quality and disturbance. Their numbers are therefore often taken as a measure of its health.

Fishing on Heron Lake ended in 2019. Seven years on, the effect on its water birds has not been assessed. Surveys were confined to the winter, and weekly counts of the spring migration, which says most about a stopover site, are missing.

We therefore counted water birds on the east shore every week from March 2026, and compare the restored area with a control.
`

const PAPER = String.raw`\documentclass{article}
\usepackage{amsmath}
\title{Spring water birds on Heron Lake after the end of fishing}
\author{Zhiyuan Lin}
\begin{document}
\maketitle

\section{Methods}
We recorded species and numbers on a transect along the east shore once a week~\cite{wang2021}.
Diversity is given as the Shannon index:
\begin{equation}
  H = \sum_{i=1}^{S} p_i \ln p_i
\end{equation}
where $p_i$ is the share of species $i$ in all individuals.

\bibliographystyle{plain}
\bibliography{references}
\end{document}
`

const PASSAGE = PAPER.slice(PAPER.indexOf("\\cite{"), PAPER.indexOf("\n\\end{equation}"))

const REFERENCES = `% Invented for this demo
@article{wang2020,
  author = {Wang, Ruoshui and Chen, Yiming},
  title = {Transect surveys of water birds on lakes},
  journal = {Wetland Studies},
  year = {2020}
}
@article{li2023,
  author = {Li, Qingyuan},
  title = {Wintering water birds after the end of fishing},
  journal = {Ecological Observations},
  year = {2023}
}
`

const READING = `# Reading notes (invented for this demo)

- Wang and Chen 2020: transects find 18% more species than point counts; keep clear of dense reed
- Li 2023: three years after fishing ended, more wintering ducks, hardly any change in herons; winter only
- Zhou 2024: most waders at stopover sites with 10 to 20 cm of water
`

const SUGGESTIONS = `- **Turn my outline into an intro**: makes a new file
- **Check formulas and citations**: two corrections; open them to see what changed
- **Survey a field’s recent work**: turns notes into a table
- **Count the herons again**: has to run a command, so it asks you first

To take a turn back, type \`/undo\`. Your files go back too.`

const CONNECT =
  "To talk with a real model, close the demo and run `npm start`. It asks for your model when you send your first message. It speaks Chinese until you choose English in the first line of its settings (Ctrl+comma, on a Mac Cmd+comma)."

export default {
  folder: "Heron Lake survey",
  modelName: "Scripted model (demo)",
  files: {
    "notes.txt": NOTES,
    "outline.md": OUTLINE,
    "paper.tex": PAPER,
    "references.bib": REFERENCES,
    "reading.md": READING
  },
  opening: ["Turn notes.txt into a table and write it to notes.md", "What else can I try here?"],
  turns: [
    {
      questionPattern: /into a table/i,
      title: "Start here",
      replies: [
        () => ["Let me look at your notes first.", ...readCalls("notes.txt")],
        () => [writeCall("notes.md", TABLE)],
        () => [`Done: all five counts are in notes.md. Your notes are as they were.\n\n${TABLE}`]
      ]
    },
    {
      questionPattern: /what else can I try/i,
      title: "Start here",
      replies: [
        () => [
          `**This is a demo, and I am a scripted model.** I can’t think; I only say a few things that were written beforehand. The files are really read and written, in a temporary folder that is removed when you close the window.\n\nAsk me one of these:\n\n${SUGGESTIONS}\n\n${CONNECT}`
        ]
      ]
    },
    {
      questionPattern: /outline into/i,
      title: "Outline into an introduction",
      replies: [
        () => ["First the outline.", ...readCalls("outline.md")],
        () => [writeCall("introduction.md", INTRODUCTION)],
        () => [
          "The introduction is in introduction.md. It has three paragraphs: why water birds matter, what is missing on Heron Lake, and what this paper does.\n\nPoint 1 of your outline has no source yet. It needs one before you submit."
        ]
      ]
    },
    {
      questionPattern: /formulas and citations/i,
      title: "Paper checked",
      replies: [
        () => ["I compare the paper with its references.", ...readCalls("paper.tex", "references.bib")],
        () => [
          // A single edit, so that its card shows both lines in their order.
          editCall("paper.tex", PASSAGE, PASSAGE.replace("wang2021", "wang2020").replace("H = ", "H = -"))
        ],
        () => [
          "Two corrections:\n\n1. The Shannon index lacked its minus sign: $H = -\\sum_{i=1}^{S} p_i \\ln p_i$.\n2. There is no `wang2021` in your references; the text means `wang2020`.\n\n`li2023` is listed but never cited. Whether to use it is up to you."
        ]
      ]
    },
    {
      questionPattern: /recent work/i,
      title: "What has been written on the subject",
      replies: [
        () => ["I use nothing but your own notes.", ...readCalls("reading.md")],
        () => [
          "Your notes hold three papers (invented for this demo):\n\n| Paper | Finding | For you |\n| --- | --- | --- |\n| Wang and Chen 2020 | transects find 18% more species | supports your method |\n| Li 2023 | more ducks, hardly any change in herons | winter only: the gap that you fill |\n| Zhou 2024 | most waders in 10 to 20 cm of water | note the depth when you count |"
        ]
      ]
    },
    {
      questionPattern: /count the herons/i,
      title: "The herons counted again",
      replies: [
        () => [
          "One command finds every line with a heron, and saves them to a file.",
          bashCall(
            "perl -ne 'print if /heron/' notes.txt > herons.txt",
            "Saves the lines that mention herons to herons.txt"
          )
        ],
        () => readCalls("herons.txt"),
        (results) => {
          const counts = [...(results.at(-1) ?? "").matchAll(/(\d+) grey herons/g)].map(([, count]) => Number(count))
          const total = counts.reduce((sum, count) => sum + count, 0)
          return [
            counts.length > 0
              ? `${counts.length} counts: ${counts.join(" + ")} = **${total} grey herons**.`
              : "The command gave no result, so I have counted nothing."
          ]
        }
      ]
    }
  ],
  otherwise: `This is a demo, and I am a scripted model: I can’t answer that. All I know is this:\n\n${SUGGESTIONS}\n\n${CONNECT}`
} satisfies Sample
