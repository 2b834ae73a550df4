// The error messages of compile jobs. They tell the user what to do.

import { storageFailure } from "#desktop/local/http/error.ts"
import { say } from "#desktop/local/say.ts"

/** Its message is shown to the user. */
export class CompileFailure extends Error {}

/** texlive-fonts-recommended is there because hyperref fails under XeLaTeX without it. */
export const DEBIAN_TEX_PACKAGES = [
  "texlive-xetex",
  "texlive-lang-chinese",
  "texlive-fonts-recommended",
  "lmodern",
  "bubblewrap"
]

const NO_TEX: Partial<Record<NodeJS.Platform, "noTexOnMac" | "noTexOnWindows">> = {
  darwin: "noTexOnMac",
  win32: "noTexOnWindows"
}
const INSTALL_COMMAND = `sudo apt-get install --no-install-recommends ${DEBIAN_TEX_PACKAGES.join(" ")}`

export const FAILURES = {
  noEngine: (engine: string) => say(NO_TEX[process.platform] ?? "noTexOnLinux", { engine, command: INSTALL_COMMAND }),
  otherEngine: (wanted: string, engine: string) => say("otherEngine", { wanted, engine }),
  noTool: (tool: string) => say("noTool", { tool }),
  noMainFile: (path: string) => say("noMainFile", { path }),
  mainFileName: (path: string) => say("mainFileName", { path }),
  nameWithBlank: (name: string) => say("nameWithBlank", { name }),
  noConverter: say("noConverter"),
  postScript: (path: string) => say("postScript", { path }),
  noPages: say("noPages"),
  stopped: (program: string) => say("stopped", { program }),
  tooLong: (limitMs: number) => say("compileTimeout", { seconds: limitMs / 1000 }),
  tooLarge: say("tooLarge"),
  diskFull: say("compileDiskFull"),
  unexpected: say("unexpected")
}

export function failureMessage(error: unknown) {
  if (error instanceof CompileFailure) return error.message
  console.error("Compiling failed", error)
  const code = error instanceof Error && "code" in error ? error.code : undefined
  return code === "ENOSPC" || code === "EDQUOT" || storageFailure(error) ? FAILURES.diskFull : FAILURES.unexpected
}
