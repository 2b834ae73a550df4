import { serveWorkerJob } from "#renderer/content/artifact/worker/serve.ts"
import { convertMarkdown } from "#renderer/content/markdown/worker/convert.ts"

serveWorkerJob(async (text: string) => {
  // The YAML header of a manuscript, with title and bibliography, would be parsed as rules, paragraphs and headings.
  const withHead = text.replace(
    /^---[ \t]*\r?\n([\p{L}\p{N}_-]+:\s[^]*?\n)(---|\.\.\.)[ \t]*(?=\r?\n|$)/u,
    "~~~~yaml\n$1~~~~\n"
  )
  const { html } = await convertMarkdown(withHead, { isStandalone: true })
  return html
})
