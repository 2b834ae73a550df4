import { expect, test } from "vitest"
import { runsScript } from "#server/runtime/process/script.ts"

test.each([
  [["python3", "-u", "画图.py", "/usr/share/数据.csv"], true],
  [["/home/her/venv/bin/python3.12", "-c", "import matplotlib"], true],
  [["/usr/lib/R/bin/exec/R", "--no-echo", "--file=画图.R"], true],
  [["python3", "/usr/bin/spyder", "论文.py"], false],
  [["/home/her/venv/bin/python", "/home/her/venv/bin/spyder"], false],
  [["python3", "-m", "idlelib", "论文.py"], false],
  [["/usr/lib/libreoffice/program/soffice.bin", "论文.docx"], false]
])("knows whether a program is a calculation: %j", (args, expected) => {
  expect(runsScript(args)).toBe(expected)
})
