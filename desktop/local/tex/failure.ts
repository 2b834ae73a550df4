// The error messages of compile jobs. They tell the user what to do.

import { messageText } from "#common/native/message-text.ts"
import { storageFailure } from "#desktop/local/http/error.ts"
import type { LoggedError } from "#desktop/local/tex/log.ts"
import type { Exit } from "#desktop/local/tex/system/run.ts"

/** Its message is shown to the user. */
export class CompileFailure extends Error {}

/** TeX or one of its tools has refused a part of the document. There can still be a PDF. */
export class DocumentFailure extends CompileFailure {
  readonly errors: readonly LoggedError[]

  constructor(message: string, errors: readonly LoggedError[] = [{ message }]) {
    super(message)
    this.errors = errors
  }
}

/** texlive-fonts-recommended is there because hyperref fails under XeLaTeX without it. */
const DEBIAN_TEX_PACKAGES = [
  "texlive-xetex",
  "texlive-lang-chinese",
  "texlive-fonts-recommended",
  "texlive-fonts-extra",
  "texlive-plain-generic",
  "texlive-science",
  "texlive-bibtex-extra",
  "texlive-publishers",
  "biber",
  "lmodern",
  "tex-gyre",
  "fonts-texgyre",
  "fonts-texgyre-math",
  "cm-super",
  "ghostscript",
  "bubblewrap"
]

const NO_TEX: Partial<Record<NodeJS.Platform, "local.noTexOnMac" | "local.noTexOnWindows">> = {
  darwin: "local.noTexOnMac",
  win32: "local.noTexOnWindows"
}
const INSTALL_COMMAND = `sudo apt-get install --no-install-recommends ${DEBIAN_TEX_PACKAGES.join(" ")}`

export const FAILURES = {
  noEngine: (engine: string) =>
    messageText(NO_TEX[process.platform] ?? "local.noTexOnLinux", { engine, command: INSTALL_COMMAND }),
  otherEngine: (wanted: string, engine: string) => messageText("local.otherEngine", { wanted, engine }),
  noTool: (tool: string) => messageText("local.noTool", { tool }),
  noMainFile: (path: string) => messageText("local.noMainFile", { path }),
  mainFileName: (path: string) => messageText("local.mainFileName", { path }),
  nameWithBlank: (name: string) => messageText("local.nameWithBlank", { name }),
  noConverter: messageText("local.noConverter"),
  postScript: (path: string) => messageText("local.postScript", { path }),
  pictureName: (path: string) => messageText("local.pictureName", { path }),
  lackingCharacter: (character: string, encoding: string) =>
    messageText("local.lackingCharacter", { character, encoding: encoding.toUpperCase() }),
  perlCode: (text: string) => messageText("local.perlCode", { text }),
  outside: (reason: string, paths: string) => messageText("local.outside", { reason, paths }),
  privateFile: (path: string) => messageText("local.privateFile", { path }),
  stoppedByClass: (text: string) => messageText("local.stoppedByClass", { text }),
  noPages: messageText("local.noPages"),
  unaskedPackage: messageText("local.unaskedPackage"),
  stopped: (program: string) => messageText("local.stopped", { program }),
  // MiKTeX can install packages while it compiles.
  tooLong: (limitMs: number, isMiKTeX: boolean) =>
    messageText(isMiKTeX ? "local.miktexTimeout" : "local.compileTimeout", { seconds: limitMs / 1000 }),
  tooLarge: messageText("local.tooLarge"),
  diskFull: messageText("local.compileDiskFull"),
  unexpected: messageText("local.unexpected")
}

const COMPLAINT = /^(?:ERROR - |xdvipdfmx:fatal: |(?=Index style file ))(.+)$/gm

/**
 * MiKTeX's last words if it lacks a package, and can't open the window in which it would ask to install it. It runs
 * hidden, because that window could open behind the app's own.
 */
const UNASKED = "GUI framework cannot be initialized"

/** The failure of a program that has ended with an error code. */
export function exitFailure(program: string, { stdout, stderr }: Exit, errors: readonly LoggedError[]) {
  const isFull = [stderr, ...errors.map(({ message }) => message)].some((text) => text.includes("No space left"))
  if (isFull) return new CompileFailure(FAILURES.diskFull)
  if (`${stdout}${stderr}`.includes(UNASKED)) return new CompileFailure(FAILURES.unaskedPackage)
  const complaints = [...`${stdout}\n${stderr}`.matchAll(COMPLAINT)].map(([, message = ""]) => ({ message }))
  const allErrors = [...errors, ...complaints]
  return new DocumentFailure(allErrors[0]?.message ?? FAILURES.stopped(program), allErrors)
}

export function failureMessage(error: unknown) {
  if (error instanceof CompileFailure) return error.message
  console.error("Compiling failed", error)
  return storageFailure(error) ? FAILURES.diskFull : FAILURES.unexpected
}
