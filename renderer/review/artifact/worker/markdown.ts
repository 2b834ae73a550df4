import { convert } from "#renderer/review/markdown/worker/convert.ts"
import { serve } from "./serve.ts"

serve(async (text: string) => {
  const { html, formulas } = await convert(text)
  return html
    .replace(/<span data-formula="([^"]*)"><\/span>/g, (_, key: string) => formulas[key] ?? "")
    .replace(/<pre class="[^"]*"><code class="language-([^"]*)">/g, '<pre data-language="$1"><code>')
    .replace(/<span class="task-(open|done)"><\/span>/g, (_, state: string) => (state === "done" ? "☑ " : "☐ "))
})
