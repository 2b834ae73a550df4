/*
 * Checks which file names `readNames` takes as written by a command, running it on real files in a
 * temporary folder. Each case lists names that must match and names that must not, so both missed
 * and overly broad matches fail.
 */
import { assert, it } from "vitest"
import { readNames } from "#server/session/written-files.ts"
import { folderWith } from "#test/tool.ts"

/**
 * `all.sh` names itself, so reading has to end although the sources form a cycle.
 */
const folder = folderWith({
  "gen.sh": "printf 1 > 结果.csv",
  "分析/画图.py": `for n in range(3): savefig(f"图{n}.svg")
    for kind in kinds: savefig(out / ("分布_" + str(kind) + ".svg"))`,
  "信件.py": `for name in open("名单.csv"): open(f"{name}.md", "w")`,
  "名单.csv": "王芳\n李雷\n",
  "all.sh": "sh gen.sh; sh all.sh",
  "主.py": "from 分析.画图 import draw"
})

// "图" has only 3 bytes, so `图{n}.svg` takes just digits: "图12.svg" matches, "图书.svg" doesn't.
it.each<[command: object, written: readonly string[], others: readonly string[]]>([
  [{ command: "echo 1 > 表.csv" }, ["表.csv"], ["新表.csv", "表.csv.md", "笔记.md"]],
  [{ command: "sh gen.sh" }, ["结果.csv"], ["结果.md", "新笔记.md"]],
  [{ command: "sh all.sh" }, ["结果.csv"], ["新笔记.md"]],
  [{ command: "cd 分析 && python 画图.py" }, ["图0.svg", "图12.svg", "分布_年龄.svg"], ["图书.svg", "图0.md"]],
  [{ command: "python 画图.py", workdir: "分析" }, ["图0.svg"], []],
  [{ command: "python 主.py" }, ["图0.svg"], []],
  [{ command: "python 信件.py" }, ["王芳.md", "李雷.md"], ["新笔记.md", "韩梅.md"]],
  [{ command: 'for n in 1 2; do echo > "第$n章.tex"; done' }, ["第2章.tex"], ["第2节.tex", "新章.tex"]],
  [{ command: "python 检索.py 湿地" }, ["湿地.png"], ["湿地.pdf", "湿地.md"]]
])("%j names the files that it writes", async (args, written, others) => {
  const isNamed = await readNames(folder, JSON.stringify(args))
  // Comparing the wrongly judged names with empty lists makes a failure show them.
  assert.deepStrictEqual([written.filter((name) => !isNamed(name)), others.filter(isNamed)], [[], []])
})
