import { spawn } from "node:child_process"

/** Starts a program that adds lines to the file "结果.csv" in a folder without pause, until it is killed. */
export function growFile(folder: string) {
  const script = `for (let i = 0; ; i++) fs.appendFileSync("结果.csv", i + "\\n")`
  return spawn(process.execPath, ["-e", script], { cwd: folder })
}
