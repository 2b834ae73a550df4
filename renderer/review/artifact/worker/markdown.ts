import { serve } from "#renderer/review/artifact/worker/serve.ts"
import { convert } from "#renderer/review/markdown/worker/convert.ts"

serve(async (text: string) => {
  // The YAML header of a manuscript, with title and bibliography, would be parsed as rules, paragraphs and headings.
  const withHead = text.replace(
    /^---[ \t]*\r?\n([\p{L}\p{N}_-]+:\s[^]*?\n)(---|\.\.\.)[ \t]*(?=\r?\n|$)/u,
    "~~~~yaml\n$1~~~~\n"
  )
  const { html, formulas } = await convert(withHead)
  return html
    .replace(/(?<=<span data-formula="([^"]*)">)(?=<\/span>)/g, (_, key: string) => formulas[key] ?? "")
    .replace(/<pre class="[^"]*"><code class="language-([^"]*)">/g, '<pre data-language="$1"><code>')
    .replace(/<span class="task-(open|done)"><\/span>/g, (_, state: string) => (state === "done" ? "☑ " : "☐ "))
})
