const texts = {
  "quorvel.compile.title": "Compile failed",
  "quorvel.compile.unconfirmedTitle": "Compile result unknown",
  "quorvel.compile.submitTitle": "Couldn’t start the compile",
  "quorvel.compile.submit": "The compile service didn’t take the request. Compile again in a moment.",
  "quorvel.compile.diskFull": "The disk is full, so the compile did not start. Please make room and try again.",
  "quorvel.compile.status": "The compile may still be running. Open the project again later, or compile again.",
  "quorvel.compile.cancel": "Couldn’t stop the compile. It is still running.",
  "quorvel.compile.summary": "Error summary",
  "quorvel.compile.pdfErrors": "Errors in this PDF",
  "quorvel.compile.errorCount.one": "{{count}} error",
  "quorvel.compile.errorCount.other": "{{count}} errors",
  "quorvel.compile.locate": "Go to error",
  "quorvel.compile.previous": "Previous error",
  "quorvel.compile.next": "Next error",
  "quorvel.compile.position": "{{file}}, line {{line}}",
  "quorvel.compile.reason": "Likely causes",
  "quorvel.compile.steps": "What to try",
  "quorvel.compile.unknown":
    "This isn’t one of the common errors. The first error in the full log is the place to start.",
  "quorvel.compile.loading": "Loading the log…",
  "quorvel.compile.unavailable": "Couldn’t load the log.",
  "quorvel.compile.fullLog": "View full log",
  "quorvel.compile.aiFix": "Ask the assistant to fix it",
  "quorvel.compile.fixSending": "Sending…",
  "quorvel.compile.fixSent": "Sent to the assistant",
  "quorvel.compile.fixFailed": "The request didn’t reach the assistant. Try again.",
  "quorvel.compile.fixRequest": "Please fix this LaTeX compile error with as small a change as possible.",
  "quorvel.latex.log": "Compile log",
  "quorvel.latex.logEmpty": "No log yet.",
  "quorvel.latex.copyLog": "Copy log",
  "quorvel.latex.logCopied": "Log copied",
  "quorvel.latex.logCopyFailed": "Couldn’t copy. Select the text and copy it yourself."
} as const
/**
 * Translations import this only as a type, to be checked against its keys.
 */
export default texts

/**
 * Merges these keys into the shared `Texts` interface. It exists for the type checker alone and
 * adds no text at run time.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
