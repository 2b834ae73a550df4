/*
 * Checks when `leaveOutForeign` may drop another script's name from a list. The first table holds
 * scripts that are understood completely, so the foreign name goes; the second holds those with
 * any doubt, where it must stay.
 */
import { assert, it } from "vitest"
import { leaveOutForeign } from "#server/tool/calculation.ts"
import { folderWith } from "#test/tool.ts"

// Python could import a module called `plot`, but the check rules out "画图.py" and "02_plot.py" by
// their names.
it.each([
  ["fit.py", "import os, sys\nfrom pandas import read_csv # 数据\nos.makedirs('图')", "plot.R"],
  ["fit.py", "import matplotlib.pyplot as plt", "画图.py"],
  ["fit.py", "import matplotlib.pyplot as plt", "02_plot.py"],
  ["fit.R", "library(dplyr, warn.conflicts = FALSE)\nd <- readxl::read_excel('a.xlsx')", "plot.R"],
  ["fit.R", "fit <- lm(y ~ x, data = data)", "plot.py"]
])("%s holding %j surely doesn't run %s", async (name, text, other) => {
  const directory = folderWith({ [name]: text })
  const command = `${name.endsWith("R") ? "Rscript" : "python3"} ${name} 10`
  // "a.sav" has no script extension, so it stays whatever the script does.
  assert.deepStrictEqual(await leaveOutForeign(command, [name, other, "a.sav"], directory), [name, "a.sav"])
})

// A single unknown library, code-running word or unparsed import is enough to keep the name.
it.each([
  // Any library could look for it.
  ["fit.py", "import pandas", "plot.py"],
  ["fit.py", "import subprocess", "plot.R"],
  ["fit.py", "import os; os.system('Rscript plot.R')", "plot.R"],
  ["fit.py", "import os\nos.system('Rscript plot.R')", "plot.R"],
  ["fit.py", "import os as o\no.system('Rscript plot.R')", "plot.R"],
  ["fit.py", "from os import system", "plot.R"],
  ["fit.py", "exec(open('画图.py').read())", "画图.py"],
  ["fit.py", "import random\nrandom._os.system('Rscript plot.R')", "plot.R"],
  ["fit.py", "import sys\nsys.modules['posix'].system('Rscript plot.R')", "plot.R"],
  ["fit.py", "__import__('画图')", "画图.py"],
  ["fit.py", "import 画图", "画图.py"],
  ["fit.py", "from . import a", "画图.py"],
  ["fit.py", "import tools", "plot.R"],
  // This is the project's own file.
  ["fit.py", "import statistics", "plot.R"],
  ["fit.R", "lapply(c('a.R', 'b.R'), source)", "a.R"],
  ["fit.R", "system2('python3', 'fit.py')", "fit.py"],
  ["fit.R", "p <- dget('参数.R')", "参数.R"],
  ["fit.R", "data(样本)", "data/样本.R"],
  ["fit.R", "library(reticulate)", "fit.py"],
  ["fit.R", "targets::tar_make()", "fit.py"],
  ["fit.R", "requireNamespace('callr')", "fit.py"],
  ["gone.R", "", "fit.py"]
])("%s holding %j might run %s", async (name, text, other) => {
  // Both scripts get the same text, and the command picks one. "statistics.py" lies beside them,
  // so importing `statistics` no longer counts as loading the library. "gone.R" isn't created,
  // which covers a script that can't be read.
  const directory = folderWith({ "fit.py": text, "fit.R": text, "statistics.py": "" })
  const command = `${name.endsWith("R") ? "Rscript" : "python3"} ${name}`
  assert.deepStrictEqual(await leaveOutForeign(command, [other], directory), [other])
})
