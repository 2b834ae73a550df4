// Recognises programs that only show files, such as the preview of a website. They run for hours, and what changes meanwhile
// was written by the user.

const previews = [
  /\bpython[\d.]*(\.exe)? .*-m http\.server\b/i,
  /(^|[\s/])(tensorboard|http-server|live-server|browser-sync|livereload) /,
  /(^|[\s/])(mkdocs|hugo|jekyll|bokeh|panel) (serve|server)\b/
]

/** A shell that has started it in the background often waits for it. */
const shellForm = /^\S*sh -l?c /
const harmlessPart =
  /^(cat|cd|curl(?!.* (-\w*[oO]|--output|--remote-name))|echo|head|lsof|open|sleep|tail|true|xdg-open)\b(?!.*(`|\$\())[^>]*$/

export function isPreview(commandLine: string) {
  if (!shellForm.test(commandLine)) return isPreviewLine(commandLine)
  return partsOf(commandLine).some(isPreviewLine) && partsOf(commandLine).every(isHarmless)
}

/** Whether a shell writes nothing itself if the only program that it has started doesn't: it waits until that ends. */
export function startsOneProgram(commandLine: string) {
  const [program, ...others] = partsOf(commandLine).filter((part) => !isHarmless(part) || opensProgram.test(part))
  return shellForm.test(commandLine) && others.length === 0 && !/^(\.|eval|source) /.test(program ?? "")
}

/** These may also wait until the user closes it. */
const opensProgram = /^(xdg-)?open\b/

const partsOf = (commandLine: string) =>
  commandLine
    .replace(shellForm, "")
    .replace(/\d?>&\d|(\d?>| -\w*o) ?\/dev\/null/g, "")
    .split(/[;&|\n]+/)
    .map((part) => part.trim())
    .filter(Boolean)

const isHarmless = (part: string) => isPreviewLine(part) || harmlessPart.test(part)
const isPreviewLine = (line: string) => previews.some((form) => form.test(`${line} `))
